import { distance, nearestPointOnPolyline, type PlanPoint, type Polyline, segmentsOf } from '../../app/src/core/plan';
import { roundPoint } from '../lib/plan';
import { MIN_STEP_M, replacePoint, type TaxiLine } from './taxi-network';

/**
 * A taxiway that the app looks up by its id. The app also refers to some of its points by their index. `nodes` lists
 * these points in ascending order, and the mapped centre line is moved onto them. Between nodes with consecutive
 * indices there are no other points.
 */
export type TaxiwayReferencedByApp = {
  id: string;
  nodes: readonly (readonly [index: number, x: number, z: number])[];
  ref?: string;
  width?: number;
  /** The mapped line continues beyond the last node, but that part belongs to another taxiway. */
  endsAtLastNode?: boolean;
  /**
   * The line beyond the last node is listed twice: as part of this taxiway, and as a taxiway of its own. For jets, the
   * app removes the segment after the last node from this taxiway, so they use only the separate one.
   */
  repeatsLineAfterLastNode?: boolean;
  /** Another point on the taxiway. It identifies the line where several lines have the same nodes. */
  passesThrough?: PlanPoint;
};

/** A point to which the app refers. Neither its position nor its index among the taxiway's points may change. */
type FixedNode = { index: number; point: PlanPoint };

const nodesOf = ({ nodes }: TaxiwayReferencedByApp): FixedNode[] =>
  nodes.map(([index, x, z]) => ({ index, point: [x, z] }));

const MAX_NODE_TO_LINE_M = 9; // how far a node can be from the mapped line to which it belongs
// When a point is moved onto a node, the lines within this distance are moved, too, so that they get no kink.
const MOVE_RADIUS_M = 110;

/** Moves the mapped lines so that they pass through the nodes of the taxiways to which the app refers. */
export function alignWithReferencedTaxiways(
  lines: readonly TaxiLine[],
  referencedTaxiways: readonly TaxiwayReferencedByApp[],
): void {
  const fixedPoints = new Set<string>(); // all nodes that the lines already pass through
  for (const taxiway of referencedTaxiways) {
    const line = findMappedLine(taxiway, lines);
    const nodes = nodesOf(taxiway);
    for (const { point } of nodes) {
      const isAligned = fixedPoints.has(String(point)) && indexOfPoint(point, line.points) >= 0;
      if (isAligned) continue;
      const movablePoint = findOrInsertMovablePoint(line, point, fixedPoints);
      moveNetworkPoint(lines, movablePoint, point, fixedPoints);
      fixedPoints.add(String(point));
    }
    mergePointsBetweenNodes(nodes, line, lines);
    line.fixedPoints = [...(line.fixedPoints ?? []), ...nodes.map(({ point }) => point)];
  }
}

/** Returns the mapped line along which all nodes of a taxiway lie. */
function findMappedLine(taxiway: TaxiwayReferencedByApp, lines: readonly TaxiLine[]): TaxiLine {
  const points = nodesOf(taxiway).map(({ point }) => point);
  if (taxiway.passesThrough) points.push(taxiway.passesThrough);
  const distanceTo = (line: TaxiLine) =>
    Math.max(...points.map((point) => nearestPointOnPolyline(line.points, point).distance));
  const nearest = lines.reduce((best, line) => (distanceTo(line) < distanceTo(best) ? line : best));
  if (distanceTo(nearest) < MAX_NODE_TO_LINE_M) return nearest;
  throw new Error(`The map has no taxiway along the nodes of ${taxiway.id}`);
}

/** Returns the point of a line that can be moved to a node. Inserts one if all points nearby are fixed. */
function findOrInsertMovablePoint(line: TaxiLine, node: PlanPoint, fixedPoints: ReadonlySet<string>): PlanPoint {
  const movablePoints = line.points.filter(
    (point) => !fixedPoints.has(String(point)) && distance(point, node) < MAX_NODE_TO_LINE_M,
  );
  if (movablePoints.length)
    return movablePoints.reduce((best, point) => (distance(point, node) < distance(best, node) ? point : best));
  const nearest = nearestPointOnPolyline(line.points, node);
  const inserted = roundPoint(nearest.point);
  line.points.splice(nearest.segment + 1, 0, inserted);
  return inserted;
}

/** Moves a point in all lines that contain it. Points around it follow, less the farther away they are. */
function moveNetworkPoint(
  lines: readonly TaxiLine[],
  from: PlanPoint,
  to: PlanPoint,
  fixedPoints: ReadonlySet<string>,
): void {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const dragAlong = (point: PlanPoint): PlanPoint => {
    if (isSamePoint(point, from)) return to;
    const share = 1 - distance(point, from) / MOVE_RADIUS_M;
    if (share <= 0 || fixedPoints.has(String(point))) return point;
    return roundPoint([point[0] + dx * share, point[1] + dz * share]);
  };
  for (const line of lines) line.points = dropRepeatedPoints(line.points.map(dragAlong));
}

