import polygonClipping, { type MultiPolygon, type Polygon } from 'polygon-clipping';
import simplify from 'simplify-js';
import {
  distance,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  signedArea,
  withoutClosingPoint,
} from '../../app/src/core/plan';

/** Rounds to centimetres, the precision of all written data. */
export function round2(value: number): number {
  return withoutNegativeZero(Math.round(value * 100) / 100);
}

/** Turns -0, which is the result of rounding small negative numbers, into 0. */
export const withoutNegativeZero = (value: number): number => value + 0;

export function roundPoint([x, z]: readonly number[]): PlanPoint {
  return [round2(x), round2(z)];
}

/** Removes points that lie closer than `tolerance` to the simplified line. */
export function simplifyLine(line: Polyline, tolerance: number): Polyline {
  const points = line.map(([x, y]) => ({ x, y }));
  return simplify(points, tolerance, true).map(({ x, y }) => [x, y]);
}

/** Like `simplifyLine`, for a ring. Returns null if fewer than three points remain. */
export function simplifyRing(ring: Polyline, tolerance: number): Polyline | null {
  if (ring.length < 3) return null;
  // Simplifies two halves, split at the corner farthest from the first: a single pass could collapse the ring to a
  // line.
  let opposite = 1;
  for (let index = 2; index < ring.length; index++) {
    if (distance(ring[0], ring[index]) > distance(ring[0], ring[opposite])) opposite = index;
  }
  const firstHalf = simplifyLine(ring.slice(0, opposite + 1), tolerance);
  const secondHalf = simplifyLine([...ring.slice(opposite), ring[0]], tolerance);
  const simplified = [...firstHalf, ...secondHalf.slice(1, -1)];
  return simplified.length < 3 ? null : simplified;
}

/** Simplifies the outlines and holes of polygons. Drops those with fewer than three remaining points. */
export function simplifyPolygons(polygons: PolygonSet, tolerance: number): PolygonSet {
  return polygons.flatMap((rings) => {
    const [outline, ...holes] = rings.map((ring) => simplifyRing(ring, tolerance));
    return outline ? [[outline, ...holes.filter((hole) => hole !== null)]] : [];
  });
}

/** Repeats the first point of each ring at its end. */
export const closeRings = (polygons: PolygonSet): PolygonSet =>
  polygons.map((rings) => rings.map((ring) => [...ring, ring[0]]));

/** Returns the strip of the given width along a line, with flat ends and rounded bends. */
export function bufferLine(line: Polyline, width: number): PolygonSet {
  const half = width / 2;
  const pieces: Polyline[][] = [];
  for (let index = 1; index < line.length; index++) {
    const [ax, az] = line[index - 1];
    const [bx, bz] = line[index];
    const length = Math.hypot(bx - ax, bz - az);
    if (length < 0.005) continue;
    const nx = (-(bz - az) / length) * half;
    const nz = ((bx - ax) / length) * half;
    pieces.push([
      [
        [ax + nx, az + nz],
        [bx + nx, bz + nz],
        [bx - nx, bz - nz],
        [ax - nx, az - nz],
      ].map(roundPoint),
    ]);
    if (index < line.length - 1) pieces.push([disc(line[index], half)]);
  }
  return pieces.length ? unite(pieces) : [];
}

export function disc([x, z]: PlanPoint, radius: number, sides = 12): Polyline {
  return Array.from({ length: sides }, (_, index) => {
    const turn = (index / sides) * 2 * Math.PI;
    return roundPoint([x + Math.cos(turn) * radius, z + Math.sin(turn) * radius]);
  });
}

/** Returns the union of polygons. */
export function unite(polygons: readonly Shape[]): PolygonSet {
  if (!polygons.length) return [];
  if (polygons.length <= 2) return runRobustly(polygonClipping.union, polygons);
  try {
    const [first, ...others] = polygons as readonly ClippingInput[];
    return cleanPolygons(polygonClipping.union(first, ...others));
  } catch {
    return uniteHalves(polygons); // polygon-clipping throws on some nearly parallel edges
  }
}

/** Unites each half first. Rounding the results usually removes the nearly parallel edges at which uniting fails. */
function uniteHalves(polygons: readonly Shape[]): PolygonSet {
  const middle = Math.floor(polygons.length / 2);
  const halves = [unite(polygons.slice(0, middle)), unite(polygons.slice(middle))];
  return unite(halves.filter((half) => half.length));
}

export function subtract(from: PolygonSet, ...others: PolygonSet[]): PolygonSet {
  const cuts = others.filter((other) => other.length);
  if (!from.length || !cuts.length) return from;
  return runRobustly(polygonClipping.difference, [from, ...cuts]);
}

export function intersect(left: PolygonSet, right: PolygonSet): PolygonSet {
  return left.length && right.length ? runRobustly(polygonClipping.intersection, [left, right]) : [];
}

type Shape = readonly Polyline[] | PolygonSet;
/** Input of polygon-clipping. Its types are mutable, but it does not modify them. */
type ClippingInput = Polygon | MultiPolygon;
type ClippingOperation = (first: ClippingInput, ...others: ClippingInput[]) => MultiPolygon;
const COARSER_GRIDS_M = [0.05, 0.11, 0.23];

/** Runs an operation of polygon-clipping. If it throws, the shapes are snapped to a coarser grid. */
function runRobustly(operation: ClippingOperation, shapes: readonly Shape[]): PolygonSet {
  let failure: unknown;
  for (const grid of [0, ...COARSER_GRIDS_M]) {
    const [first, ...others] = (
      grid ? shapes.map((shape) => snapToGrid(shape, grid)) : shapes
    ) as readonly ClippingInput[];
    try {
      return cleanPolygons(operation(first, ...others));
    } catch (cause) {
      failure = cause;
    }
  }
  throw new Error('Map shapes cannot be clipped against each other', { cause: failure });
}

function snapToGrid<Shape>(shape: Shape, grid: number): Shape {
  if (typeof shape === 'number') return (Math.round(shape / grid) * grid) as Shape;
  return (shape as unknown[]).map((part) => snapToGrid(part, grid)) as Shape;
}

const MIN_AREA_M2 = 0.5;

/** Rounds to centimetres, and removes closing points as well as polygons and holes below the minimum area. */
function cleanPolygons(result: MultiPolygon): PolygonSet {
  return result
    .map((polygon) =>
      polygon
        .map((ring) => dropRepeatedPoints(withoutClosingPoint(ring.map(roundPoint))))
        .filter((ring) => ring.length >= 3 && Math.abs(signedArea(ring)) >= MIN_AREA_M2),
    )
    .filter((polygon) => polygon.length);
}

function dropRepeatedPoints(ring: Polyline): Polyline {
  return ring.filter(([x, z], index) => {
    const [beforeX, beforeZ] = ring[(index || ring.length) - 1];
    return x !== beforeX || z !== beforeZ;
  });
}
