import { type Camera, Frustum, Matrix4, type Sphere } from 'three';

/** Whether an object was in the camera's view, and the number of the view for which this was tested. */
export type VisibilityTest = { isVisible: boolean; viewId: number };
export const NOT_TESTED = -1;
export type CameraView = ReturnType<typeof createCameraView>;

/**
 * Tests whether objects are in a camera's view. Results stay valid until the camera or the object moves, because most
 * objects are static.
 */
export function createCameraView() {
  const clipMatrix = new Matrix4();
  const nextClipMatrix = new Matrix4();
  const frustum = new Frustum();
  let viewId = 0;
  return {
    setCamera({ projectionMatrix, matrixWorldInverse }: Camera): void {
      nextClipMatrix.multiplyMatrices(projectionMatrix, matrixWorldInverse);
      if (nextClipMatrix.equals(clipMatrix)) return;
      frustum.setFromProjectionMatrix(clipMatrix.copy(nextClipMatrix));
      viewId++;
    },
    /** Tests again if `cached` is from another view, and updates it. */
    contains(bounds: Sphere, cached: VisibilityTest): boolean {
      if (cached.viewId !== viewId) {
        cached.isVisible = frustum.intersectsSphere(bounds);
        cached.viewId = viewId;
      }
      return cached.isVisible;
    },
  };
}
