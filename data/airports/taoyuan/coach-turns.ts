import { sceneToTerminal } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { distance, type PlanPoint, type PolygonSet, type Polyline } from '../../../app/src/core/plan';
import { bufferLines, closeGaps, intersectPolygons, offsetPolygons, unionPolygons } from '../../lib/offset';
import { roundPoint } from '../../lib/plan';

type PavedLine = { points: Polyline; width: number };

/** Where coaches turn at the ends of the kerbs, in the terminals' frames. */
const KERB_ENDS = [
  { frame: 'T1', minX: 70, maxX: 135, fromMiddle: [75, 150] },
  { frame: 'T2', minX: -100, maxX: 115, fromMiddle: [75, 150] },
  { frame: 'T2', minX: -470, maxX: -380, fromMiddle: [0, 180] }, // the loop back to the terminals
] as const;
/** The area that the rear of a coach covers in a right-angled turn. */
const TURN = { widthM: 8.4, reachM: 13, cutM: 6, fromRad: 0.25 };
/** The same for sharper turns, which a coach makes almost on the spot. */
const HAIRPIN = { widthM: 14, reachM: 3, fromRad: 1.55 };

const KERB_RADIUS_M = 3;

const isAtKerbEnd = ([sceneX, sceneZ]: PlanPoint) =>
  KERB_ENDS.some(({ frame, minX, maxX, fromMiddle: [min, max] }) => {
    const [x, z] = sceneToTerminal(frame, sceneX, sceneZ);
    return x > minX && x < maxX && Math.abs(z) > min && Math.abs(z) < max;
  });

/** Returns the paved corners at the ends of the kerbs: wide enough for coaches, and with rounded kerbs. */
export function paveCorners(lanes: readonly PavedLine[]): PolygonSet {
  const turns = bufferLines(widenCorners(lanes));
  const paved = unionPolygons(turns, intersectPolygons(bufferLines(lanes), offsetPolygons(turns, KERB_RADIUS_M)));
  return closeGaps(paved, KERB_RADIUS_M);
}

/**
 * Returns additional strips for corners. The map has one width for the whole lane, but a coach needs more in its
 * corners.
 */
function widenCorners(lanes: readonly PavedLine[]): PavedLine[] {
  const corners = new Map<string, { corner: PlanPoint; ends: Polyline }>();
  for (const { points } of lanes) {
    points.forEach((corner, i) => {
      if (!isAtKerbEnd(corner)) return;
      const ends = [points[i - 1], points[i + 1]].filter((end) => end && distance(corner, end) > 0);
      corners.set(String(corner), { corner, ends: [...(corners.get(String(corner))?.ends ?? []), ...ends] });
    });
  }
  return [...corners.values()].flatMap(({ corner, ends }) => {
    // The pieces of lane that meet at the corner.
    const arms = ends.map((end) => {
      const length = distance(corner, end);
      const [dx, dz] = [(end[0] - corner[0]) / length, (end[1] - corner[1]) / length];
      const pointAt = (metres: number) =>
        roundPoint([corner[0] + dx * Math.min(metres, length), corner[1] + dz * Math.min(metres, length)]);
      return { angle: Math.atan2(dz, dx), pointAt };
    });
    return arms.flatMap((arrival, i) =>
      arms.slice(i + 1).flatMap((departure) => {
        const turn = Math.acos(-Math.cos(arrival.angle - departure.angle)); // 0 straight on, π back again
        if (turn < TURN.fromRad) return [];
        const createStripAround = (metres: number, width: number) => ({
          points: [arrival.pointAt(metres), corner, departure.pointAt(metres)],
          width,
        });
        const shortCut = { points: [arrival.pointAt(TURN.cutM), departure.pointAt(TURN.cutM)], width: TURN.widthM };
        return [
          createStripAround(TURN.reachM, TURN.widthM),
          shortCut,
          ...(turn > HAIRPIN.fromRad ? [createStripAround(HAIRPIN.reachM, HAIRPIN.widthM)] : []),
        ];
      }),
    );
  });
}
