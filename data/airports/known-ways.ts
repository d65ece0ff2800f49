import { distance, nearestPointOnPolyline, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { roundPoint } from '../lib/plan';
import { MIN_STEP_M, replacePoint, type TaxiLine } from './taxi-network';

/**
 * A taxiway that the app looks up by its id. `nodes` are points with a fixed position and a fixed index on it, in
 * ascending order. The mapped centre line is moved onto them. Between nodes with consecutive indices there are no other
 * points.
 */
export type KnownTaxiway = {
  id: string;
  nodes: readonly (readonly [index: number, x: number, z: number])[];
  ref?: string;
  width?: number;
  /** The taxiway ends at its last node. */
  endsAtLastNode?: boolean;
  /**
   * The line after its last node becomes a separate taxiway, because the app does not let all aircraft continue there.
   */
  splitsAtLastNode?: boolean;
  /** Another point on the taxiway. It identifies the line where several lines have the same nodes. */
  passesThrough?: PlanPoint;
};

const MAX_DISTANCE_M = 9; // maximum distance between the mapped line and a known node
const MOVE_RADIUS_M = 110; // the line around a known node is moved within this distance, so that it keeps its shape

/** Moves the mapped lines onto the known nodes. */
export function moveToKnownNodes(lines: readonly TaxiLine[], ways: readonly KnownTaxiway[]): void {
  const fixed = new Set<PlanPoint | string>();
  for (const { id, nodes, passesThrough } of ways) {
    const nodePoints = nodes.map(([, x, z]): PlanPoint => [x, z]);
    const line = nearestLineTo(passesThrough ? [...nodePoints, passesThrough] : nodePoints, lines);
    if (!line) throw new Error(`No mapped taxiway runs where ${id} is known to run`);
    for (const node of nodePoints) moveNearestPointTo(node, line, lines, fixed);
    removePointsBetween(nodes, line, lines);
    line.locked = [...(line.locked ?? []), ...nodePoints];
  }
}

function nearestLineTo(nodes: Polyline, lines: readonly TaxiLine[]): TaxiLine | null {
  const distanceTo = (line: TaxiLine) =>
    Math.max(...nodes.map((node) => nearestPointOnPolyline(line.points, node).distance));
  const best = lines.reduce((nearest, line) => (distanceTo(line) < distanceTo(nearest) ? line : nearest));
  return distanceTo(best) < MAX_DISTANCE_M ? best : null;
}

function moveNearestPointTo(node: PlanPoint, line: TaxiLine, lines: readonly TaxiLine[], fixed: Set<unknown>): void {
  if (indexOf(node, line) >= 0 && fixed.has(String(node))) return;
  const movablePoints = line.points.filter(
    (point) => !fixed.has(String(point)) && distance(point, node) < MAX_DISTANCE_M,
  );
  let from = movablePoints.sort((one, other) => distance(one, node) - distance(other, node))[0];
  if (!from) {
    const near = nearestPointOnPolyline(line.points, node);
    from = roundPoint(near.point);
    line.points.splice(near.segment + 1, 0, from);
  }
  const [dx, dz] = [node[0] - from[0], node[1] - from[1]];
  const movePoint = (point: PlanPoint): PlanPoint => {
    if (point[0] === from[0] && point[1] === from[1]) return [...node];
    const share = 1 - distance(point, from) / MOVE_RADIUS_M;
    if (share <= 0 || fixed.has(String(point))) return point;
    return roundPoint([point[0] + dx * share, point[1] + dz * share]);
  };
  for (const other of lines) other.points = dropRepeatedPoints(other.points.map(movePoint));
  fixed.add(String(node));
}

/**
 * Removes the points between nodes with consecutive indices. Other lines that met there meet at the nearer node
 * instead.
 */
function removePointsBetween(nodes: KnownTaxiway['nodes'], line: TaxiLine, lines: readonly TaxiLine[]): void {
  for (let index = 1; index < nodes.length; index++) {
    const [[previousIndex, ...previousNode], [nodeIndex, ...node]] = [nodes[index - 1], nodes[index]];
    if (nodeIndex !== previousIndex + 1) continue;
    const [first, last] = [indexOf(previousNode, line), indexOf(node, line)].sort((left, right) => left - right);
    for (const removed of line.points.splice(first + 1, last - first - 1)) {
      replacePoint(lines, removed, distance(removed, previousNode) < distance(removed, node) ? previousNode : node);
      for (const other of lines) other.points = dropRepeatedPoints(other.points);
    }
  }
}

function dropRepeatedPoints(points: Polyline): PlanPoint[] {
  return points.filter((point, index) => !index || distance(point, points[index - 1]) > 0);
}

const indexOf = ([x, z]: PlanPoint, { points }: TaxiLine) =>
  points.findIndex((point) => point[0] === x && point[1] === z);

/**
 * Splits the finished lines so that the nodes of each known taxiway have their fixed indices, and sets the taxiways'
 * ids.
 */
export function splitKnownTaxiways(lines: readonly TaxiLine[], ways: readonly KnownTaxiway[]): TaxiLine[] {
  const named = lines.map(({ locked, ...line }) => line as TaxiLine);
  for (const { id, nodes, ref, width, endsAtLastNode, splitsAtLastNode, passesThrough } of ways) {
    const lineIndex = named.findIndex(
      (line) =>
        nodes.every(([, nx, nz]) => indexOf([nx, nz], line) >= 0) &&
        (!passesThrough || nearestPointOnPolyline(line.points, passesThrough).distance < MAX_DISTANCE_M),
    );
    if (lineIndex < 0) throw new Error(`The nodes of ${id} lie on no single taxiway`);
    const { points, ...line } = named[lineIndex];
    const positionOf = ([, x, z]: KnownTaxiway['nodes'][number]) => indexOf([x, z], named[lineIndex]);
    const [firstNode, secondNode] = nodes;
    const [pointsBeforeFirstNode] = firstNode;
    if (secondNode && positionOf(secondNode) < positionOf(firstNode)) points.reverse();
    while (positionOf(firstNode) < pointsBeforeFirstNode) splitLongestSegment(points, positionOf(firstNode));
    const start = positionOf(firstNode) - pointsBeforeFirstNode;
    const lastNode = positionOf(nodes.at(-1)!);
    const knownTaxiway = {
      ...line,
      id,
      ...(ref && { ref }),
      ...(width && { width }),
    };
    const pieces = [
      { ...line, points: points.slice(0, start + 1) },
      { ...knownTaxiway, points: endsAtLastNode ? points.slice(start, lastNode + 1) : points.slice(start) },
      { ...line, id: `${line.id}-ON`, points: endsAtLastNode || splitsAtLastNode ? points.slice(lastNode) : [] },
    ];
    named.splice(lineIndex, 1, ...pieces.filter((piece) => piece.points.length > 1));
  }
  return named;
}

function splitLongestSegment(points: PlanPoint[], lastIndex: number): void {
  let longest = 1;
  for (let index = 2; index <= lastIndex; index++) {
    if (distance(points[index - 1], points[index]) > distance(points[longest - 1], points[longest])) longest = index;
  }
  const [a, b] = [points[longest - 1], points[longest]];
  if (!b || distance(a, b) < 2 * MIN_STEP_M) throw new Error('A known taxiway has more nodes than its line has room');
  points.splice(longest, 0, roundPoint([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]));
}
