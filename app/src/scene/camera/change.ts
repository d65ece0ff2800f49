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
      numbers.compareWithPrevious(position.x);
      numbers.compareWithPrevious(position.y);
      numbers.compareWithPrevious(position.z);
      numbers.compareWithPrevious(quaternion.x);
      numbers.compareWithPrevious(quaternion.y);
      numbers.compareWithPrevious(quaternion.z);
      numbers.compareWithPrevious(quaternion.w);
      for (let element = 0; element < 16; element += 1)
        numbers.compareWithPrevious(projectionMatrix.elements[element]!);
      const { x, y, z } = focus ?? NO_FOCUS;
      numbers.compareWithPrevious(x);
      numbers.compareWithPrevious(y);
      numbers.compareWithPrevious(z);
      const hasMoved = numbers.endRoundAndCheckForChange() || isInvalidated;
      isInvalidated = false;
      return hasMoved;
    },
    /** Makes the next call of `changed` return true in any case. */
    invalidate(): void {
      isInvalidated = true;
    },
  };
}
