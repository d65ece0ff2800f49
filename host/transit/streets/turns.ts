import { clamp } from '../../../app/src/core/clamp';
import { distancesAlong, type PlanPoint, pointAlongPolyline } from '../../../app/src/core/plan';
import { ON_FOOT, reverseOf, type Streets } from '../../../data/streets/graph';
import { type StreetRoute, turnBetween } from '../../../data/streets/street-search';

/** A turn on a walking route. `pointIndex` is the index of the junction in the route's points. */
type Turn = { pointIndex: number; kind: string };

// The angle of a turn is measured between the points of the route that lie this far before and after the junction. The
// nearest points of the map could be too close for a useful direction.
const MEASURE_M = 12;
const SAME_JUNCTION_M = 10;
const ROUTE_END_M = 1;
const MIN_TURN_DEG = { slight: 28, turn: 55, sharp: 135 };
const MAX_FORK_DEG = 35; // streets that lead in nearly the same direction form a fork

const degreesOf = (radians: number): number => (radians * 180) / Math.PI;
const headingOf = ([ax, az]: PlanPoint, [bx, bz]: PlanPoint): number => Math.atan2(bz - az, bx - ax);

/** Returns the junctions at which a walker needs an instruction. Bends of a street without a junction are left out. */
export function findTurns(streets: Streets, route: StreetRoute): Turn[] {
  const { points } = route;
  const distances = distancesAlong(points);
  const lengthM = distances[distances.length - 1];
  const pointAt = (metres: number) => pointAlongPolyline(points, clamp(metres, 0, lengthM), distances).point;

  /** Returns by how much the route turns at one of its points, degrees. Turns to the right are positive. */
  function measureTurn(pointIndex: number): number {
    const point = points[pointIndex];
    const headingBefore = headingOf(pointAt(distances[pointIndex] - MEASURE_M), point);
    const headingAfter = headingOf(point, pointAt(distances[pointIndex] + MEASURE_M));
    return degreesOf(turnBetween(headingBefore, headingAfter));
  }

  const turns: (Turn & { sizeDeg: number })[] = [];
  for (let pointIndex = 1; pointIndex < route.arcs.length; pointIndex++) {
    const previousArc = route.arcs[pointIndex - 1]; // ends at this point
    const nextArc = route.arcs[pointIndex]; // begins at this point
    const isAtRouteEnd = Math.min(distances[pointIndex], lengthM - distances[pointIndex]) < ROUTE_END_M;
    const otherArcs = otherArcsAtJunction(streets, previousArc, nextArc);
    if (isAtRouteEnd || !otherArcs.length) continue;
    const turnDeg = measureTurn(pointIndex);
    const kind = turnKindOf(turnDeg, findForkAngle(streets, nextArc, otherArcs));
    if (kind) turns.push({ pointIndex, kind, sizeDeg: Math.abs(turnDeg) });
  }

  const distanceBetween = (a: Turn, b: Turn) => Math.abs(distances[a.pointIndex] - distances[b.pointIndex]);
  // A large crossing can have several junctions close together. Keep only the largest turn there, or the first of the
  // largest ones.
  const largestFirst = turns.toSorted((left, right) => right.sizeDeg - left.sizeDeg);
  return turns
    .filter((turn) => {
      const largestNearby = largestFirst.find((other) => distanceBetween(other, turn) < SAME_JUNCTION_M);
      return turn === largestNearby;
    })
    .map(({ pointIndex, kind }) => ({ pointIndex, kind }));
}

/** Returns the other arcs on which a walker could leave a junction. The way back does not count. */
function otherArcsAtJunction(
  { arcOffsets, arcs, startNodes, allowedModes }: Streets,
  previousArc: number,
  nextArc: number,
) {
  const junction = startNodes[nextArc];
  const arcsFromJunction = [...arcs.subarray(arcOffsets[junction], arcOffsets[junction + 1])];
  const isWalkable = (arc: number) => (allowedModes[arc] & ON_FOOT) !== 0;
  return arcsFromJunction.filter((arc) => isWalkable(arc) && arc !== nextArc && arc !== reverseOf(previousArc));
}

/**
 * Returns the angle from the route's next street to another street that leads in nearly the same direction, if any. It
 * is positive if the other street is on the right.
 */
function findForkAngle({ headings }: Streets, nextArc: number, otherArcs: readonly number[]): number | undefined {
  const angles = otherArcs.map((arc) => degreesOf(turnBetween(headings[nextArc], headings[arc])));
  return angles.find((angle) => Math.abs(angle) < MAX_FORK_DEG);
}

/**
 * Returns the instruction for a turn by `turnDeg`, or null if the route goes straight on. `otherStreetDeg` is the angle
 * from the route to the other street of a fork. Angles are positive to the right.
 */
function turnKindOf(turnDeg: number, otherStreetDeg: number | undefined): string | null {
  const side = turnDeg > 0 ? 'right' : 'left';
  const sizeDeg = Math.abs(turnDeg);
  if (sizeDeg >= MIN_TURN_DEG.sharp) return `sharp_${side}`;
  if (sizeDeg >= MIN_TURN_DEG.turn) return `turn_${side}`;
  if (otherStreetDeg !== undefined) {
    const isOtherStreetOnRight = otherStreetDeg > 0;
    return isOtherStreetOnRight ? 'keep_left' : 'keep_right';
  }
  return sizeDeg >= MIN_TURN_DEG.slight ? `slight_${side}` : null;
}
