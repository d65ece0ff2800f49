import type { KaohsiungSceneData } from '../../../airports/kaohsiung/scene-data';
import {
  distance,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

const INTERNATIONAL_TERMINAL = 'INT';
/** The stands of the two piers. Parked aircraft face along the international terminal's `u_axis`, or against it. */
const PIER_STANDS = {
  againstTerminalAxis: ['21', '22', '23', '27', '28', '29'],
  alongTerminalAxis: ['24', '25', '26', '30', '31', '32'],
};
const BRIDGE_ENDS = { reachM: 90, max: 2 };
const BUILDING_KINDS = ['terminal', 'facility', 'hangar', 'building'];
// biome-ignore format: four directions
const PLAN_AXES: PlanPoint[] = [[0, 1], [0, -1], [1, 0], [-1, 0]];
const SAME_HEADING = 0.03;

function unitVector([x, z]: Readonly<PlanPoint>): PlanPoint {
  const length = Math.hypot(x, z);
  return [x / length, z / length];
}

const opposite = ([x, z]: PlanPoint): PlanPoint => [-x, -z];

/** Direction in which aircraft face at a stand of the piers. Null for other stands. */
export function parkedDirectionAtPier({ features }: KaohsiungSceneData, { ref = '' }: SceneFeature): PlanPoint | null {
  const terminalAxis = features.find(({ id }) => id === INTERNATIONAL_TERMINAL)?.concourse_detail?.frame.u_axis;
  if (!terminalAxis) return null;
  if (PIER_STANDS.alongTerminalAxis.includes(ref)) return unitVector(terminalAxis);
  if (PIER_STANDS.againstTerminalAxis.includes(ref)) return opposite(unitVector(terminalAxis));
  return null;
}

/**
 * Returns the directions in which an aircraft may face at a stand, best first: along the painted line, towards the
 * boarding bridges, towards the nearest wall, and along the axes of the scene.
 */
export function headingCandidates(data: KaohsiungSceneData, { center, stand_heading }: SceneFeature): PlanPoint[] {
  const directionTo = ([x, z]: PlanPoint) => unitVector([x - center[0], z - center[1]]);
  const bridgeEnds = data.bridges
    .flatMap(({ points }) => [points[0], points[points.length - 1]])
    .filter((end) => distance(center, end) <= BRIDGE_ENDS.reachM)
    .sort((one, other) => distance(center, one) - distance(center, other))
    .slice(0, BRIDGE_ENDS.max);
  const wall = nearestWall(data, center);
  return distinctHeadings([
    ...(stand_heading ? [unitVector(stand_heading)] : []),
    ...bridgeEnds.map(directionTo),
    ...(wall ? [directionIntoBuilding(center, wall)] : []),
    ...PLAN_AXES,
  ]);
}

/** Returns the valid headings, without those that are almost the same as an earlier one. */
function distinctHeadings(headings: readonly PlanPoint[]): PlanPoint[] {
  const distinct: PlanPoint[] = [];
  for (const heading of headings) {
    const isValid = heading.every(Number.isFinite);
    const isNew = distinct.every((other) => distance(other, heading) >= SAME_HEADING);
    if (isValid && isNew) distinct.push(heading);
  }
  return distinct;
}

/** Returns the direction through the nearest wall into the building, also for a stand that lies inside the outline. */
function directionIntoBuilding([x, z]: PlanPoint, { point, outline }: Wall): PlanPoint {
  const towardsWall = unitVector([point[0] - x, point[1] - z]);
  const isInsideBuilding = pointInPolygon(outline, x, z);
  return isInsideBuilding ? opposite(towardsWall) : towardsWall;
}

/** The nearest point of a building's wall, the outline of the building, and the distance to that point. */
type Wall = { point: PlanPoint; outline: Polyline; distance: number };

function nearestWall({ features }: KaohsiungSceneData, center: PlanPoint): Wall | null {
  let nearest: Wall | null = null;
  for (const { kind, points: outline } of features) {
    if (!outline || !BUILDING_KINDS.includes(kind)) continue;
    for (const [index, from] of outline.entries()) {
      const to = outline[(index + 1) % outline.length];
      const share = shareAtNearestPoint(from, to, ...center);
      const point = lerpPlanPoint(from, to, share);
      const distanceM = distance(center, point);
      if (!nearest || distanceM < nearest.distance) nearest = { point, outline, distance: distanceM };
    }
  }
  return nearest;
}
