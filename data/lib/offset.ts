import {
  Clipper,
  ClipType,
  EndType,
  FillRule,
  JoinType,
  type Path64,
  type Paths64,
  type PolyPath64,
  PolyTree64,
} from 'clipper2-ts';
import type { PolygonSet, Polyline } from '../../app/src/core/plan';

const UNITS_PER_M = 100; // Clipper calculates in integers: centimetres
const ARC_TOLERANCE = 8; // maximum distance in centimetres between a rounded corner and the true arc
const MITRE_LIMIT = 2; // a required argument, which has no effect on round corners

/** Offsets polygons by `metres` with rounded corners: outwards, or inwards if negative. */
export function offsetPolygons(polygons: PolygonSet, metres: number): PolygonSet {
  const rings = toPaths(polygons);
  const grown = Clipper.inflatePaths(
    rings,
    metres * UNITS_PER_M,
    JoinType.Round,
    EndType.Polygon,
    MITRE_LIMIT,
    ARC_TOLERANCE,
  );
  return clipPolygons(ClipType.Union, grown, []);
}

/** Fills gaps that are narrower than twice `metres`, and rounds inner corners with this radius. */
export const closeGaps = (polygons: PolygonSet, metres: number): PolygonSet =>
  offsetPolygons(offsetPolygons(polygons, metres), -metres);

/** Returns the union of strips along lines, with flat ends and rounded bends. */
export function bufferLines(lines: readonly { points: Polyline; width: number }[]): PolygonSet {
  const strips = lines.flatMap(({ points, width }) =>
    Clipper.inflatePaths(
      [toPath(points)],
      (width / 2) * UNITS_PER_M,
      JoinType.Round,
      EndType.Butt,
      MITRE_LIMIT,
      ARC_TOLERANCE,
    ),
  );
  return clipPolygons(ClipType.Union, strips, []);
}

/** Returns the union of polygons that may overlap. */
export function unionPolygons(...sets: PolygonSet[]): PolygonSet {
  return clipPolygons(ClipType.Union, sets.flatMap(toPaths), []);
}

/** Returns the difference: `from` without the area of all others. */
export function subtractPolygons(from: PolygonSet, ...others: PolygonSet[]): PolygonSet {
  return clipPolygons(ClipType.Difference, toPaths(from), others.flatMap(toPaths));
}

export function intersectPolygons(left: PolygonSet, right: PolygonSet): PolygonSet {
  return clipPolygons(ClipType.Intersection, toPaths(left), toPaths(right));
}

function clipPolygons(type: ClipType, subject: Paths64, clip: Paths64): PolygonSet {
  const tree = new PolyTree64();
  Clipper.booleanOpWithPolyTree(type, subject, clip, tree, FillRule.NonZero);
  const polygons: Polyline[][] = [];
  const collect = (outline: PolyPath64) => {
    const holes = childrenOf(outline);
    polygons.push([toRing(outline.polygon!), ...holes.map((hole) => toRing(hole.polygon!))]);
    for (const hole of holes) childrenOf(hole).forEach(collect); // polygons that lie within the holes
  };
  childrenOf(tree).forEach(collect);
  return polygons;
}

function childrenOf(node: PolyPath64): PolyPath64[] {
  return Array.from({ length: node.count }, (_, index) => node.child(index) as PolyPath64);
}

/** Orients outlines and holes in opposite directions, as the fill rule needs it. */
function toPaths(polygons: PolygonSet): Paths64 {
  return polygons.flatMap((rings) =>
    rings.map((ring, index) => {
      const path = toPath(ring);
      return Clipper.isPositive(path) === (index === 0) ? path : path.reverse();
    }),
  );
}

function toPath(points: Polyline): Path64 {
  return points.map(([x, z]) => ({ x: Math.round(x * UNITS_PER_M), y: Math.round(z * UNITS_PER_M) }));
}

function toRing(path: Path64): Polyline {
  return path.map(({ x, y }) => [x / UNITS_PER_M, y / UNITS_PER_M]);
}
