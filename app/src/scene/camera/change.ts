import type { PerspectiveCamera, Vector3 } from 'three';
import { createNumberWatch } from '../frame/number-watch';

export type CameraChangeDetector = ReturnType<typeof createCameraChangeDetector>;

const NO_FOCUS = { x: 0, y: 0, z: 0 };

/** Reports whether the camera or its target has moved since the previous call of `changed`. */
export function createCameraChangeDetector({ camera, focus }: { camera: PerspectiveCamera; focus?: Vector3 | null }) {
  const numbers = createNumberWatch(26); // position, rotation, projection and target
  let isInvalidated = false;

  return {
    changed(): boolean {
      const { position, quaternion, projectionMatrix } = camera;
      numbers.compareNext(position.x);
      numbers.compareNext(position.y);
      numbers.compareNext(position.z);
      numbers.compareNext(quaternion.x);
      numbers.compareNext(quaternion.y);
      numbers.compareNext(quaternion.z);
      numbers.compareNext(quaternion.w);
      for (let element = 0; element < 16; element += 1) numbers.compareNext(projectionMatrix.elements[element]!);
      const { x, y, z } = focus ?? NO_FOCUS;
      numbers.compareNext(x);
      numbers.compareNext(y);
      numbers.compareNext(z);
      const hasMoved = numbers.endRoundAndReportChange() || isInvalidated;
      isInvalidated = false;
      return hasMoved;
    },
    /** Makes the next call of `changed` return true in any case. */
    invalidate(): void {
      isInvalidated = true;
    },
  };
}
