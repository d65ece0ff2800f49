import { BufferAttribute, BufferGeometry, MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { compactIndex } from '../../../scene/blocks/geometry/surface-geometry';
import { createGrowingTripleList } from '../../../scene/blocks/geometry/triples';

/** The two sides of a painted line. They have the same number of points. */
export type StripSides = { left: Polyline; right: Polyline };

/** A part of one segment of a painted line. Segment i leads from point i − 1 to point i of its sides. */
export type StripPiece = {
  segment: number;
  /** Where the piece begins and ends, as shares of the segment's length. */
  fromShare: number;
  toShare: number;
  /** Heights of the segment's two ends, not of the piece's. */
  segmentStartY: number;
  segmentEndY: number;
};

/**
 * Creates a collector for flat, upward-facing strips, which become one geometry. Consecutive strips share their
 * corners.
 */
export function createFlatStrips() {
  const positions = createGrowingTripleList(Float32Array);
  const triangles = createGrowingTripleList(Uint32Array);
  let vertexCount = 0;
  let lastPiece: { sides: StripSides; segment: number; toShare: number } | undefined;

  /** Adds a vertex on the right side and one on the left, at a share of a segment's length. */
  function addVertexPair({ right, left }: StripSides, segment: number, share: number, y: number): void {
    for (const side of [right, left]) {
      const [start, end] = [side[segment - 1], side[segment]];
      positions.add(MathUtils.lerp(start[0], end[0], share), y, MathUtils.lerp(start[1], end[1], share));
    }
    vertexCount += 2;
  }

  function addPiece(sides: StripSides, { segment, fromShare, toShare, segmentStartY, segmentEndY }: StripPiece): void {
    const startsAtEndOfLastPiece =
      fromShare === 0 && lastPiece?.toShare === 1 && lastPiece.sides === sides && lastPiece.segment === segment - 1;
    if (!startsAtEndOfLastPiece)
      addVertexPair(sides, segment, fromShare, MathUtils.lerp(segmentStartY, segmentEndY, fromShare));
    addVertexPair(sides, segment, toShare, MathUtils.lerp(segmentStartY, segmentEndY, toShare));
    lastPiece = { sides, segment, toShare };

    const [startRight, startLeft] = [vertexCount - 4, vertexCount - 3];
    const [endRight, endLeft] = [vertexCount - 2, vertexCount - 1];
    triangles.add(startRight, endRight, endLeft);
    triangles.add(startRight, endLeft, startLeft);
  }

  function toGeometry(): BufferGeometry {
    const normals = new Float32Array(vertexCount * 3);
    for (let i = 1; i < normals.length; i += 3) normals[i] = 1; // all face up
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions.toArray(), 3));
    geometry.setAttribute('normal', new BufferAttribute(normals, 3));
    geometry.setIndex(compactIndex(triangles.toArray(), vertexCount));
    return geometry;
  }

  return { addPiece, toGeometry };
}

export type FlatStrips = ReturnType<typeof createFlatStrips>;
