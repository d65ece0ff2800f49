import { type BufferGeometry, DoubleSide, type Group, type Object3D, ShapeUtils, Vector2 } from 'three';
import {
  clipToXRange,
  edgesOf,
  lerpPlanPoint,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  planLine,
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addBox, addFlatPolygon, addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { createSurfaceBuilder, semicircleHeight } from '../kit/profiles';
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
const GABLE_CORNERS = { start: 5, end: 4 };
const STRIPS = 48;
const ROOF_COLOR = 0xe6e8e2;
const DOOR = { share: 0.9, depthM: 0.12, look: { color: 0x81969a, roughness: 0.8 } };
const SEAM_M = { width: 0.07, depth: 0.16 };
const MIN_RUN_M = 0.00001;

/**
 * The arched roof. `gableLine` runs across the hall, from eave to eave. `outline` is the building's outline in the
 * coordinates of `gableLine`. `foldPositions` are the distances along this line at which one flat strip of the roof
 * meets the next.
 */
type Vault = { gableLine: PlanLine; outline: Polyline; foldPositions: number[]; heightAlong(along: number): number };

/**
 * Builds the white vaulted hangar west of the terminals. Returns null unless the feature has exactly the outline that
 * the model was made for.
 */
export function buildMaintenanceHangar(
  parent: Object3D,
  { id, source, height, points = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): Group | null {
  const { featureId, way: osmWay, crest } = maintenanceHangarSpec;
  const isModelledHangar = id === featureId && source?.way === osmWay;
  const hasModelledShape = height === crest && points.length === CORNERS;
  if (!isModelledHangar || !hasModelledShape) return null;
  const vault = createVault(points);
  const group = addGroup(parent, 'maintenance-hangar-exterior', {
    heightAt: (x: number, z: number) => vault.heightAlong(vault.gableLine.toLocal([x, z])[0]),
  });
  const { roughness } = materials.roof;
  const roof = sharedMaterial(materials, 'maintenanceRoof', { color: ROOF_COLOR, roughness, side: DoubleSide });

  addSolid(group, 'maintenance-barrel-roof', roofGeometry(vault), roof);
  addSolid(group, 'maintenance-closed-walls', wallGeometry(vault), materials.building);
  addFlatPolygon(group, 'maintenance-floor', points, 0, materials.building);
  addDoorBand(group, points, materials);
  return group;
}

function createVault(points: Polyline): Vault {
  const { eave: eaveHeight, crest: crestHeight } = maintenanceHangarSpec;
  const gableLine = planLine(points[GABLE_CORNERS.start], points[GABLE_CORNERS.end]);
  const outline = points.map(gableLine.toLocal);
  const distances = outline.map(([along]) => along);
  const [start, end] = [Math.min(...distances), Math.max(...distances)];
  const [middle, halfSpan] = [(start + end) / 2, (end - start) / 2];
  // Equal angles on the arch, so that the strips are narrower towards the eaves, where the arch is steep.
  const stripEdgeAngles = Array.from({ length: STRIPS + 1 }, (_, k) => (Math.PI * k) / STRIPS);
  return {
    gableLine,
    outline,
    foldPositions: stripEdgeAngles.map((angle) => middle - halfSpan * Math.cos(angle)),
    heightAlong(along) {
      return eaveHeight + (crestHeight - eaveHeight) * semicircleHeight((along - middle) / halfSpan);
    },
  };
}

/**
 * Returns the outer and the inner surface of the roof, cut to the outline strip by strip. Strips share their corners,
 * so that the arch is shaded smoothly.
 */
function roofGeometry({ gableLine, outline, foldPositions, heightAlong }: Vault): BufferGeometry {
  const surface = createSurfaceBuilder();
  const roofPoint = ([along, across]: PlanPoint, depth: number): Point => {
    const [x, z] = gableLine.toWorld(along, across);
    return [x, heightAlong(along) - depth, z];
  };
  for (const [from, to] of segmentsOf(foldPositions)) {
    const strip = clipToXRange(outline, from, to);
    if (strip.length < 3) continue;
    const stripShape = strip.map((corner) => new Vector2(...corner));
    for (const cornerIndices of ShapeUtils.triangulateShape(stripShape, [])) {
      const triangle = cornerIndices.map((i) => strip[i]);
      if (signedArea(triangle) > 0) triangle.reverse(); // so that it faces up
      surface.addFace(triangle.map((corner) => roofPoint(corner, 0)));
      triangle.reverse(); // the ceiling faces down
      surface.addFace(triangle.map((corner) => roofPoint(corner, maintenanceHangarSpec.roofThickness)));
    }
  }
  return surface.finish();
}

/**
 * Returns the walls from the ground up to the arch. They are divided where the strips of the roof meet, so that their
 * top follows the curve.
 */
function wallGeometry({ gableLine, outline, foldPositions, heightAlong }: Vault): BufferGeometry {
  const wallPoint = ([along, across]: PlanPoint, y: number): Point => {
    const [x, z] = gableLine.toWorld(along, across);
    return [x, y, z];
  };
  const wallTop = ([along, across]: PlanPoint) => wallPoint([along, across], heightAlong(along));
  const walls = edgesOf(signedArea(outline) > 0 ? outline.toReversed() : outline); // so that they face outward
  const dividedOutline = walls.flatMap(([from, to]) => [from, ...pointsBelowFolds(from, to, foldPositions)]);
  return triangleGeometry(
    edgesOf(dividedOutline).flatMap(([from, to]) =>
      quadCorners(wallPoint(from, 0), wallPoint(to, 0), wallTop(to), wallTop(from)),
    ),
  );
}

/** Returns the points of a wall above which two strips of the roof meet, ordered from `from` to `to`. */
function pointsBelowFolds(from: PlanPoint, to: PlanPoint, foldPositions: readonly number[]): PlanPoint[] {
  const run = to[0] - from[0];
  if (Math.abs(run) <= MIN_RUN_M) return [];
  const shares = foldPositions.map((along) => (along - from[0]) / run).filter((share) => share > 0 && share < 1);
  return shares.sort((a, b) => a - b).map((share) => lerpPlanPoint(from, to, share));
}

/** Adds a band of doors to the first edge of the outline, which faces the apron. */
function addDoorBand(group: Object3D, points: Polyline, materials: KaohsiungMaterials): void {
  const { doorBottom, doorTop, doorInset: distanceFromWall, seamSpacing } = maintenanceHangarSpec;
  const { length, yaw, toWorld } = planLine(points[0], points[1]);
  const isClockwise = signedArea(points) > 0;
  const doorAcross = isClockwise ? -distanceFromWall : distanceFromWall;
  const [width, height] = [DOOR.share * length, doorTop - doorBottom];
  const doorPoint = (share: number): Point => {
    const [x, z] = toWorld((length - width) / 2 + share * width, doorAcross);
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
