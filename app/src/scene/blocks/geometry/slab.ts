import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, computeSmoothNormals, createRibbonIndex } from './surface-geometry';

// A ribbon's vertices come in pairs, one pair for each cross-section: first the right edge, then the left.
const RIGHT = 0;
const LEFT = 1;
/** A corner of the slab's cross-section, `depth` metres below the right or left edge of the ribbon. */
type Corner = { side: typeof RIGHT | typeof LEFT; depth: number };

/** Builds a closed solid below a ribbon, from `top` to `bottom` metres under its surface. */
export function buildSlabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const ribbonPosition = ribbon.getAttribute('position');
  const sectionCount = ribbonPosition.count / 2;
  const positions: number[] = [];
  const index: number[] = [];
  const corners: Corner[] = [
    { side: RIGHT, depth: top },
    { side: RIGHT, depth: bottom },
    { side: LEFT, depth: bottom },
    { side: LEFT, depth: top },
  ];
  function addVertex(section: number, { side, depth }: Corner): void {
    const vertex = 2 * section + side;
    positions.push(ribbonPosition.getX(vertex), ribbonPosition.getY(vertex) - depth, ribbonPosition.getZ(vertex));
  }

  corners.forEach((corner, i) => {
    const nextCorner = corners[(i + 1) % corners.length];
    const firstVertex = positions.length / 3;
    for (let section = 0; section < sectionCount; section++) {
      addVertex(section, nextCorner);
      addVertex(section, corner);
    }
    for (const vertex of createRibbonIndex(sectionCount)) index.push(firstVertex + vertex);
  });
  /** Closes the slab at a cross-section with two triangles, which are given by the numbers of their corners. */
  const closeEnd = (section: number, triangles: readonly number[]) => {
    const firstVertex = positions.length / 3;
    for (const corner of corners) addVertex(section, corner);
    for (const cornerNumber of triangles) index.push(firstVertex + cornerNumber);
  };
  closeEnd(0, [0, 2, 1, 0, 3, 2]);
  closeEnd(sectionCount - 1, [0, 1, 2, 0, 2, 3]);
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
