import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, computeSmoothNormals, createRibbonIndex } from './surface-geometry';

// A ribbon's positions alternate between its edges: x, y, z of a point on the right, then of the point on the left.
const PAIR_LENGTH = 6;
/** Offsets of the right and the left point within such a pair. */
const RIGHT_POINT = 0;
const LEFT_POINT = 3;

/** Builds a closed solid below a ribbon, from `top` to `bottom` metres under its surface. */
export function buildSlabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const { array: ribbonPositions } = ribbon.getAttribute('position');
  const positions: number[] = [];
  const index: number[] = [];
  const crossSection = [
    { pointInPair: RIGHT_POINT, depth: top },
    { pointInPair: RIGHT_POINT, depth: bottom },
    { pointInPair: LEFT_POINT, depth: bottom },
    { pointInPair: LEFT_POINT, depth: top },
  ];
  function addVertex(pairStart: number, { pointInPair, depth }: { pointInPair: number; depth: number }): void {
    const pointStart = pairStart + pointInPair;
    const [x, y, z] = [ribbonPositions[pointStart], ribbonPositions[pointStart + 1], ribbonPositions[pointStart + 2]];
    positions.push(x, y - depth, z);
  }

  crossSection.forEach((corner, i) => {
    const nextCorner = crossSection[(i + 1) % crossSection.length];
    const firstVertex = positions.length / 3;
    for (let pairStart = 0; pairStart < ribbonPositions.length; pairStart += PAIR_LENGTH) {
      addVertex(pairStart, nextCorner);
      addVertex(pairStart, corner);
    }
    for (const vertex of createRibbonIndex(ribbonPositions.length / PAIR_LENGTH)) index.push(firstVertex + vertex);
  });
  const closeEnd = (pairStart: number, triangles: readonly number[]) => {
    const firstVertex = positions.length / 3;
    index.push(...triangles.map((vertex) => firstVertex + vertex));
    for (const corner of crossSection) addVertex(pairStart, corner);
  };
  closeEnd(0, [0, 2, 1, 0, 3, 2]);
  closeEnd(ribbonPositions.length - PAIR_LENGTH, [0, 1, 2, 0, 2, 3]);
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
