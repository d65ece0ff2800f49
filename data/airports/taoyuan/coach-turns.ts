import { sceneToTerminal } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { distance, lerpPlanPoint, type PlanPoint, type PolygonSet, type Polyline } from '../../../app/src/core/plan';
import { bufferLines, closeGaps, intersectPolygons, offsetPolygons, unionPolygons } from '../../lib/offset';
import { roundPoint } from '../../lib/plan';

type PavedLine = { points: Polyline; width: number };

/** Where coaches turn at the ends of the kerbs, in the terminals' frames. */
const KERB_ENDS = [
  { frame: 'T1', minX: 70, maxX: 135, fromMiddle: [75, 150] },
  { frame: 'T2', minX: -100, maxX: 115, fromMiddle: [75, 150] },
  { frame: 'T2', minX: -470, maxX: -380, fromMiddle: [0, 180] }, // the loop back to the terminals
] as const;
/**
 * Extra pavement for the rear of a coach, in turns by more than `fromRad`: a strip of `widthM` that reaches `reachM`
 * from the corner in both directions, and another that cuts the corner, `cutM` from it.
 */
const TURN = { widthM: 8.4, reachM: 13, cutM: 6, fromRad: 0.25 };
/** Extra pavement at bends of about 90° or more, wider than that of `TURN`: a coach turns almost on the spot there. */
const HAIRPIN = { widthM: 14, reachM: 3, fromRad: 1.55 };

const KERB_RADIUS_M = 3;

const isAtKerbEnd = ([sceneX, sceneZ]: PlanPoint) =>
  KERB_ENDS.some(({ frame, minX, maxX, fromMiddle: [min, max] }) => {
    const [x, z] = sceneToTerminal(frame, sceneX, sceneZ);
    return x > minX && x < maxX && Math.abs(z) > min && Math.abs(z) < max;
  });

/** Returns the paved corners at the ends of the kerbs: wide enough for coaches, and with rounded kerbs. */
export function paveCorners(lanes: readonly PavedLine[]): PolygonSet {
  const cornerAreas = bufferLines(findCorners(lanes).flatMap(widenCorner));
  const lanesNearCorners = intersectPolygons(bufferLines(lanes), offsetPolygons(cornerAreas, KERB_RADIUS_M));
  return closeGaps(unionPolygons(cornerAreas, lanesNearCorners), KERB_RADIUS_M); // rounds the kerbs where both meet
}

/** A point where pieces of lanes meet. `ends` are the other ends of these pieces. */
type Corner = { point: PlanPoint; ends: PlanPoint[] };

function findCorners(lanes: readonly PavedLine[]): Corner[] {
  const corners = new Map<string, Corner>();
  for (const { points } of lanes) {
    for (const [index, point] of points.entries()) {
      if (!isAtKerbEnd(point)) continue;
      const corner = corners.get(String(point)) ?? { point, ends: [] };
      const neighbours = [points[index - 1], points[index + 1]];
      corner.ends.push(...neighbours.filter((end) => end && distance(point, end) > 0));
      corners.set(String(point), corner);
    }
  }
  return [...corners.values()];
}

/**
 * Returns additional strips for all turns at a corner. The map has one width for the whole lane, but a coach needs more
 * in its corners.
 */
function widenCorner({ point: corner, ends }: Corner): PavedLine[] {
  return ends.flatMap((from, index) => ends.slice(index + 1).flatMap((to) => widenTurn(from, corner, to)));
}

function widenTurn(from: PlanPoint, corner: PlanPoint, to: PlanPoint): PavedLine[] {
  const turnRad = Math.PI - angleBetween(from, corner, to);
  if (turnRad < TURN.fromRad) return [];
  const beforeCorner = (metres: number) => moveTowards(from, corner, metres);
  const afterCorner = (metres: number) => moveTowards(to, corner, metres);
  const stripAround = (metres: number, width: number): PavedLine => ({
    points: [beforeCorner(metres), corner, afterCorner(metres)],
    width,
  });
  const shortCut = { points: [beforeCorner(TURN.cutM), afterCorner(TURN.cutM)], width: TURN.widthM };
  const strips = [stripAround(TURN.reachM, TURN.widthM), shortCut];
  if (turnRad > HAIRPIN.fromRad) strips.push(stripAround(HAIRPIN.reachM, HAIRPIN.widthM));
  return strips;
}

/** Returns the angle at `corner` between the directions to two points, from 0 to π. */
function angleBetween(one: PlanPoint, corner: PlanPoint, other: PlanPoint): number {
  const angleTo = ([x, z]: PlanPoint) => Math.atan2(z - corner[1], x - corner[0]);
  return Math.acos(Math.cos(angleTo(one) - angleTo(other)));
}

/** Returns the point on the way from `corner` to `end` that is `metres` from the corner, at most `end` itself. */
function moveTowards(end: PlanPoint, corner: PlanPoint, metres: number): PlanPoint {
  const length = distance(corner, end);
  return roundPoint(lerpPlanPoint(corner, end, Math.min(metres / length, 1)));
}
