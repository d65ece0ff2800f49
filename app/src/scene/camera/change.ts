import type { PerspectiveCamera, Vector3 } from 'three';
import { createNumberWatch } from '../frame/number-watch';

export type CameraChangeDetector = ReturnType<typeof createCameraChangeDetector>;

const NO_FOCUS = { x: 0, y: 0, z: 0 };

/** Reports whether the camera or its target has moved since the previous call of `changed`. */
export function createCameraChangeDetector({ camera, focus }: { camera: PerspectiveCamera; focus?: Vector3 | null }) {
  const view = createNumberWatch(26); // position, rotation, projection and target
  let stale = false;

  return {
    changed(): boolean {
      const { position, quaternion, projectionMatrix } = camera;
      view.note(position.x);
      view.note(position.y);
      view.note(position.z);
      view.note(quaternion.x);
      view.note(quaternion.y);
      view.note(quaternion.z);
      view.note(quaternion.w);
      for (let element = 0; element < 16; element += 1) view.note(projectionMatrix.elements[element]!);
      const { x, y, z } = focus ?? NO_FOCUS;
      view.note(x);
      view.note(y);
      view.note(z);
      const moved = view.changed() || stale;
      stale = false;
      return moved;
    },
    /** Makes the next call of `changed` return true in any case. */
    invalidate(): void {
      stale = true;
    },
  };
}
