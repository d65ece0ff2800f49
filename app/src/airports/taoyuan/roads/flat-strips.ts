import { BufferAttribute, BufferGeometry, MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { compactIndex } from '../../../scene/blocks/geometry/surface-geometry';

const INITIAL_CAPACITY = 64; // number of strips

/** The two sides of a painted line. They have the same number of points. */
export type StripSides = { left: Polyline; right: Polyline };

/** A part of one segment of a painted line. Segment i leads from point i − 1 to point i of its sides. */
export type StripPiece = {
  segment: number;
  /** Where the piece begins and ends, as shares of the segment's length. */
  fromShare: number;
  toShare: number;
  /** Heights of the segment's two ends, not of the piece's. */
  startY: number;
  endY: number;
};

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

  function addCorners({ right, left }: StripSides, segment: number, share: number, y: number): void {
    if (positionLength === positions.length) {
      const larger = new Float32Array(positions.length * 2);
      larger.set(positions);
      positions = larger;
    }
    positions[positionLength] = MathUtils.lerp(right[segment - 1][0], right[segment][0], share);
    positions[positionLength + 1] = y;
    positions[positionLength + 2] = MathUtils.lerp(right[segment - 1][1], right[segment][1], share);
    positions[positionLength + 3] = MathUtils.lerp(left[segment - 1][0], left[segment][0], share);
    positions[positionLength + 4] = y;
    positions[positionLength + 5] = MathUtils.lerp(left[segment - 1][1], left[segment][1], share);
    positionLength += 6;
  }

  function addPiece(sides: StripSides, { segment, fromShare, toShare, startY, endY }: StripPiece): void {
    const continuesLastPiece = fromShare === 0 && lastSides === sides && lastSegment === segment - 1;
    if (!continuesLastPiece) addCorners(sides, segment, fromShare, MathUtils.lerp(startY, endY, fromShare));
    addCorners(sides, segment, toShare, MathUtils.lerp(startY, endY, toShare));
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
    lastSides = toShare === 1 ? sides : undefined;
    lastSegment = segment;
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

  return { addPiece, toGeometry };
}

export type FlatStrips = ReturnType<typeof createFlatStrips>;