/**
 * Removes a line's points between two nodes that must directly follow each other, because their indices are
 * consecutive. Other lines that joined at a removed point now join at the nearer of the two nodes.
 */
function mergePointsBetweenNodes(nodes: readonly FixedNode[], line: TaxiLine, lines: readonly TaxiLine[]): void {
  for (const [previous, next] of segmentsOf(nodes)) {
    const areConsecutive = next.index === previous.index + 1;
    if (!areConsecutive) continue;
    const nodeIndices = [indexOfPoint(previous.point, line.points), indexOfPoint(next.point, line.points)];
    const [start, end] = nodeIndices.sort((left, right) => left - right);
    const removedPoints = line.points.splice(start + 1, end - start - 1);
    for (const removed of removedPoints) {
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

const indexOfPoint = (point: PlanPoint, points: Polyline) => points.findIndex((other) => isSamePoint(other, point));

/**
 * Splits the finished lines so that each taxiway to which the app refers is a line of its own. It gets the id and the
 * point indices that the app expects.
 */
export function splitOffReferencedTaxiways(
  lines: readonly TaxiLine[],
  referencedTaxiways: readonly TaxiwayReferencedByApp[],
): Omit<TaxiLine, 'fixedPoints'>[] {
  const separated = lines.map(({ fixedPoints, ...line }) => line);
  for (const taxiway of referencedTaxiways) {
    const lineIndex = separated.findIndex(({ points }) => containsTaxiway(points, taxiway));
    if (lineIndex < 0) throw new Error(`The nodes of ${taxiway.id} lie on no single taxiway`);
    separated.splice(lineIndex, 1, ...splitAroundTaxiway(separated[lineIndex], taxiway));
  }
  return separated;
}

function containsTaxiway(line: Polyline, taxiway: TaxiwayReferencedByApp): boolean {
  const { passesThrough } = taxiway;
  if (passesThrough && nearestPointOnPolyline(line, passesThrough).distance >= MAX_NODE_TO_LINE_M) return false;
  return nodesOf(taxiway).every(({ point }) => indexOfPoint(point, line) >= 0);
}

/** Splits a line into the part before a taxiway, the taxiway itself, and the part after it. */
function splitAroundTaxiway(line: TaxiLine, taxiway: TaxiwayReferencedByApp): TaxiLine[] {
  const { id, ref, width, endsAtLastNode, repeatsLineAfterLastNode } = taxiway;
  const { points: mappedPoints, ...mapped } = line;
  const nodes = nodesOf(taxiway);
  const [firstNode] = nodes;
  const points = orderLikeNodes(mappedPoints, nodes);
  // The app expects `firstNode.index` points before the first node.
  for (let pointCount = indexOfPoint(firstNode.point, points); pointCount < firstNode.index; pointCount++)
    splitLongestSegment(points, pointCount);
  const startIndex = indexOfPoint(firstNode.point, points) - firstNode.index;
  const lastNodeIndex = indexOfPoint(nodes.at(-1)!.point, points);

  const before = { ...mapped, points: points.slice(0, startIndex + 1) };
  const separated = {
    ...mapped,
    id,
    ...(ref && { ref }),
    ...(width && { width }),
    points: endsAtLastNode ? points.slice(startIndex, lastNodeIndex + 1) : points.slice(startIndex),
  };
  const pieces = [before, separated];
  if (endsAtLastNode || repeatsLineAfterLastNode)
    pieces.push({ ...mapped, id: `${mapped.id}-ON`, points: points.slice(lastNodeIndex) });
  return pieces.filter((piece) => piece.points.length > 1);
}

/** Returns the points of a line, reversed if the second node would come before the first. */
function orderLikeNodes(line: Polyline, [firstNode, secondNode]: readonly FixedNode[]): PlanPoint[] {
  const isReversed = secondNode && indexOfPoint(secondNode.point, line) < indexOfPoint(firstNode.point, line);
  return isReversed ? line.toReversed() : [...line];
}

/** Adds a point in the middle of the longest segment that ends at `lastIndex` or before. */
function splitLongestSegment(points: PlanPoint[], lastIndex: number): void {
  let longest = 1;
  for (let index = 2; index <= lastIndex; index++) {
    if (distance(points[index - 1], points[index]) > distance(points[longest - 1], points[longest])) longest = index;
  }
  const [a, b] = [points[longest - 1], points[longest]];
  if (!b || distance(a, b) < 2 * MIN_STEP_M) throw new Error('A line is too short for the points that it must have');
  points.splice(longest, 0, roundPoint([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]));
}
