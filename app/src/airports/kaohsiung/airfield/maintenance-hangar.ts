import { type BufferGeometry, DoubleSide, type Group, MathUtils, type Object3D, ShapeUtils, Vector2 } from 'three';
import {
  clipAlong,
  edgesOf,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  planLine,
  signedArea,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addFlatRing, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { createSurfaceBuilder } from '../kit/profiles';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import type { KaohsiungFeature } from '../scene-data';

/** Metres, estimated from photographs. */
const maintenanceHangarSpec = Object.freeze({
  featureId: 'FACILITY-350949403',
  way: 350949403,
  eave: 7,
  crest: 14,
  roofThickness: 0.25,
  doorBottom: 0.35,
  doorTop: 6.2,
  doorInset: 0.06,
  seamSpacing: 6,
});

const CORNERS = 16;
const STRIPS = 48;
const ROOF_COLOR = 0xe6e8e2;
const DOOR = { share: 0.9, depthM: 0.12, look: { color: 0x81969a, roughness: 0.8 } };
const SEAM_M = { width: 0.07, depth: 0.16 };
const MIN_RUN_M = 0.00001;

/**
 * The arched roof. `ring` is the building's outline in coordinates along and across `span`, and `stations` are the
 * distances along it at which the arch is divided into strips.
 */
type Vault = { span: PlanLine; ring: Polyline; stations: number[]; heightAlong(along: number): number };

/**
 * Builds the white vaulted hangar west of the terminals. Returns null unless the feature has exactly the outline that
 * the model was made for.
 */
export function buildMaintenanceHangar(
  parent: Object3D,
  { id, source, height, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  const { featureId, way, crest } = maintenanceHangarSpec;
  if (id !== featureId || source?.way !== way || height !== crest || points.length !== CORNERS) return null;
  const vault = createVault(points);
  const group = addGroup(parent, 'maintenance-hangar-exterior', {
    heightAt: (x: number, z: number) => vault.heightAlong(vault.span.toLocal([x, z])[0]),
  });
  const { roughness } = materials.roof;
  const roof = sharedMaterial(materials, 'maintenanceRoof', { color: ROOF_COLOR, roughness, side: DoubleSide });

  addSolid(group, 'maintenance-barrel-roof', roofGeometry(vault), roof);
  addSolid(group, 'maintenance-closed-walls', wallGeometry(vault), materials.building);
  addFlatRing(group, 'maintenance-floor', points, 0, materials.building);
  addDoors(group, points, materials);
  return group;
}

function createVault(points: Polyline): Vault {
  const { eave, crest } = maintenanceHangarSpec;
  const span = planLine(points[5], points[4]);
  const ring = points.map(span.toLocal);
  const [min, max] = [Math.min(...ring.map(([along]) => along)), Math.max(...ring.map(([along]) => along))];
  const [middle, half] = [(min + max) / 2, (max - min) / 2];
  return {
    span,
    ring,
    // closer together towards the eaves, where the arch is steep
    stations: Array.from({ length: STRIPS + 1 }, (_, k) => middle - half * Math.cos((Math.PI * k) / STRIPS)),
    heightAlong: (along) => eave + (crest - eave) * Math.sqrt(Math.max(0, 1 - ((along - middle) / half) ** 2)),
  };
}

/**
 * Returns the outer and the inner surface of the roof, cut to the outline strip by strip. Strips share their corners,
 * so that the arch is shaded smoothly.
 */
function roofGeometry({ span, ring, stations, heightAlong }: Vault): BufferGeometry {
  const surface = createSurfaceBuilder();
  const roofPoint = ([along, across]: PlanPoint, below: number): Point => {
    const [x, z] = span.toWorld(along, across);
    return [x, heightAlong(along) - below, z];
  };
  for (let k = 1; k < stations.length; k++) {
    const strip = clipAlong(ring, stations[k - 1], stations[k]);
    if (strip.length < 3) continue;
    const outline = strip.map((corner) => new Vector2(...corner));
    for (const triangle of ShapeUtils.triangulateShape(outline, [])) {
      const corners = triangle.map((i) => strip[i]);
      if (signedArea(corners) > 0) corners.reverse(); // so that the triangle faces up
      surface.addFace(corners.map((corner) => roofPoint(corner, 0)));
      surface.addFace(corners.reverse().map((corner) => roofPoint(corner, maintenanceHangarSpec.roofThickness)));
    }
  }
  return surface.finish();
}

/**
 * Returns the walls from the ground up to the arch. They are divided where the strips of the roof meet, so that their
 * top follows the curve.
 */
function wallGeometry({ span, ring, stations, heightAlong }: Vault): BufferGeometry {
  const wallPoint = ([along, across]: PlanPoint, y = heightAlong(along)): Point => {
    const [x, z] = span.toWorld(along, across);
    return [x, y, z];
  };
  const dividedRing = edgesOf(signedArea(ring) > 0 ? ring.toReversed() : ring).flatMap(([a, b]) => {
    const run = b[0] - a[0];
    if (Math.abs(run) <= MIN_RUN_M) return [a];
    const shares = stations.map((station) => (station - a[0]) / run).filter((share) => share > 0 && share < 1);
    const cuts = shares.sort((p, q) => p - q).map((t): PlanPoint => [a[0] + run * t, MathUtils.lerp(a[1], b[1], t)]);
    return [a, ...cuts];
  });
  return triangleGeometry(
    edgesOf(dividedRing).flatMap(([a, b]) => quadCorners(wallPoint(a, 0), wallPoint(b, 0), wallPoint(b), wallPoint(a))),
  );
}

/** Adds the doors to the first edge of the outline, which faces the apron. */
function addDoors(group: Object3D, points: Polyline, materials: KaohsiungMaterials): void {
  const { doorBottom, doorTop, doorInset, seamSpacing } = maintenanceHangarSpec;
  const { length, yaw, toWorld } = planLine(points[0], points[1]);
  const outward = signedArea(points) > 0 ? -doorInset : doorInset;
  const [width, height] = [DOOR.share * length, doorTop - doorBottom];
  const doorPoint = (share: number): Point => {
    const [x, z] = toWorld((length - width) / 2 + share * width, outward);
    return [x, (doorBottom + doorTop) / 2, z];
  };
  const door = sharedMaterial(materials, 'maintenanceDoor', DOOR.look);
  addBox(group, 'maintenance-opaque-door-band', [width, height, DOOR.depthM], doorPoint(0.5), yaw, door);
  const count = Math.floor(width / seamSpacing);
  const seams = Array.from({ length: count }, (_, k) =>
    boxInstanceMatrix(...doorPoint((k + 1) / (count + 1)), SEAM_M.width, height, SEAM_M.depth, yaw),
  );
  addInstancedMesh(group, 'maintenance-estimated-panel-seams', UNIT_BOX, materials.building, seams);
}
