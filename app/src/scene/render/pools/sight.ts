import { type Camera, Frustum, Matrix4, type Sphere } from 'three';

/** Whether something lies in a camera's view, and which view that was. */
export type Seen = { is: boolean; in: number };
export const NEVER_LOOKED_AT = -1;
export type Sight = ReturnType<typeof createSight>;

/** A camera's view. While the camera stands, it is asked only for what has moved: thousands of things mostly stand. */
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
    /** Answers from what is `known`, and keeps it up to date. */
    sees(bounds: Sphere, known: Seen): boolean {
      if (known.in !== view) {
        known.is = frustum.intersectsSphere(bounds);
        known.in = view;
      }
      return known.is;
    },
  };
}
