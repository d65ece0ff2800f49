import type { BufferGeometry } from 'three';
import type { Point } from './merged-shapes';

/** Rotates a geometry about x, then y, then z, and moves it to a position. */
export const placeGeometry = (shape: BufferGeometry, position: Point, [x, y, z]: Point = [0, 0, 0]): BufferGeometry =>
  shape
    .rotateX(x)
    .rotateY(y)
    .rotateZ(z)
    .translate(...position);
