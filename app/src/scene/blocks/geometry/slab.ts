import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, computeSmoothNormals, createRibbonIndex } from './surface-geometry';

/** Builds a closed solid below a ribbon, from `top` to `bottom` metres under its surface. */
export function buildSlabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const { array } = ribbon.getAttribute('position');
  const positions: number[] = [];
  const index: number[] = [];
  const section = [[0, top], [0, bottom], [3, bottom], [3, top]]; // biome-ignore format: down on the right, up on the left
  const addVertex = (at: number, depth: number) => positions.push(array[at], array[at + 1] - depth, array[at + 2]);

  section.forEach(([side, depth], i) => {
    const [nextSide, nextDepth] = section[(i + 1) % section.length];
    const first = positions.length / 3;
    for (let at = 0; at < array.length; at += 6) {
      addVertex(at + nextSide, nextDepth);
      addVertex(at + side, depth);
    }
    for (const corner of createRibbonIndex(array.length / 6)) index.push(first + corner);
  });
  for (const [end, order] of [
    [0, [0, 2, 1, 0, 3, 2]],
    [array.length - 6, [0, 1, 2, 0, 2, 3]],
  ] as const) {
    index.push(...order.map((corner) => positions.length / 3 + corner));
    for (const [side, depth] of section) addVertex(end + side, depth);
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
