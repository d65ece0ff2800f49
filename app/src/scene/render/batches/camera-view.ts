import { type Camera, Frustum, Matrix4, type Sphere } from 'three';

/** Result of a visibility test. It is valid as long as the camera's view has the same `viewId`. */
export type VisibilityTest = { isVisible: boolean; viewId: number };
/** `viewId` of an object that has not been tested yet. */
export const NOT_TESTED = -1;
export type CameraView = ReturnType<typeof createCameraView>;

/**
 * Tests whether objects are in a camera's view. Most objects are static, so each result is reused until the camera or
 * the object moves.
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
    /**
     * Whether the camera sees any of `bounds`. Returns the result in `lastTest` if that is from the current view.
     * Otherwise tests again and updates `lastTest`.
     */
    contains(bounds: Sphere, lastTest: VisibilityTest): boolean {
      if (lastTest.viewId !== viewId) {
        lastTest.isVisible = frustum.intersectsSphere(bounds);
        lastTest.viewId = viewId;
      }
      return lastTest.isVisible;
    },
  };
}
