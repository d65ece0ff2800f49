import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, computeSmoothNormals, createRibbonIndex } from './surface-geometry';

// The positions of a ribbon are those of a right and a left point by turns, three numbers each.
const RIGHT = 0;
const LEFT = 3;
const PAIR = 6;

/** Builds a closed solid below a ribbon, from `top` to `bottom` metres under its surface. */
export function buildSlabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const { array } = ribbon.getAttribute('position');
  const positions: number[] = [];
  const index: number[] = [];
  const crossSection = [
    { side: RIGHT, depth: top },
    { side: RIGHT, depth: bottom },
    { side: LEFT, depth: bottom },
    { side: LEFT, depth: top },
  ];
  const addVertex = (pair: number, { side, depth }: { side: number; depth: number }) =>
    positions.push(array[pair + side], array[pair + side + 1] - depth, array[pair + side + 2]);

  crossSection.forEach((corner, i) => {
    const nextCorner = crossSection[(i + 1) % crossSection.length];
    const firstVertex = positions.length / 3;
    for (let pair = 0; pair < array.length; pair += PAIR) {
      addVertex(pair, nextCorner);
      addVertex(pair, corner);
    }
    for (const vertex of createRibbonIndex(array.length / PAIR)) index.push(firstVertex + vertex);
  });
  const closeEnd = (pair: number, triangles: readonly number[]) => {
    const firstVertex = positions.length / 3;
    index.push(...triangles.map((vertex) => firstVertex + vertex));
    for (const corner of crossSection) addVertex(pair, corner);
  };
  closeEnd(0, [0, 2, 1, 0, 3, 2]);
  closeEnd(array.length - PAIR, [0, 1, 2, 0, 2, 3]);
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
