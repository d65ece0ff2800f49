import type { BufferGeometry } from 'three';
import type { Point } from './merged-shapes';

/** Rotates a geometry by three angles, about x, then y, then z, and moves it to a position. */
export function placeGeometry(
  geometry: BufferGeometry,
  position: Point,
  [angleX, angleY, angleZ]: Point = [0, 0, 0],
): BufferGeometry {
  return geometry
    .rotateX(angleX)
    .rotateY(angleY)
    .rotateZ(angleZ)
    .translate(...position);
}
