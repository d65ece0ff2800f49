import { BufferAttribute, BufferGeometry } from 'three';
import type { Polyline } from '../../scene/blocks/surface-geometry';
import { between } from './road-lines';

const FIRST_CAPACITY = 1024;

/** The two sides of a painted line, point by point. */
export type StripSides = { left: Polyline; right: Polyline };

/** Collects flat strips that face up as one geometry. Stretches that follow each other share their corners. */
export function createFlatStrips() {
  let positions = new Float32Array(FIRST_CAPACITY * 3);
  let used = 0;
  const index: number[] = [];
  let open: { sides: StripSides; i: number } | undefined;

  function addCorners({ left, right }: StripSides, i: number, t: number, y: number): void {
    if (used + 6 > positions.length) {
      const larger = new Float32Array(positions.length * 2);
      larger.set(positions);
      positions = larger;
    }
    for (const side of [left, right]) {
      positions[used++] = between(side[i - 1][0], side[i][0], t);
      positions[used++] = y;
      positions[used++] = between(side[i - 1][1], side[i][1], t);
    }
  }

  /** From one share of the way between points i − 1 and i to another; the heights are those of the two points. */
  function add(sides: StripSides, i: number, from: number, to: number, ya: number, yb: number): void {
    const follows = from === 0 && open?.sides === sides && open.i === i - 1;
    if (!follows) addCorners(sides, i, from, between(ya, yb, from));
    addCorners(sides, i, to, between(ya, yb, to));
    const last = used / 3 - 1;
    index.push(last - 3, last - 1, last, last - 3, last, last - 2);
    open = to === 1 ? { sides, i } : undefined;
  }

  function toGeometry(): BufferGeometry {
    const normals = new Float32Array(used);
    for (let i = 1; i < used; i += 3) normals[i] = 1;
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions.slice(0, used), 3));
    geometry.setAttribute('normal', new BufferAttribute(normals, 3));
    geometry.setIndex(index);
    return geometry;
  }

  return { add, toGeometry };
}

export type FlatStrips = ReturnType<typeof createFlatStrips>;
