import { BufferGeometry, ExtrudeGeometry, Float32BufferAttribute, Shape, ShapeGeometry, Vector2 } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from './instances';

// Upright outlines, given as (x, height) or (z, height), and the solids and faces made of them.

export type Sign = -1 | 1;
export const BOTH_SIDES = [-1, 1] as const;

/** The fewest equal steps that are no longer than `spacing`. */
export const evenlySpacedWithin = (from: number, to: number, spacing: number): number[] =>
  evenlySpaced(from, to, Math.max(1, Math.ceil((to - from) / spacing)));

/** The height of a unit half circle at a place from −1 to 1. */
export const circleHeight = (place: number): number => Math.sqrt(Math.max(0, 1 - place * place));

/** The upper half of an ellipse; angles run from 0 at its low end over the crown to π. */
export function halfEllipse(middle: number, halfWidth: number, spring: number, rise: number) {
  function normal(angle: number): Vector2 {
    return new Vector2(-Math.cos(angle) / halfWidth, Math.sin(angle) / rise).normalize();
  }
  function at(angle: number, outward = 0): [across: number, height: number] {
    const { x, y } = normal(angle);
    return [middle - halfWidth * Math.cos(angle) + outward * x, spring + rise * Math.sin(angle) + outward * y];
  }
  const outline = (pieces: number) => evenlySpaced(0, Math.PI, pieces).map((angle) => at(angle));
  return { normal, at, outline };
}

const shapeOf = (outline: FaceOutline): Shape => new Shape(outline.map(([a, b]) => new Vector2(a, b)));

/** An (x, height) outline, drawn out from `z` towards +z. */
export function extrudeAlongZ(outline: FaceOutline | Shape, z: number, depth: number): BufferGeometry {
  const shape = outline instanceof Shape ? outline : shapeOf(outline);
  return new ExtrudeGeometry(shape, { depth, bevelEnabled: false }).translate(0, 0, z);
}

/** A (z, height) outline, drawn out from `x` towards +x. */
export const extrudeAlongX = (outline: FaceOutline, x: number, width: number): BufferGeometry =>
  extrudeAlongZ(outline, -x - width, width).rotateY(-Math.PI / 2);

/** An (x, height) outline as a face on the plane at `z`, looking along z or against it. */
export function faceAtZ(outline: FaceOutline, z: number, facing: Sign): BufferGeometry {
  const face = new ShapeGeometry(shapeOf(outline.map(([x, y]) => [facing * x, y])));
  return face.rotateY(facing > 0 ? 0 : Math.PI).translate(0, 0, z);
}

/** A (z, height) outline as a face on the plane at `x`. */
export const faceAtX = (outline: FaceOutline, x: number, facing: Sign): BufferGeometry =>
  faceAtZ(outline, -x, facing > 0 ? -1 : 1).rotateY(-Math.PI / 2);

/** Counter-clockwise from outside. */
export type Quad = readonly [Point, Point, Point, Point];

/**
 * A bent sheet. Faces share the corners that they have in common and are shaded smoothly across them, those of different
 * surfaces keep a sharp edge.
 */
export function createBentSheet() {
  const numbers = new Map<string, number>();
  const positions: number[] = [];
  const index: number[] = [];
  function numberOf(surface: string, corner: Point): number {
    const key = `${surface} ${corner.map((metres) => metres.toFixed(5))}`;
    if (!numbers.has(key)) numbers.set(key, positions.push(...corner) / 3 - 1);
    return numbers.get(key)!;
  }
  return {
    /** Three or four corners, counter-clockwise from outside. */
    face(corners: readonly Point[], surface = ''): void {
      const [a, b, c, d] = corners.map((corner) => numberOf(surface, corner));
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

export function sheetGeometry(quads: readonly Quad[]): BufferGeometry {
  const sheet = createBentSheet();
  for (const quad of quads) sheet.face(quad);
  return sheet.finish();
}

/** Beams from each point to the next. */
export function beamsAlong(batch: BeamBatch, points: readonly Point[], section: number): void {
  for (const [from, to] of segmentsOf(points)) batch.beam(from, to, section);
}

/** Beams along every edge of a ring. */
export const beamsAround = (batch: BeamBatch, ring: readonly Point[], section: number): void =>
  beamsAlong(batch, [...ring, ring[0]], section);
