import { distancesAlong, type PlanPoint, pointAlongPolyline } from '../../../app/src/core/plan';
import { ON_FOOT, reverseOf, type Streets } from '../../../data/streets/graph';
import { type StreetRoute, turnBetween } from '../../../data/streets/street-search';

/** A turn on a walking route. `at` is the index of the junction in the route's points. */
type Turn = { at: number; kind: string };

// The angle of a turn is measured between the points of the route that lie this far before and after the junction. The
// nearest points of the map could be too close for a useful direction.
const MEASURE_M = 12;
const SAME_JUNCTION_M = 10;
const DEGREES = { slight: 28, turn: 55, sharp: 135, fork: 35 };

const degreesOf = (radians: number): number => (radians * 180) / Math.PI;
const headingOf = ([ax, az]: PlanPoint, [bx, bz]: PlanPoint): number => Math.atan2(bz - az, bx - ax);

/** Returns the junctions at which a walker needs an instruction. Bends of a street without a junction are left out. */
export function findTurns({ arcOffsets, arcs, startNodes, uses, headings }: Streets, route: StreetRoute): Turn[] {
  const { points } = route;
  const distances = distancesAlong(points);
  const length = distances[distances.length - 1];
  const pointAt = (metres: number) =>
    pointAlongPolyline(points, Math.min(Math.max(metres, 0), length), distances).point;

  const junctions = route.arcs.slice(1).flatMap((nextArc, index) => {
    const pointIndex = index + 1; // each arc of the route ends at the point with the next index
    const node = startNodes[nextArc];
    const arcBack = reverseOf(route.arcs[index]);
    const otherArcs = [...arcs.subarray(arcOffsets[node], arcOffsets[node + 1])].filter(
      (arc) => uses[arc] & ON_FOOT && arc !== nextArc && arc !== arcBack,
    );
    const isAtRouteEnd = distances[pointIndex] < 1 || length - distances[pointIndex] < 1;
    if (!otherArcs.length || isAtRouteEnd) return [];
    const arrivalHeading = headingOf(pointAt(distances[pointIndex] - MEASURE_M), points[pointIndex]);
    const nextHeading = headingOf(points[pointIndex], pointAt(distances[pointIndex] + MEASURE_M));
    const degrees = degreesOf(turnBetween(arrivalHeading, nextHeading));
    const otherAngles = otherArcs.map((arc) => degreesOf(turnBetween(headings[nextArc], headings[arc])));
    const forkAngle = otherAngles.find((angle) => Math.abs(angle) < DEGREES.fork);
    const kind = turnKindOf(degrees, forkAngle);
    return kind ? [{ pointIndex, kind, turnDeg: Math.abs(degrees) }] : [];
  });

  // A large crossing can have several junctions close together. Keep only the largest turn there.
  return junctions
    .filter(
      ({ pointIndex, turnDeg }) =>
        !junctions.some(
          (other) =>
            Math.abs(distances[other.pointIndex] - distances[pointIndex]) < SAME_JUNCTION_M &&
            (other.turnDeg > turnDeg || (other.turnDeg === turnDeg && other.pointIndex < pointIndex)),
        ),
    )
    .map(({ pointIndex, kind }) => ({ at: pointIndex, kind }));
}

/**
 * Returns the instruction for a turn by `degrees`, which is positive to the right. Returns null if the route goes
 * straight on. `fork` is the angle of another street that leads in nearly the same direction, if any.
 */
function turnKindOf(degrees: number, fork: number | undefined): string | null {
  const side = degrees > 0 ? 'right' : 'left';
  const turnDeg = Math.abs(degrees);
  if (turnDeg >= DEGREES.sharp) return `sharp_${side}`;
  if (turnDeg >= DEGREES.turn) return `turn_${side}`;
  if (fork !== undefined) return fork > 0 ? 'keep_left' : 'keep_right';
  return turnDeg >= DEGREES.slight ? `slight_${side}` : null;
}
