import { BufferGeometry, ExtrudeGeometry, Float32BufferAttribute, Shape, ShapeGeometry, Vector2 } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from './instances';

// Vertical outlines, given as (x, height) or (z, height), and the solids and faces that are made from them.

export type Sign = -1 | 1;

/** Divides the interval into the fewest equal pieces that are no longer than `maxGap`, and returns their ends. */
export const evenlySpacedWithMaxGap = (from: number, to: number, maxGap: number): number[] =>
  evenlySpaced(from, to, Math.max(1, Math.ceil((to - from) / maxGap)));

/** Returns the height of a semicircle with radius 1 at `x`, which runs from −1 to 1. */
export const semicircleHeight = (x: number): number => Math.sqrt(Math.max(0, 1 - x * x));

/**
 * Returns an arch in the shape of half an ellipse. It begins at the height `springY`, and its crown lies `rise` above
 * that. Its angles are 0 at the end with the lower coordinate, π/2 at the crown and π at the other end.
 */
export function halfEllipse(middle: number, halfWidth: number, springY: number, rise: number) {
  function normalAt(angle: number): Vector2 {
    return new Vector2(-Math.cos(angle) / halfWidth, Math.sin(angle) / rise).normalize();
  }
  function pointAt(angle: number, outward = 0): [across: number, height: number] {
    const { x, y } = normalAt(angle);
    return [middle - halfWidth * Math.cos(angle) + outward * x, springY + rise * Math.sin(angle) + outward * y];
  }
  const outline = (pieces: number) => evenlySpaced(0, Math.PI, pieces).map((angle) => pointAt(angle));
  return { normalAt, pointAt, outline };
}

const createShape = (outline: FaceOutline): Shape => new Shape(outline.map(([a, b]) => new Vector2(a, b)));

/** Extrudes an (x, height) outline from `z` towards +z. */
export function extrudeAlongZ(outline: FaceOutline | Shape, z: number, depth: number): BufferGeometry {
  const shape = outline instanceof Shape ? outline : createShape(outline);
  return new ExtrudeGeometry(shape, { depth, bevelEnabled: false }).translate(0, 0, z);
}

/** Makes a quarter turn about the vertical axis: what pointed along −z then points along +x, and x becomes z. */
const turnMinusZToX = (geometry: BufferGeometry): BufferGeometry => geometry.rotateY(-Math.PI / 2);

/** Extrudes a (z, height) outline from `startX` towards +x. */
export function extrudeAlongX(outline: FaceOutline, startX: number, length: number): BufferGeometry {
  const solidBehindOrigin = extrudeAlongZ(outline, -length, length); // from −length to 0 along z
  return turnMinusZToX(solidBehindOrigin).translate(startX, 0, 0);
}

/** Returns an (x, height) outline as a flat face in the plane at `z`, visible from +z (`facing` 1) or from −z (−1). */
export function faceAtZ(outline: FaceOutline, z: number, facing: Sign): BufferGeometry {
  if (facing > 0) return new ShapeGeometry(createShape(outline)).translate(0, 0, z);
  // Half a turn makes the face visible from −z, but also swaps left and right. The mirrored outline makes up for that.
  const mirroredOutline = outline.map(([x, y]) => [-x, y] as const);
  return new ShapeGeometry(createShape(mirroredOutline)).rotateY(Math.PI).translate(0, 0, z);
}

/** Returns a (z, height) outline as a flat face in the plane at `x`, visible from +x (`facing` 1) or from −x (−1). */
export const faceAtX = (outline: FaceOutline, x: number, facing: Sign): BufferGeometry =>
  turnMinusZToX(faceAtZ(outline, 0, facing > 0 ? -1 : 1)).translate(x, 0, 0);

/** The corners in counter-clockwise order, as seen from outside. */
export type Quad = readonly [Point, Point, Point, Point];

/**
 * Collects the faces of a curved surface. Faces of the same `smoothingGroup` are shaded smoothly across their common
 * corners. The edge between two groups stays sharp.
 */
export function createSurfaceBuilder() {
  const vertexIndices = new Map<string, number>();
  const positions: number[] = [];
  const index: number[] = [];
  function findOrAddVertex(smoothingGroup: string, corner: Point): number {
    const key = `${smoothingGroup} ${corner.map((metres) => metres.toFixed(5))}`;
    const existingVertex = vertexIndices.get(key);
    if (existingVertex !== undefined) return existingVertex;
    const newVertex = positions.length / 3;
    positions.push(...corner);
    vertexIndices.set(key, newVertex);
    return newVertex;
  }
  return {
    /** Adds a face with three or four corners, counter-clockwise as seen from outside. */
    addFace(corners: readonly Point[], smoothingGroup = ''): void {
      const [a, b, c, d] = corners.map((corner) => findOrAddVertex(smoothingGroup, corner));
      index.push(a, b, c);
      if (d !== undefined) index.push(a, c, d);
    },
    finish(): BufferGeometry {
      const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(positions, 3));
      geometry.setIndex(index).computeVertexNormals();
      return geometry;
    },
  };
}

export function buildSmoothSurface(quads: readonly Quad[]): BufferGeometry {
  const builder = createSurfaceBuilder();
  for (const quad of quads) builder.addFace(quad);
  return builder.finish();
}

/** Adds a beam from each point to the next. */
export function addBeamsAlong(batch: BeamBatch, points: readonly Point[], width: number): void {
  for (const [from, to] of segmentsOf(points)) batch.beam(from, to, width);
}

/** Adds a beam along every edge of a ring. */
export const addBeamsAround = (batch: BeamBatch, ring: readonly Point[], width: number): void =>
  addBeamsAlong(batch, [...ring, ring[0]], width);
