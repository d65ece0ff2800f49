import { type Camera, Frustum, Matrix4, type Sphere } from 'three';

/** Whether an object was in the camera's view, and the number of the view for which this was tested. */
export type Seen = { is: boolean; in: number };
export const NEVER_LOOKED_AT = -1;
export type Sight = ReturnType<typeof createSight>;

/**
 * Tests whether objects are in a camera's view. Results stay valid until the camera or the object moves, because most
 * objects are static.
 */
export function createSight() {
  const toClip = new Matrix4();
  const next = new Matrix4();
  const frustum = new Frustum();
  let view = 0;
  return {
    lookThrough({ projectionMatrix, matrixWorldInverse }: Camera): void {
      next.multiplyMatrices(projectionMatrix, matrixWorldInverse);
      if (next.equals(toClip)) return;
      frustum.setFromProjectionMatrix(toClip.copy(next));
      view++;
    },
    /** Tests again if `cached` is from another view, and updates it. */
    sees(bounds: Sphere, known: Seen): boolean {
      if (known.in !== view) {
        known.is = frustum.intersectsSphere(bounds);
        known.in = view;
      }
      return known.is;
    },
  };
}
