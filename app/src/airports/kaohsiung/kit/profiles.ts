import { BufferGeometry, ExtrudeGeometry, Float32BufferAttribute, Shape, ShapeGeometry, Vector2 } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from './instances';

// Vertical outlines, given as (x, height) or (z, height), and the solids and faces that are made from them.

export type Sign = -1 | 1;

/** Divides the interval into the fewest equal pieces that are no longer than `maxSpacing`, and returns their ends. */
export const evenlySpacedAtMost = (from: number, to: number, maxSpacing: number): number[] =>
  evenlySpaced(from, to, Math.max(1, Math.ceil((to - from) / maxSpacing)));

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

/** Turns a geometry by a quarter, so that a vertex at (z, height, −x) moves to (x, height, z). */
const turnToFaceX = (geometry: BufferGeometry): BufferGeometry => geometry.rotateY(-Math.PI / 2);

/** Extrudes a (z, height) outline from `x` towards +x. */
export const extrudeAlongX = (outline: FaceOutline, x: number, width: number): BufferGeometry =>
  turnToFaceX(extrudeAlongZ(outline, -width, width)).translate(x, 0, 0);

/** Returns an (x, height) outline as a flat face in the plane at `z`, visible from +z (`facing` 1) or from −z (−1). */
export function faceAtZ(outline: FaceOutline, z: number, facing: Sign): BufferGeometry {
  if (facing > 0) return new ShapeGeometry(createShape(outline)).translate(0, 0, z);
  // Half a turn makes the face visible from −z, but also swaps left and right. The mirrored outline makes up for that.
  const mirroredOutline = outline.map(([x, y]) => [-x, y] as const);
  return new ShapeGeometry(createShape(mirroredOutline)).rotateY(Math.PI).translate(0, 0, z);
}

/** Returns a (z, height) outline as a flat face in the plane at `x`, visible from +x (`facing` 1) or from −x (−1). */
export const faceAtX = (outline: FaceOutline, x: number, facing: Sign): BufferGeometry =>
  turnToFaceX(faceAtZ(outline, 0, facing > 0 ? -1 : 1)).translate(x, 0, 0);

/** The corners in counter-clockwise order, as seen from outside. */
export type Quad = readonly [Point, Point, Point, Point];

/**
 * Collects the faces of a curved surface. Faces of the same `surface` are shaded smoothly across their common corners,
 * and the edge between two surfaces stays sharp.
 */
export function createSurfaceBuilder() {
  const vertexIndices = new Map<string, number>();
  const positions: number[] = [];
  const index: number[] = [];
  function vertexIndex(surface: string, corner: Point): number {
    const key = `${surface} ${corner.map((metres) => metres.toFixed(5))}`;
    if (!vertexIndices.has(key)) vertexIndices.set(key, positions.push(...corner) / 3 - 1);
    return vertexIndices.get(key)!;
  }
  return {
    /** Adds a face with three or four corners, counter-clockwise as seen from outside. */
    addFace(corners: readonly Point[], surface = ''): void {
      const [a, b, c, d] = corners.map((corner) => vertexIndex(surface, corner));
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

export function smoothGeometry(quads: readonly Quad[]): BufferGeometry {
  const builder = createSurfaceBuilder();
  for (const quad of quads) builder.addFace(quad);
  return builder.finish();
}

/** Adds a beam from each point to the next. */
export function addBeamsAlong(batch: BeamBatch, points: readonly Point[], section: number): void {
  for (const [from, to] of segmentsOf(points)) batch.beam(from, to, section);
}

/** Adds a beam along every edge of a ring. */
export const addBeamsAround = (batch: BeamBatch, ring: readonly Point[], section: number): void =>
  addBeamsAlong(batch, [...ring, ring[0]], section);
