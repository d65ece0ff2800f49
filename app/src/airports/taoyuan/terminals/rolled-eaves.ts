import { BufferGeometry, Color, Float32BufferAttribute, Vector3 } from 'three';
import { edgesOf, type Polyline } from '../../../core/plan';

// Metres, in Terminal 2's coordinates. The eave has a gap in the middle, where the terminal stands in front of it.
const RADIUS = 2.5;
const SEGMENTS = 10;
const EDGE = { min: 5, maxSlope: 0.15, nearest: 171, furthest: 184 };
const GAP = { from: -55, to: 70 };
const SEAM = { every: 7, half: 0.08, fromEnd: 0.09 };
const PANEL_COLOR = new Color(0xc5c9c7);
const SEAM_COLOR = new Color(0x879292);

type Triple = readonly [x: number, y: number, z: number];
type EaveEdge = { zAt(x: number): number; from: number; to: number };

/**
 * Builds the rounded eave along the roof's inner edges: a quarter circle that curves down from `top` towards the
 * terminal's axis.
 */
export function buildRolledEaveGeometry(outline: Polyline, top: number, side: 1 | -1): BufferGeometry {
  const positions: number[] = [];
  const normals: number[] = [];
  const colors: number[] = [];
  const index: number[] = [];
  const [corner, edgeToB, edgeToC, cornerNormal] = [new Vector3(), new Vector3(), new Vector3(), new Vector3()];
  const addVertex = (point: Triple, normal: Triple, color: Color) => {
    positions.push(...point);
    normals.push(...normal);
    colors.push(color.r, color.g, color.b);
    return positions.length / 3 - 1;
  };
  /** Adds a triangle whose front faces in the direction of its first corner's normal. */
  const addTriangle = (a: number, b: number, c: number) => {
    corner.fromArray(positions, a * 3);
    edgeToB.fromArray(positions, b * 3).sub(corner);
    edgeToC.fromArray(positions, c * 3).sub(corner);
    cornerNormal.fromArray(normals, a * 3);
    const facesNormal = edgeToB.cross(edgeToC).dot(cornerNormal) > 0;
    if (facesNormal) index.push(a, b, c);
    else index.push(a, c, b);
  };

  /** Returns the points of the quarter circle that leads from the roof's edge inward and down. */
  const computeQuarterCircle = (x: number, { zAt }: EaveEdge): { point: Triple; normal: Triple }[] =>
    Array.from({ length: SEGMENTS + 1 }, (_, segment) => {
      const angle = (segment * Math.PI) / 2 / SEGMENTS;
      const [inward, up] = [Math.sin(angle), Math.cos(angle)];
      return {
        point: [x, top - RADIUS * (1 - up), zAt(x) - side * RADIUS * inward],
        normal: [0, up, -side * inward],
      };
    });

  function addStrip(x0: number, x1: number, edge: EaveEdge, color: Color): void {
    const [start, end] = [x0, x1].map((x) =>
      computeQuarterCircle(x, edge).map(({ point, normal }) => addVertex(point, normal, color)),
    );
    for (let k = 0; k < SEGMENTS; k++) {
      addTriangle(start[k], end[k], end[k + 1]);
      addTriangle(start[k], end[k + 1], start[k + 1]);
    }
  }

  function addUnderside(x0: number, x1: number, { zAt }: EaveEdge): void {
    const addCorner = (x: number, inward: number) =>
      addVertex([x, top - RADIUS, zAt(x) - side * inward], [0, -1, 0], PANEL_COLOR);
    const [a, b, c, d] = [addCorner(x0, 0), addCorner(x1, 0), addCorner(x1, RADIUS), addCorner(x0, RADIUS)];
    addTriangle(a, b, c);
    addTriangle(a, c, d);
  }

  function addEndCap(x: number, edge: EaveEdge, outward: 1 | -1): void {
    const normal: Triple = [outward, 0, 0];
    const centre = addVertex([x, top - RADIUS, edge.zAt(x)], normal, PANEL_COLOR);
    const rim = computeQuarterCircle(x, edge).map(({ point }) => addVertex(point, normal, PANEL_COLOR));
    for (let k = 0; k < SEGMENTS; k++) addTriangle(centre, rim[k], rim[k + 1]);
  }

  for (const edge of findEaveEdges(outline, side)) {
    const panelEdges = listPanelEdges(edge.from, edge.to);
    for (let i = 1; i < panelEdges.length; i++) {
      addStrip(panelEdges[i - 1], panelEdges[i], edge, i % 2 === 1 ? PANEL_COLOR : SEAM_COLOR);
    }
    addUnderside(edge.from, edge.to, edge);
    addEndCap(edge.from, edge, -1);
    addEndCap(edge.to, edge, 1);
  }

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setIndex(index);
  return geometry;
}

/** Returns the parts of the outline that have the eave: long edges along x on the concourse's inner side. */
function findEaveEdges(outline: Polyline, side: 1 | -1): EaveEdge[] {
  return edgesOf(outline).flatMap(([point, next]) => {
    const [[ax, az], [bx, bz]] = point[0] <= next[0] ? [point, next] : [next, point];
    const run = bx - ax;
    const isInner = [az, bz].every((z) => side * z >= EDGE.nearest && side * z <= EDGE.furthest);
    if (run < EDGE.min || Math.abs(bz - az) > EDGE.maxSlope * run || !isInner) return [];
    const zAt = (x: number) => az + ((bz - az) * (x - ax)) / run;
    return [
      { zAt, from: ax, to: Math.min(bx, GAP.from) },
      { zAt, from: Math.max(ax, GAP.to), to: bx },
    ].filter(({ from, to }) => to > from);
  });
}

/** Returns the positions where panels and the seams between them begin and end. */
function listPanelEdges(from: number, to: number): number[] {
  const panelEdges = [from];
  const first = Math.ceil((from + SEAM.fromEnd) / SEAM.every) * SEAM.every;
  for (let at = first; at < to - SEAM.fromEnd; at += SEAM.every) panelEdges.push(at - SEAM.half, at + SEAM.half);
  return [...panelEdges, to];
}
