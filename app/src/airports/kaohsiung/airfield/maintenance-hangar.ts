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
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addFlatRing, addGroup, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { createBentSheet } from '../kit/profiles';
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
const SAME_STATION_M = 0.00001;

/** The arch of the roof. `ring` and `stations` are measured along its span. */
type Vault = { span: PlanLine; ring: Polyline; stations: number[]; heightAlong(along: number): number };

/** The white vault west of the terminals; null unless the feature is the very outline that the model was made for. */
export function buildMaintenanceHangar(
  parent: Object3D,
  { id, source, height, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  const { featureId, way, crest } = maintenanceHangarSpec;
  if (id !== featureId || source?.way !== way || height !== crest || points.length !== CORNERS) return null;
  const vault = vaultOver(points);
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

function vaultOver(points: Polyline): Vault {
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

/** An outer and an inner skin, cut to the outline strip by strip. Strips share their corners, so the arch is smooth. */
function roofGeometry({ span, ring, stations, heightAlong }: Vault): BufferGeometry {
  const sheet = createBentSheet();
  const at = ([along, across]: PlanPoint, below: number): Point => {
    const [x, z] = span.toWorld(along, across);
    return [x, heightAlong(along) - below, z];
  };
  for (let k = 1; k < stations.length; k++) {
    const strip = clipAlong(ring, stations[k - 1], stations[k]);
    if (strip.length < 3) continue;
    const outline = strip.map((corner) => new Vector2(...corner));
    for (const triangle of ShapeUtils.triangulateShape(outline, [])) {
      const corners = triangle.map((i) => strip[i]);
      if (signedArea(corners) > 0) corners.reverse(); // facing up
      sheet.face(corners.map((corner) => at(corner, 0)));
      sheet.face(corners.reverse().map((corner) => at(corner, maintenanceHangarSpec.roofThickness)));
    }
  }
  return sheet.finish();
}

/** From the ground up to the arch, in one piece for each strip that a wall crosses. */
function wallGeometry({ span, ring, stations, heightAlong }: Vault): BufferGeometry {
  const corner = ([along, across]: PlanPoint, y = heightAlong(along)): Point => {
    const [x, z] = span.toWorld(along, across);
    return [x, y, z];
  };
  const cutRing = edgesOf(signedArea(ring) > 0 ? ring.toReversed() : ring).flatMap(([a, b]) => {
    const run = b[0] - a[0];
    if (Math.abs(run) <= SAME_STATION_M) return [a];
    const shares = stations.map((station) => (station - a[0]) / run).filter((share) => share > 0 && share < 1);
    const cuts = shares.sort((p, q) => p - q).map((t): PlanPoint => [a[0] + run * t, MathUtils.lerp(a[1], b[1], t)]);
    return [a, ...cuts];
  });
  return triangleGeometry(
    edgesOf(cutRing).flatMap(([a, b]) => quadCorners(corner(a, 0), corner(b, 0), corner(b), corner(a))),
  );
}

/** The first edge of the outline faces the apron. */
function addDoors(group: Object3D, points: Polyline, materials: KaohsiungMaterials): void {
  const { doorBottom, doorTop, doorInset, seamSpacing } = maintenanceHangarSpec;
  const { length, yaw, toWorld } = planLine(points[0], points[1]);
  const outward = signedArea(points) > 0 ? -doorInset : doorInset;
  const [width, height] = [DOOR.share * length, doorTop - doorBottom];
  const place = (share: number): Point => {
    const [x, z] = toWorld((length - width) / 2 + share * width, outward);
    return [x, (doorBottom + doorTop) / 2, z];
  };
  const door = sharedMaterial(materials, 'maintenanceDoor', DOOR.look);
  addBox(group, 'maintenance-opaque-door-band', [width, height, DOOR.depthM], place(0.5), yaw, door);
  const count = Math.floor(width / seamSpacing);
  const seams = Array.from({ length: count }, (_, k) =>
    boxInstanceMatrix(...place((k + 1) / (count + 1)), SEAM_M.width, height, SEAM_M.depth, yaw),
  );
  addInstancedMesh(group, 'maintenance-estimated-panel-seams', UNIT_BOX, materials.building, seams);
}
