import type { PerspectiveCamera, Vector3 } from 'three';

export type CameraChangeDetector = ReturnType<typeof createCameraChangeDetector>;

/** Tells a pass whether the view moved since it last asked. */
export function createCameraChangeDetector({ camera, focus }: { camera: PerspectiveCamera; focus?: Vector3 | null }) {
  const seen = new Float64Array(26); // position, turn, projection, focus
  let stale = true;
  let differs = false;

  function compare(index: number, value: number): void {
    if (seen[index] === value) return;
    seen[index] = value;
    differs = true;
  }

  return {
    changed(): boolean {
      differs = stale;
      stale = false;
      const { position, quaternion, projectionMatrix } = camera;
      compare(0, position.x);
      compare(1, position.y);
      compare(2, position.z);
      compare(3, quaternion.x);
      compare(4, quaternion.y);
      compare(5, quaternion.z);
      compare(6, quaternion.w);
      for (let element = 0; element < 16; element += 1) compare(7 + element, projectionMatrix.elements[element]!);
      compare(23, focus?.x ?? 0);
      compare(24, focus?.y ?? 0);
      compare(25, focus?.z ?? 0);
      return differs;
    },
    /** The next `changed` answers true whatever the camera does. */
    invalidate(): void {
      stale = true;
    },
  };
}
