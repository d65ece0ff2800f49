import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex, ribbonIndex, smoothNormals } from './surface-geometry';

/** A closed solid that follows a ribbon, from `top` to `bottom` metres below it. */
export function slabUnderRibbon(ribbon: BufferGeometry, top: number, bottom: number): BufferGeometry {
  const { array } = ribbon.getAttribute('position');
  const positions: number[] = [];
  const index: number[] = [];
  const section = [[0, top], [0, bottom], [3, bottom], [3, top]]; // biome-ignore format: down on the right, up on the left
  const addCorner = (at: number, below: number) => positions.push(array[at], array[at + 1] - below, array[at + 2]);

  section.forEach(([side, below], i) => {
    const [nextSide, nextBelow] = section[(i + 1) % section.length];
    const first = positions.length / 3;
    for (let at = 0; at < array.length; at += 6) {
      addCorner(at + nextSide, nextBelow);
      addCorner(at + side, below);
    }
    for (const corner of ribbonIndex(array.length / 6)) index.push(first + corner);
  });
  for (const [end, order] of [
    [0, [0, 2, 1, 0, 3, 2]],
    [array.length - 6, [0, 1, 2, 0, 2, 3]],
  ] as const) {
    index.push(...order.map((corner) => positions.length / 3 + corner));
    for (const [side, below] of section) addCorner(end + side, below);
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(smoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}
