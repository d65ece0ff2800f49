import { TAICHUNG_FRAME } from '../../../app/src/airports/taichung/frame';
import {
  distance,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  signedArea,
} from '../../../app/src/core/plan';
import type { PerimeterPlan } from '../../../app/src/scene/blocks/airfield/perimeter-wall';
import { digestOf } from '../../lib/digest';
import { planWallLines } from '../wall-lines';
import { MAP_SNAPSHOT_TIME } from './extent';
import { MAP_LICENCE, wayUrl } from './provenance';
import type { MappedRoad } from './roads';

const BOUNDARY_WAY = 307469261;
/**
 * Start and end of each stretch of the wall. The gaps are at both extended centrelines of the runway and in front of
 * the terminals.
 */
// biome-ignore format: one stretch a line
const STRETCHES: [PlanPoint, PlanPoint][] = [
  [[1399.069, 2406.266], [2483.926, 69.49]],
  [[2492.344, -61.535], [-3039.181, -45.255]],
  [[-2954.907, 85.408], [764.24, 2081.836]],
  [[1300.795, 2362.047], [1399.069, 2406.266]],
];
const MIN_LENGTH_M = 2;

/**
 * Plans the wall around the grounds. It follows the mapped boundary between the two ends of each stretch, with gaps
 * where roads pass.
 */
export function planWall(grounds: Polyline, roads: readonly MappedRoad[]): PerimeterPlan {
  const ring = signedArea(grounds) < 0 ? grounds : [...grounds].reverse();
  const roadsOnGround = roads.filter(({ tunnel }) => !tunnel);
  const lines = STRETCHES.flatMap(([from, to]) => {
    const corners = cornersBetween(ring, from, to).filter(
      (corner) => distance(corner, from) > MIN_LENGTH_M && distance(corner, to) > MIN_LENGTH_M,
    );
    return planWallLines([from, ...corners, to], roadsOnGround);
  });
  return {
    airport: 'RCMQ',
    status: 'proposed-visual-wall',
    surveyed: false,
    height_m: 2.4,
    width_m: 0.25,
    crs: TAICHUNG_FRAME.coordinate_frame,
    source_url: wayUrl(BOUNDARY_WAY),
    source_snapshot: MAP_SNAPSHOT_TIME,
    license: MAP_LICENCE,
    source_sha256: digestOf(grounds),
    lines,
    note: '依公開機場範圍規劃圍牆外觀；非現場圍牆或法定界址。道路及跑道延伸帶保留開口。',
  };
}

/** Returns the corners of a ring between two points on it, in the order of the ring. */
function cornersBetween(ring: Polyline, from: PlanPoint, to: PlanPoint): PlanPoint[] {
  const nextCornerAfter = (point: PlanPoint) => nearestPointOnPolyline([...ring, ring[0]], point).segment + 1;
  const first = nextCornerAfter(from);
  const count = (nextCornerAfter(to) - first + ring.length) % ring.length;
  return Array.from({ length: count }, (_, i) => ring[(first + i) % ring.length]);
}
