/*
 * Draws the landside roads from ready-made polygons of the layout and derives the paint on them
 * from the roads' centre lines. The asphalt geometry serves twice: it is drawn, and it is
 * registered as a driving surface, once as a whole and once for each road that is wide enough.
 * Dashes and arrow shafts share one list of instances, while arrowheads are gathered as triangles
 * for a single mesh. The build pauses between the large polygon meshes.
 */
import type { Group, Matrix4, Object3D } from 'three';
import {
  nearestPointOnPolyline,
  type PlanLine,
  type PlanPoint,
  planLine,
  planLinesOfSegments,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry, surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addInstancedMesh, pushPaintStrip, UNIT_BOX } from '../kit/instances';
import { triangleGeometry } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import type { LandsideRoad } from './layout';
import { kaohsiungLandsideLayout as layout } from './layout-table';

export const kaohsiungLandsideRoadIds: ReadonlySet<string> = new Set(layout.road_ids);

// Metres.
const LAYERS = { asphalt: surfaceLayerHeights.road, edges: 0.115, curbs: 0.15 };
const MIN_DRIVEN_WIDTH = 3.5;
/**
 * The paint has a height for each kind: dashes at 0.12, arrows at 0.125 and the crosswalk at 0.13,
 * all between the edge lines at 0.115 and the kerbs at 0.15. Keep them distinct, since surfaces in
 * the same plane flicker where they overlap.
 */
const DASH = { first: 6, spacing: 10, length: 4, beforeEnd: 3, y: 0.12, width: 0.14, visibleWithinM: 1500 };
const ARROW = { fromSegment: 50, y: 0.125, shaft: 0.25 };
const CROSSWALK = {
  way: 119613283,
  near: [-558, 731] as PlanPoint,
  bars: [-2.5, -1.65, -0.8, 0.05, 0.9, 1.75],
  halfLength: 4.6,
  y: 0.13,
  width: 0.42,
};

/**
 * Builds the roads in front of the terminals as one surface, with edge lines, kerbs, lane marks, arrows and the
 * crosswalk.
 */
export function* buildLandsideRoadNetworkInSlices(
  roads: Object3D,
  { asphalt, paint, concrete }: KaohsiungMaterials,
): SlicedBuild<Group> {
  const group = addGroup(roads, 'continuous-landside-road-network', { accuracy: layout.accuracy });
  const surface = buildPolygonGeometry(layout.asphalt, LAYERS.asphalt);
  addSurface(group, 'road-asphalt', surface, asphalt);
  registerDrivingSurface(roads, surface);
  for (const { id, width, oneway, points } of layout.roads) {
    // Written as a negation so that a width that is not a number is skipped too. A road of exactly
    // 3.5 m is registered.
    if (!(width >= MIN_DRIVEN_WIDTH)) continue;
    // The roads are flat, so the profile repeats the height of the asphalt for each point of the
    // line.
    const profile = { profilePoints: points, profileElevations: points.map(() => LAYERS.asphalt) };
    registerDrivingSurface(roads, surface, { id, width, oneway: oneway ?? undefined, ...profile });
  }
  yield;
  addSurface(group, 'road-edge-lines', buildPolygonGeometry(layout.edges, LAYERS.edges), paint);
  yield;
  addSurface(group, 'road-curb-borders', buildPolygonGeometry(layout.curbs, LAYERS.curbs), concrete);
  yield;

  const marks: Matrix4[] = [];
  const arrowheads: Point[] = [];
  for (const road of layout.roads) {
    if (road.service === 'parking_aisle') continue;
    // Each straight segment is marked on its own, so the dash pattern starts anew at every bend.
    for (const segment of planLinesOfSegments(road.points)) {
      pushDashes(marks, segment);
      if (road.oneway === 'yes' && segment.length > ARROW.fromSegment) pushArrow(marks, arrowheads, segment);
    }
  }
  const dashes = addInstancedMesh(group, 'road-lane-dashes', UNIT_BOX, paint, marks);
  if (dashes) hideBeyond(DASH.visibleWithinM, dashes);
  const crosswalk: Matrix4[] = [];
  const crossedRoad = layout.roads.find(({ source }) => source.way === CROSSWALK.way);
  if (crossedRoad) pushCrosswalk(crosswalk, crossedRoad);
  addInstancedMesh(group, 'road-crosswalk', UNIT_BOX, paint, crosswalk);
  addSurface(group, 'road-direction-arrows', triangleGeometry(arrowheads), paint);
  return group;
}

/**
 * Segments of up to 10 m get no dash. A segment of 21 m gets dashes from 6 to 10 and from 16 to
 * 18: the last is cut short to end 3 m before the bend. The loop's limit keeps even a shortened
 * dash longer than 1 m.
 */
function pushDashes(marks: Matrix4[], { length, toWorld }: PlanLine): void {
  for (let dashStart = DASH.first; dashStart < length - DASH.length; dashStart += DASH.spacing) {
    const dashEnd = Math.min(dashStart + DASH.length, length - DASH.beforeEnd);
    pushPaintStrip(marks, toWorld(dashStart), toWorld(dashEnd), DASH.y, DASH.width);
  }
}

function pushArrow(marks: Matrix4[], heads: Point[], { length, toWorld }: PlanLine): void {
  // Distances count from the middle of the segment. The tip lies 2 m further on in the order of
  // the road's points, which is the direction of travel for the OSM tag `oneway=yes`.
  const arrowPoint = (along: number, across = 0) => toWorld(length / 2 + along, across);
  pushPaintStrip(marks, arrowPoint(-2), arrowPoint(1), ARROW.y, ARROW.shaft);
  for (const [x, z] of [arrowPoint(2), arrowPoint(-1, -1), arrowPoint(-1, 1)]) heads.push([x, ARROW.y, z]);
}

/** Paints the bars of the crosswalk, which lie where the road passes nearest to the crosswalk's mapped position. */
function pushCrosswalk(marks: Matrix4[], { points }: LandsideRoad): void {
  const { near, bars, halfLength, y, width } = CROSSWALK;
  const { point, segment } = nearestPointOnPolyline(points, near);
  const { toLocal, toWorld } = planLine(points[segment], points[segment + 1]);
  // Distance of the crosswalk from the start of the segment. If it is 12 m, the first bar lies at
  // 9.5 m and the last at 13.75 m.
  const [middle] = toLocal(point);
  for (const bar of bars) {
    pushPaintStrip(marks, toWorld(middle + bar, -halfLength), toWorld(middle + bar, halfLength), y, width);
  }
}
