import { sceneToTerminal } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { distance, lerpPlanPoint, type PlanPoint, type PolygonSet, type Polyline } from '../../../app/src/core/plan';
import { bufferLines, closeGaps, intersectPolygons, offsetPolygons, unionPolygons } from '../../lib/offset';
import { roundPoint } from '../../lib/plan';
import { turningAngle } from '../surfaces';

type PavedLine = { points: Polyline; width: number };

/**
 * Areas at the ends of the terminals' kerbs where coaches turn, in the terminals' frames. Each entry stands for two
 * areas, one on each side of the terminal's middle (z = 0), where |z| is between `minZ` and `maxZ`.
 */
const KERB_ENDS = [
  { frame: 'T1', minX: 70, maxX: 135, minZ: 75, maxZ: 150 },
  { frame: 'T2', minX: -100, maxX: 115, minZ: 75, maxZ: 150 },
  { frame: 'T2', minX: -470, maxX: -380, minZ: 0, maxZ: 180 }, // the loop back to the terminals
] as const;
/**
 * Extra pavement on the inside of turns by more than `fromRad`, because the rear wheels of a coach cut the corner. One
 * strip follows both roads for `reachM` from the corner. Another connects the two roads diagonally, `cutM` from the
 * corner.
 */
const TURN = { widthM: 8.4, reachM: 13, cutM: 6, fromRad: 0.25 };
/** Extra pavement at bends of about 90° or more, wider than that of `TURN`: a coach turns almost on the spot there. */
const HAIRPIN = { widthM: 14, reachM: 3, fromRad: 1.55 };

const KERB_RADIUS_M = 3;

const isAtKerbEnd = ([sceneX, sceneZ]: PlanPoint) =>
  KERB_ENDS.some(({ frame, minX, maxX, minZ, maxZ }) => {
    const [x, z] = sceneToTerminal(frame, sceneX, sceneZ);
    return x > minX && x < maxX && Math.abs(z) > minZ && Math.abs(z) < maxZ;
  });

/** Returns the pavement at the ends of the terminals' kerbs: wide enough for coaches to turn, with rounded edges. */
export function paveCornersForCoaches(lanes: readonly PavedLine[]): PolygonSet {
  const cornerAreas = bufferLines(findCornersAtKerbEnds(lanes).flatMap(widenCorner));
  const lanesNearCorners = intersectPolygons(bufferLines(lanes), offsetPolygons(cornerAreas, KERB_RADIUS_M));
  return closeGaps(unionPolygons(cornerAreas, lanesNearCorners), KERB_RADIUS_M); // rounds the edges where both meet
}

/** A point where segments of lanes meet. `neighbours` are the other ends of these segments. */
type Corner = { point: PlanPoint; neighbours: PlanPoint[] };

function findCornersAtKerbEnds(lanes: readonly PavedLine[]): Corner[] {
  const corners = new Map<string, Corner>();
  for (const { points } of lanes) {
    for (const [index, point] of points.entries()) {
      if (!isAtKerbEnd(point)) continue;
      const corner = corners.get(String(point)) ?? { point, neighbours: [] };
      const adjacentPoints = [points[index - 1], points[index + 1]];
      corner.neighbours.push(...adjacentPoints.filter((adjacent) => adjacent && distance(point, adjacent) > 0));
      corners.set(String(point), corner);
    }
  }
  return [...corners.values()];
}

/**
 * Returns additional strips for all turns at a corner. The map has one width for the whole lane, but a coach needs more
 * in its corners.
 */
function widenCorner({ point: corner, neighbours }: Corner): PavedLine[] {
  return neighbours.flatMap((from, index) => neighbours.slice(index + 1).flatMap((to) => widenTurn(from, corner, to)));
}

function widenTurn(from: PlanPoint, corner: PlanPoint, to: PlanPoint): PavedLine[] {
  const turnRad = turningAngle(from, corner, to);
  if (turnRad < TURN.fromRad) return [];
  const beforeCorner = (metres: number) => moveTowards(corner, from, metres);
  const afterCorner = (metres: number) => moveTowards(corner, to, metres);
  const stripAround = (metres: number, width: number): PavedLine => ({
    points: [beforeCorner(metres), corner, afterCorner(metres)],
    width,
  });
  const shortCut = { points: [beforeCorner(TURN.cutM), afterCorner(TURN.cutM)], width: TURN.widthM };
  const strips = [stripAround(TURN.reachM, TURN.widthM), shortCut];
  if (turnRad > HAIRPIN.fromRad) strips.push(stripAround(HAIRPIN.reachM, HAIRPIN.widthM));
  return strips;
}

/** Returns the point that is `metres` from `start` on the way to `end`, at most `end` itself. */
function moveTowards(start: PlanPoint, end: PlanPoint, metres: number): PlanPoint {
  return roundPoint(lerpPlanPoint(start, end, Math.min(metres / distance(start, end), 1)));
}
