import type { BufferGeometry } from 'three';
import type { Point } from './merged-shapes';

/** Turns a primitive about x, then y, then z, and moves it into its place. */
export const rotateAndMove = (shape: BufferGeometry, at: Point, [x, y, z]: Point = [0, 0, 0]): BufferGeometry =>
  shape
    .rotateX(x)
    .rotateY(y)
    .rotateZ(z)
    .translate(...at);
