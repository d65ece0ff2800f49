import { BufferAttribute, BufferGeometry, MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { compactIndex } from '../../../scene/blocks/geometry/surface-geometry';

const FIRST_CAPACITY = 64; // strips

/** The two sides of a painted line, point by point. */
export type StripSides = { left: Polyline; right: Polyline };

/** Collects flat strips that face up as one geometry. Stretches that follow each other share their corners. */
export function createFlatStrips() {
  let positions = new Float32Array(FIRST_CAPACITY * 12);
  let index = new Uint32Array(FIRST_CAPACITY * 6);
  let used = 0;
  let named = 0; // corners in the index
  let openSides: StripSides | undefined; // of the stretch that the next one may follow
  let openAt = 0;

  function addCorners({ left, right }: StripSides, i: number, t: number, y: number): void {
    if (used === positions.length) {
      const larger = new Float32Array(positions.length * 2);
      larger.set(positions);
      positions = larger;
    }
    positions[used] = MathUtils.lerp(left[i - 1][0], left[i][0], t);
    positions[used + 1] = y;
    positions[used + 2] = MathUtils.lerp(left[i - 1][1], left[i][1], t);
    positions[used + 3] = MathUtils.lerp(right[i - 1][0], right[i][0], t);
    positions[used + 4] = y;
    positions[used + 5] = MathUtils.lerp(right[i - 1][1], right[i][1], t);
    used += 6;
  }

  /** From one share of the way between points i − 1 and i to another; the heights are those of the two points. */
  function add(sides: StripSides, i: number, from: number, to: number, ya: number, yb: number): void {
    const follows = from === 0 && openSides === sides && openAt === i - 1;
    if (!follows) addCorners(sides, i, from, MathUtils.lerp(ya, yb, from));
    addCorners(sides, i, to, MathUtils.lerp(ya, yb, to));
    if (named === index.length) {
      const larger = new Uint32Array(index.length * 2);
      larger.set(index);
      index = larger;
    }
    const last = used / 3 - 1;
    index[named] = index[named + 3] = last - 3;
    index[named + 1] = last - 1;
    index[named + 2] = index[named + 4] = last;
    index[named + 5] = last - 2;
    named += 6;
    openSides = to === 1 ? sides : undefined;
    openAt = i;
  }

  function toGeometry(): BufferGeometry {
    const normals = new Float32Array(used);
    for (let i = 1; i < used; i += 3) normals[i] = 1;
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions.slice(0, used), 3));
    geometry.setAttribute('normal', new BufferAttribute(normals, 3));
    geometry.setIndex(compactIndex(index.subarray(0, named), used / 3));
    return geometry;
  }

  return { add, toGeometry };
}

export type FlatStrips = ReturnType<typeof createFlatStrips>;
