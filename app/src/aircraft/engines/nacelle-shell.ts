import { BufferAttribute, BufferGeometry } from 'three';

/** A ring of a nacelle: its x, its radii and its height above the engine's axis, metres. */
export type NacelleRow = readonly [x: number, verticalRadius: number, lateralRadius: number, y?: number];
export const NACELLE_SEGMENTS = 24;
/** Builds the surface through the rows, which run from aft to front. */
export type NacelleShell = (rows: readonly NacelleRow[], segments?: number) => BufferGeometry;

/** `floor` flattens the bottom: no point lies lower. */
export function nacelleShell(
  rows: readonly NacelleRow[],
  segments = NACELLE_SEGMENTS,
  floor = -Infinity,
): BufferGeometry {
  const positions: number[] = [];
  for (const [x, vertical, lateral, y = 0] of rows) {
    for (let k = 0; k < segments; k++) {
      const angle = (k / segments) * 2 * Math.PI;
      positions.push(x, Math.max(floor, y + vertical * Math.cos(angle)), lateral * Math.sin(angle));
    }
  }
  const index: number[] = [];
  for (let row = 1; row < rows.length; row++) {
    for (let k = 0; k < segments; k++) {
      const next = (k + 1) % segments;
      const [aft, fore] = [(row - 1) * segments, row * segments];
      index.push(aft + k, aft + next, fore + k, aft + next, fore + next, fore + k);
    }
  }
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}
