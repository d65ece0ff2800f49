import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, computeSmoothNormals, createRibbonIndex } from './surface-geometry';

// A ribbon's vertices alternate between its edges. Each pair is a vertex on the right and the one opposite on the left.
const RIGHT = 0;
const LEFT = 1;
/** A corner of the slab's cross-section: the edge of the ribbon, and metres below it. */
type Corner = { side: typeof RIGHT | typeof LEFT; depth: number };

/** Builds a closed solid below a ribbon, from `top` to `bottom` metres under its surface. */
export function buildSlabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const ribbonPosition = ribbon.getAttribute('position');
  const pairCount = ribbonPosition.count / 2;
  const positions: number[] = [];
  const index: number[] = [];
  const crossSection: Corner[] = [
    { side: RIGHT, depth: top },
    { side: RIGHT, depth: bottom },
    { side: LEFT, depth: bottom },
    { side: LEFT, depth: top },
  ];
  function addVertex(pair: number, { side, depth }: Corner): void {
    const vertex = 2 * pair + side;
    positions.push(ribbonPosition.getX(vertex), ribbonPosition.getY(vertex) - depth, ribbonPosition.getZ(vertex));
  }

  crossSection.forEach((corner, i) => {
    const nextCorner = crossSection[(i + 1) % crossSection.length];
    const firstVertex = positions.length / 3;
    for (let pair = 0; pair < pairCount; pair++) {
      addVertex(pair, nextCorner);
      addVertex(pair, corner);
    }
    for (const vertex of createRibbonIndex(pairCount)) index.push(firstVertex + vertex);
  });
  /** Closes an end of the slab with two triangles. They are given by the numbers of their corners in `crossSection`. */
  const closeEnd = (pair: number, triangles: readonly number[]) => {
    const firstVertex = positions.length / 3;
    for (const corner of crossSection) addVertex(pair, corner);
    for (const corner of triangles) index.push(firstVertex + corner);
  };
  closeEnd(0, [0, 2, 1, 0, 3, 2]);
  closeEnd(pairCount - 1, [0, 1, 2, 0, 2, 3]);
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
