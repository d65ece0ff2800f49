import { distancesAlong, type PlanPoint, pointAlongPolyline } from '../../../app/src/core/plan';
import { ON_FOOT, type Streets } from '../../../data/streets/graph';
import { type StreetRoute, turnBetween } from '../../../data/streets/street-search';

/** `at`: the place of the junction among the way's points. */
type Turn = { at: number; kind: string };

const LOOK_M = 12; // a turn is judged over this much way before and after it, not by the map's nearest corner
const ONE_JUNCTION_M = 10;
const DEGREES = { slight: 28, turn: 55, sharp: 135, fork: 35 };

const degreesOf = (radians: number): number => (radians * 180) / Math.PI;
const headingOf = ([ax, az]: PlanPoint, [bx, bz]: PlanPoint): number => Math.atan2(bz - az, bx - ax);

/** Where a walker has to choose. A bend of the street is no turn. */
export function turnsOf({ arcOffsets, arcs, startNodes, uses, headings }: Streets, way: StreetRoute): Turn[] {
  const { points } = way;
  const distances = distancesAlong(points);
  const length = distances[distances.length - 1];
  const pointAt = (metres: number) =>
    pointAlongPolyline(points, Math.min(Math.max(metres, 0), length), distances).point;

  const junctions = way.arcs.slice(1).flatMap((taken, index) => {
    const at = index + 1;
    const node = startNodes[taken];
    const others = [...arcs.subarray(arcOffsets[node], arcOffsets[node + 1])].filter(
      (arc) => uses[arc] & ON_FOOT && arc !== taken && arc !== (way.arcs[index] ^ 1),
    );
    if (!others.length || distances[at] < 1 || length - distances[at] < 1) return [];
    const coming = headingOf(pointAt(distances[at] - LOOK_M), points[at]);
    const degrees = degreesOf(turnBetween(coming, headingOf(points[at], pointAt(distances[at] + LOOK_M))));
    const beside = others.map((arc) => degreesOf(turnBetween(headings[taken], headings[arc])));
    const kind = kindOf(
      degrees,
      beside.find((angle) => Math.abs(angle) < DEGREES.fork),
    );
    return kind ? [{ at, kind, size: Math.abs(degrees) }] : [];
  });

  // The corners of one crossing make one turn: the largest.
  return junctions
    .filter(
      ({ at, size }) =>
        !junctions.some(
          (other) =>
            Math.abs(distances[other.at] - distances[at]) < ONE_JUNCTION_M &&
            (other.size > size || (other.size === size && other.at < at)),
        ),
    )
    .map(({ at, kind }) => ({ at, kind }));
}

/** Degrees count to the right. `fork`: the angle of another branch that goes nearly the same way. */
function kindOf(degrees: number, fork: number | undefined): string | null {
  const side = degrees > 0 ? 'right' : 'left';
  const size = Math.abs(degrees);
  if (size >= DEGREES.sharp) return `sharp_${side}`;
  if (size >= DEGREES.turn) return `turn_${side}`;
  if (fork !== undefined) return fork > 0 ? 'keep_left' : 'keep_right';
  return size >= DEGREES.slight ? `slight_${side}` : null;
}
