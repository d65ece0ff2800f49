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

/** Centimetres: the exactness of everything that is written. */
export function round2(value: number): number {
  return Math.round(value * 100) / 100 + 0; // + 0 turns -0 into 0
}

export function roundPoint([x, z]: readonly number[]): PlanPoint {
  return [round2(x), round2(z)];
}

/** Drops the points of a line that lie nearer than `tolerance` to the line through the kept ones. */
export function simplifyLine(line: Polyline, tolerance: number): Polyline {
  const points = line.map(([x, y]) => ({ x, y }));
  return simplify(points, tolerance, true).map(({ x, y }) => [x, y]);
}

/** As `simplifyLine` for a ring without closing repeat; null when less than a triangle is left. */
export function simplifyRing(ring: Polyline, tolerance: number): Polyline | null {
  if (ring.length < 3) return null;
  // The corner farthest from the first holds the ring open while each half is thinned.
  let opposite = 1;
  for (let index = 2; index < ring.length; index++) {
    if (distance(ring[0], ring[index]) > distance(ring[0], ring[opposite])) opposite = index;
  }
  const there = simplifyLine(ring.slice(0, opposite + 1), tolerance);
  const back = simplifyLine([...ring.slice(opposite), ring[0]], tolerance);
  const thinned = [...there, ...back.slice(1, -1)];
  return thinned.length < 3 ? null : thinned;
}

/** The surface within half the width of a line: flat ends, rounded bends. */
export function widenLine(line: Polyline, width: number): PolygonSet {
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

function disc([x, z]: PlanPoint, radius: number, sides = 12): Polyline {
  return Array.from({ length: sides }, (_, index) => {
    const turn = (index / sides) * 2 * Math.PI;
    return roundPoint([x + Math.cos(turn) * radius, z + Math.sin(turn) * radius]);
  });
}

/**
 * The clipping library gives up on some nearly parallel edges. Many shapes are then united in halves, whose rounded
 * results no longer hold the trouble; two shapes are moved to a coarser grid.
 */
export function unite(polygons: readonly Shape[]): PolygonSet {
  if (!polygons.length) return [];
  if (polygons.length === 1) return clip(polygonClipping.union, polygons);
  try {
    const [first, ...others] = polygons as readonly Clipped[];
    return fromClipping(polygonClipping.union(first, ...others));
  } catch {
    if (polygons.length === 2) return clip(polygonClipping.union, polygons);
    const half = polygons.length >> 1;
    return unite([unite(polygons.slice(0, half)), unite(polygons.slice(half))].filter((part) => part.length));
  }
}

export function subtract(from: PolygonSet, ...others: PolygonSet[]): PolygonSet {
  const cuts = others.filter((other) => other.length);
  if (!from.length || !cuts.length) return from;
  return clip(polygonClipping.difference, [from, ...cuts]);
}

export function intersect(left: PolygonSet, right: PolygonSet): PolygonSet {
  return left.length && right.length ? clip(polygonClipping.intersection, [left, right]) : [];
}

type Shape = readonly Polyline[] | PolygonSet;
/** As the library wants it; it changes nothing that it is given. */
type Clipped = Polygon | MultiPolygon;
type ClippingStep = (first: Clipped, ...others: Clipped[]) => MultiPolygon;
const COARSER_GRIDS_M = [0.05, 0.11, 0.23];

function clip(step: ClippingStep, shapes: readonly Shape[]): PolygonSet {
  let failure: unknown;
  for (const grid of [0, ...COARSER_GRIDS_M]) {
    const [first, ...others] = (grid ? shapes.map((shape) => snap(shape, grid)) : shapes) as readonly Clipped[];
    try {
      return fromClipping(step(first, ...others));
    } catch (cause) {
      failure = cause;
    }
  }
  throw new Error('Map shapes cannot be clipped against each other', { cause: failure });
}

function snap<Shape>(shape: Shape, grid: number): Shape {
  if (typeof shape === 'number') return (Math.round(shape / grid) * grid) as Shape;
  return (shape as unknown[]).map((part) => snap(part, grid)) as Shape;
}

const CRUMB_M2 = 0.5;

/** Rounded to centimetres, without closing repeats, crumbs and pinholes. */
function fromClipping(result: MultiPolygon): PolygonSet {
  return result
    .map((polygon) =>
      polygon
        .map((ring) => dropRepeats(withoutClosingPoint(ring.map(roundPoint))))
        .filter((ring) => ring.length >= 3 && Math.abs(signedArea(ring)) >= CRUMB_M2),
    )
    .filter((polygon) => polygon.length);
}

function dropRepeats(ring: Polyline): Polyline {
  return ring.filter(([x, z], index) => {
    const [beforeX, beforeZ] = ring[(index || ring.length) - 1];
    return x !== beforeX || z !== beforeZ;
  });
}
