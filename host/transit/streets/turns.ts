import { distancesAlong, type PlanPoint, pointAlongPolyline } from '../../../app/src/core/plan';
import { ON_FOOT, type Streets } from '../../../data/streets/graph';
import { type StreetRoute, turnBetween } from '../../../data/streets/street-search';

/** `at` is the index of the junction in the route's points. */
type Turn = { at: number; kind: string };

// the angle of a turn is measured between the points this far before and after it, not between the map's nearest
// corners
const MEASURE_M = 12;
const SAME_JUNCTION_M = 10;
const DEGREES = { slight: 28, turn: 55, sharp: 135, fork: 35 };

const degreesOf = (radians: number): number => (radians * 180) / Math.PI;
const headingOf = ([ax, az]: PlanPoint, [bx, bz]: PlanPoint): number => Math.atan2(bz - az, bx - ax);

/** Returns the junctions at which a walker has to turn or choose. Bends of a street do not count. */
export function findTurns({ arcOffsets, arcs, startNodes, uses, headings }: Streets, route: StreetRoute): Turn[] {
  const { points } = route;
  const distances = distancesAlong(points);
  const length = distances[distances.length - 1];
  const pointAt = (metres: number) =>
    pointAlongPolyline(points, Math.min(Math.max(metres, 0), length), distances).point;

  const junctions = route.arcs.slice(1).flatMap((nextArc, index) => {
    const at = index + 1;
    const node = startNodes[nextArc];
    const others = [...arcs.subarray(arcOffsets[node], arcOffsets[node + 1])].filter(
      (arc) => uses[arc] & ON_FOOT && arc !== nextArc && arc !== (route.arcs[index] ^ 1),
    );
    if (!others.length || distances[at] < 1 || length - distances[at] < 1) return [];
    const arrivalHeading = headingOf(pointAt(distances[at] - MEASURE_M), points[at]);
    const degrees = degreesOf(turnBetween(arrivalHeading, headingOf(points[at], pointAt(distances[at] + MEASURE_M))));
    const otherAngles = others.map((arc) => degreesOf(turnBetween(headings[nextArc], headings[arc])));
    const kind = turnKindOf(
      degrees,
      otherAngles.find((angle) => Math.abs(angle) < DEGREES.fork),
    );
    return kind ? [{ at, kind, size: Math.abs(degrees) }] : [];
  });

  // All corners of one crossing are one turn: the largest.
  return junctions
    .filter(
      ({ at, size }) =>
        !junctions.some(
          (other) =>
            Math.abs(distances[other.at] - distances[at]) < SAME_JUNCTION_M &&
            (other.size > size || (other.size === size && other.at < at)),
        ),
    )
    .map(({ at, kind }) => ({ at, kind }));
}

/**
 * Returns the kind of a turn to the right by `degrees`, or null if the route goes straight on. `fork` is the angle of
 * another street in nearly the same direction.
 */
function turnKindOf(degrees: number, fork: number | undefined): string | null {
  const side = degrees > 0 ? 'right' : 'left';
  const size = Math.abs(degrees);
  if (size >= DEGREES.sharp) return `sharp_${side}`;
  if (size >= DEGREES.turn) return `turn_${side}`;
  if (fork !== undefined) return fork > 0 ? 'keep_left' : 'keep_right';
  return size >= DEGREES.slight ? `slight_${side}` : null;
}
