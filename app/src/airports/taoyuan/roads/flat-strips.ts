import { BufferAttribute, BufferGeometry, MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { compactIndex } from '../../../scene/blocks/geometry/surface-geometry';

const INITIAL_CAPACITY = 64; // number of strips

/** The two sides of a painted line. They have the same number of points. */
export type StripSides = { left: Polyline; right: Polyline };

/**
 * Creates a collector for flat, upward-facing strips, which become one geometry. Consecutive strips share their
 * corners.
 */
export function createFlatStrips() {
  let positions = new Float32Array(INITIAL_CAPACITY * 12);
  let index = new Uint32Array(INITIAL_CAPACITY * 6);
  let positionLength = 0;
  let indexLength = 0; // used length of `index`
  let lastSides: StripSides | undefined; // sides of the last strip, if the next one may continue it
  let lastSegment = 0;

  function addCorners({ right, left }: StripSides, i: number, share: number, y: number): void {
    if (positionLength === positions.length) {
      const larger = new Float32Array(positions.length * 2);
      larger.set(positions);
      positions = larger;
    }
    positions[positionLength] = MathUtils.lerp(right[i - 1][0], right[i][0], share);
    positions[positionLength + 1] = y;
    positions[positionLength + 2] = MathUtils.lerp(right[i - 1][1], right[i][1], share);
    positions[positionLength + 3] = MathUtils.lerp(left[i - 1][0], left[i][0], share);
    positions[positionLength + 4] = y;
    positions[positionLength + 5] = MathUtils.lerp(left[i - 1][1], left[i][1], share);
    positionLength += 6;
  }

  /**
   * Adds the part of a strip between the points i − 1 and i, from one share of that segment to another. `startY` and
   * `endY` are the heights of the two points.
   */
  function add(sides: StripSides, i: number, from: number, to: number, startY: number, endY: number): void {
    const continuesLast = from === 0 && lastSides === sides && lastSegment === i - 1;
    if (!continuesLast) addCorners(sides, i, from, MathUtils.lerp(startY, endY, from));
    addCorners(sides, i, to, MathUtils.lerp(startY, endY, to));
    if (indexLength === index.length) {
      const larger = new Uint32Array(index.length * 2);
      larger.set(index);
      index = larger;
    }
    const last = positionLength / 3 - 1;
    index[indexLength] = index[indexLength + 3] = last - 3;
    index[indexLength + 1] = last - 1;
    index[indexLength + 2] = index[indexLength + 4] = last;
    index[indexLength + 5] = last - 2;
    indexLength += 6;
    lastSides = to === 1 ? sides : undefined;
    lastSegment = i;
  }

  function toGeometry(): BufferGeometry {
    const normals = new Float32Array(positionLength);
    for (let i = 1; i < positionLength; i += 3) normals[i] = 1;
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions.slice(0, positionLength), 3));
    geometry.setAttribute('normal', new BufferAttribute(normals, 3));
    geometry.setIndex(compactIndex(index.subarray(0, indexLength), positionLength / 3));
    return geometry;
  }

  return { add, toGeometry };
}

export type FlatStrips = ReturnType<typeof createFlatStrips>;
