import { distance, nearestPointOnPolyline, type PlanPoint, type Polyline, segmentsOf } from '../../app/src/core/plan';
import { roundPoint } from '../lib/plan';
import { MIN_STEP_M, replacePoint, type TaxiLine } from './taxi-network';

/**
 * A taxiway that the app looks up by its id. The app also refers to some of its points by their index. `nodes` lists
 * these points in ascending order, and the mapped centre line is moved onto them. Between nodes with consecutive
 * indices there are no other points.
 */
export type KnownTaxiway = {
  id: string;
  nodes: readonly (readonly [index: number, x: number, z: number])[];
  ref?: string;
  width?: number;
  /** The taxiway ends at its last node. */
  endsAtLastNode?: boolean;
  /**
   * The line after the last node is also listed as a second taxiway. For jets, the app removes the segment after this
   * node from the known taxiway. They use the second one instead.
   */
  repeatsLineAfterLastNode?: boolean;
  /** Another point on the taxiway. It identifies the line where several lines have the same nodes. */
  passesThrough?: PlanPoint;
};

/** A point of a known taxiway, and its index among the taxiway's points. */
type FixedNode = { index: number; point: PlanPoint };

const nodesOf = ({ nodes }: KnownTaxiway): FixedNode[] => nodes.map(([index, x, z]) => ({ index, point: [x, z] }));

const MAX_DISTANCE_M = 9; // maximum distance between the mapped line and a known node
const MOVE_RADIUS_M = 110; // the line around a known node is moved within this distance, so that it keeps its shape

/** Moves the mapped lines so that they pass through the nodes of the known taxiways. */
export function alignWithKnownTaxiways(lines: readonly TaxiLine[], knownTaxiways: readonly KnownTaxiway[]): void {
  const fixed = new Set<string>(); // all nodes that the lines already pass through
  for (const known of knownTaxiways) {
    const line = findMappedLine(known, lines);
    const nodes = nodesOf(known);
    for (const { point } of nodes) {
      const isOnLine = fixed.has(String(point)) && indexOf(point, line.points) >= 0;
      if (isOnLine) continue;
      pullLines(lines, findOrInsertMovablePoint(line, point, fixed), point, fixed);
      fixed.add(String(point));
    }
    removePointsBetween(nodes, line, lines);
    line.lockedPoints = [...(line.lockedPoints ?? []), ...nodes.map(({ point }) => point)];
  }
}

/** Returns the mapped line that runs where a known taxiway does. */
function findMappedLine(known: KnownTaxiway, lines: readonly TaxiLine[]): TaxiLine {
  const points = nodesOf(known).map(({ point }) => point);
  if (known.passesThrough) points.push(known.passesThrough);
  const distanceTo = (line: TaxiLine) =>
    Math.max(...points.map((point) => nearestPointOnPolyline(line.points, point).distance));
  const nearest = lines.reduce((best, line) => (distanceTo(line) < distanceTo(best) ? line : best));
  if (distanceTo(nearest) < MAX_DISTANCE_M) return nearest;
  throw new Error(`No mapped taxiway runs where ${known.id} is known to run`);
}

/** Returns the point of a line that can be moved to a node. Inserts one if all points nearby are fixed. */
function findOrInsertMovablePoint(line: TaxiLine, node: PlanPoint, fixed: ReadonlySet<string>): PlanPoint {
  const movablePoints = line.points.filter(
    (point) => !fixed.has(String(point)) && distance(point, node) < MAX_DISTANCE_M,
  );
  if (movablePoints.length)
    return movablePoints.reduce((best, point) => (distance(point, node) < distance(best, node) ? point : best));
  const nearest = nearestPointOnPolyline(line.points, node);
  const inserted = roundPoint(nearest.point);
  line.points.splice(nearest.segment + 1, 0, inserted);
  return inserted;
}

/** Moves a point of the network to another position. All lines around it follow, less the farther away they are. */
function pullLines(lines: readonly TaxiLine[], from: PlanPoint, to: PlanPoint, fixed: ReadonlySet<string>): void {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const movePoint = (point: PlanPoint): PlanPoint => {
    if (isSamePoint(point, from)) return to;
    const share = 1 - distance(point, from) / MOVE_RADIUS_M;
    if (share <= 0 || fixed.has(String(point))) return point;
    return roundPoint([point[0] + dx * share, point[1] + dz * share]);
  };
  for (const line of lines) line.points = dropRepeatedPoints(line.points.map(movePoint));
}

/**
 * Removes the points between nodes with consecutive indices. Other lines that met there meet at the nearer node
 * instead.
 */
