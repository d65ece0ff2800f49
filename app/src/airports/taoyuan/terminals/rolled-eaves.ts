import { BufferGeometry, Color, Float32BufferAttribute, Vector3 } from 'three';
import { edgesOf, type Polyline } from '../../../core/plan';

// The rounded eaves of the concourses beside Terminal 2, in metres and the terminal's coordinates. An eave follows the
// edges of the outline that are at least EAVE_EDGE.min long and lie between `nearest` and `furthest` from the
// terminal's axis. It is interrupted where the terminal stands in front of it.
const EAVE_RADIUS = 2.5;
const SEGMENTS = 10;
const EAVE_EDGE = { min: 5, maxSlope: 0.15, nearest: 171, furthest: 184 };
const TERMINAL_GAP = { from: -55, to: 70 };
const SEAM = { every: 7, halfWidth: 0.08, fromEnd: 0.09 };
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
        point: [x, top - EAVE_RADIUS * (1 - up), zAt(x) - side * EAVE_RADIUS * inward],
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
      addVertex([x, top - EAVE_RADIUS, zAt(x) - side * inward], [0, -1, 0], PANEL_COLOR);
    const [a, b, c, d] = [addCorner(x0, 0), addCorner(x1, 0), addCorner(x1, EAVE_RADIUS), addCorner(x0, EAVE_RADIUS)];
    addTriangle(a, b, c);
    addTriangle(a, c, d);
  }

  function addEndCap(x: number, edge: EaveEdge, outward: 1 | -1): void {
    const normal: Triple = [outward, 0, 0];
    const centre = addVertex([x, top - EAVE_RADIUS, edge.zAt(x)], normal, PANEL_COLOR);
    const rim = computeQuarterCircle(x, edge).map(({ point }) => addVertex(point, normal, PANEL_COLOR));
    for (let k = 0; k < SEGMENTS; k++) addTriangle(centre, rim[k], rim[k + 1]);
  }

  for (const edge of findEaveEdges(outline, side)) {
    const panelEdges = listPanelAndSeamEdges(edge.from, edge.to);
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
    const [[startX, startZ], [endX, endZ]] = point[0] <= next[0] ? [point, next] : [next, point];
    const run = endX - startX;
    const isInEaveStrip = [startZ, endZ].every((z) => side * z >= EAVE_EDGE.nearest && side * z <= EAVE_EDGE.furthest);
    if (run < EAVE_EDGE.min || Math.abs(endZ - startZ) > EAVE_EDGE.maxSlope * run || !isInEaveStrip) return [];
    const zAt = (x: number) => startZ + ((endZ - startZ) * (x - startX)) / run;
    return [
      { zAt, from: startX, to: Math.min(endX, TERMINAL_GAP.from) },
      { zAt, from: Math.max(startX, TERMINAL_GAP.to), to: endX },
    ].filter(({ from, to }) => to > from);
  });
}

/** Returns the positions where panels and the seams between them begin and end. */
function listPanelAndSeamEdges(from: number, to: number): number[] {
  const panelEdges = [from];
  const firstSeamX = Math.ceil((from + SEAM.fromEnd) / SEAM.every) * SEAM.every;
  for (let seamX = firstSeamX; seamX < to - SEAM.fromEnd; seamX += SEAM.every) {
    panelEdges.push(seamX - SEAM.halfWidth, seamX + SEAM.halfWidth);
  }
  return [...panelEdges, to];
}
