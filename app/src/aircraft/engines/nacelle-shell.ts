import { BufferAttribute, BufferGeometry } from 'three';

/** A ring of a nacelle: its x, its radii, and the height of its centre above the engine's axis, metres. */
export type NacelleRing = readonly [x: number, verticalRadius: number, lateralRadius: number, y?: number];
export const NACELLE_SEGMENTS = 24;
/**
 * Rings of a nacelle from aft to front: x as a share of its length, vertical and lateral radius as shares of its
 * radius.
 */
export const NACELLE = {
  aft: [
    [-0.5, 0.63, 0.65],
    [-0.4, 0.9, 0.92],
  ],
  sleeveJoint: [[0.08, 1, 1]], // where the moving sleeve of a reverser meets the fixed front
  front: [
    [0.15, 1, 1],
    [0.46, 0.91, 0.94],
    [0.52, 0.83, 0.86],
  ],
} as const;

/** Builds the surface through the rings, which are ordered from aft to front. */
export type NacelleShell = (rows: readonly NacelleRing[], segments?: number) => BufferGeometry;

/**
 * Builds the surface through the rings, which are ordered from aft to front. `floor` is the lowest y allowed: it
 * flattens the bottom.
 */
export function buildNacelleShell(
  rings: readonly NacelleRing[],
  segments = NACELLE_SEGMENTS,
  floor = -Infinity,
): BufferGeometry {
  const positions: number[] = [];
  for (const [x, vertical, lateral, y = 0] of rings) {
    for (let k = 0; k < segments; k++) {
      const angle = (k / segments) * 2 * Math.PI;
      positions.push(x, Math.max(floor, y + vertical * Math.cos(angle)), lateral * Math.sin(angle));
    }
  }
  const index: number[] = [];
  for (let ring = 1; ring < rings.length; ring++) {
    for (let k = 0; k < segments; k++) {
      const next = (k + 1) % segments;
      const [aft, fore] = [(ring - 1) * segments, ring * segments];
      index.push(aft + k, aft + next, fore + k, aft + next, fore + next, fore + k);
    }
  }
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}