function removePointsBetween(nodes: readonly FixedNode[], line: TaxiLine, lines: readonly TaxiLine[]): void {
  for (const [previous, next] of segmentsOf(nodes)) {
    const areConsecutive = next.index === previous.index + 1;
    if (!areConsecutive) continue;
    const ends = [indexOf(previous.point, line.points), indexOf(next.point, line.points)];
    const first = Math.min(...ends) + 1;
    for (const removed of line.points.splice(first, Math.max(...ends) - first)) {
      const isNearerToPrevious = distance(removed, previous.point) < distance(removed, next.point);
      replacePoint(lines, removed, isNearerToPrevious ? previous.point : next.point);
    }
    for (const other of lines) other.points = dropRepeatedPoints(other.points);
  }
}

function dropRepeatedPoints(points: Polyline): PlanPoint[] {
  return points.filter((point, index) => !index || distance(point, points[index - 1]) > 0);
}

const isSamePoint = (one: PlanPoint, other: PlanPoint) => one[0] === other[0] && one[1] === other[1];

const indexOf = (point: PlanPoint, points: Polyline) => points.findIndex((other) => isSamePoint(other, point));

/**
 * Splits the finished lines so that the nodes of each known taxiway have their fixed indices, and sets the taxiways'
 * ids.
 */
export function splitKnownTaxiways(
  lines: readonly TaxiLine[],
  knownTaxiways: readonly KnownTaxiway[],
): Omit<TaxiLine, 'lockedPoints'>[] {
  const taxiways = lines.map(({ lockedPoints, ...taxiway }) => taxiway);
  for (const known of knownTaxiways) {
    const lineIndex = taxiways.findIndex(({ points }) => containsKnownTaxiway(points, known));
    if (lineIndex < 0) throw new Error(`The nodes of ${known.id} lie on no single taxiway`);
    taxiways.splice(lineIndex, 1, ...cutOutKnownTaxiway(taxiways[lineIndex], known));
  }
  return taxiways;
}

function containsKnownTaxiway(line: Polyline, known: KnownTaxiway): boolean {
  const { passesThrough } = known;
  if (passesThrough && nearestPointOnPolyline(line, passesThrough).distance >= MAX_DISTANCE_M) return false;
  return nodesOf(known).every(({ point }) => indexOf(point, line) >= 0);
}

/** Splits a line into the known taxiway and the parts before and after it. */
function cutOutKnownTaxiway(line: TaxiLine, known: KnownTaxiway): TaxiLine[] {
  const { id, ref, width, endsAtLastNode, repeatsLineAfterLastNode } = known;
  const nodes = nodesOf(known);
  const { points: mappedPoints, ...mapped } = line;
  const points = preparePoints(mappedPoints, nodes);
  const start = indexOf(nodes[0].point, points) - nodes[0].index;
  const lastNode = indexOf(nodes.at(-1)!.point, points);

  const before = { ...mapped, points: points.slice(0, start + 1) };
  const knownTaxiway = {
    ...mapped,
    id,
    ...(ref && { ref }),
    ...(width && { width }),
    points: endsAtLastNode ? points.slice(start, lastNode + 1) : points.slice(start),
  };
  const pieces = [before, knownTaxiway];
  if (endsAtLastNode || repeatsLineAfterLastNode)
    pieces.push({ ...mapped, id: `${mapped.id}-ON`, points: points.slice(lastNode) });
  return pieces.filter((piece) => piece.points.length > 1);
}

/**
 * Returns the points of a line in the order of the nodes. Adds points before the first node if its index demands more
 * than there are.
 */
function preparePoints(line: Polyline, [firstNode, secondNode]: readonly FixedNode[]): PlanPoint[] {
  const isReversed = secondNode && indexOf(secondNode.point, line) < indexOf(firstNode.point, line);
  const points = isReversed ? line.toReversed() : [...line];
  while (indexOf(firstNode.point, points) < firstNode.index)
    splitLongestSegment(points, indexOf(firstNode.point, points));
  return points;
}

/** Adds a point in the middle of the longest segment that ends at `lastIndex` or before. */
function splitLongestSegment(points: PlanPoint[], lastIndex: number): void {
  let longest = 1;
  for (let index = 2; index <= lastIndex; index++) {
    if (distance(points[index - 1], points[index]) > distance(points[longest - 1], points[longest])) longest = index;
  }
  const [a, b] = [points[longest - 1], points[longest]];
  if (!b || distance(a, b) < 2 * MIN_STEP_M) throw new Error('A known taxiway has more nodes than its line has room');
  points.splice(longest, 0, roundPoint([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]));
}
