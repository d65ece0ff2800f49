import type { PerspectiveCamera } from 'three';
import { createNumberWatch } from '../frame/number-watch';

export type MeasurementKeyOptions = {
  camera: PerspectiveCamera;
  viewport(): { width: number; height: number };
  /** Number of geometries in the renderer's memory. */
  geometries(): number;
  flights(): number;
  parked(): number;
};

const POSITION_STEPS = 100; // steps per metre: movements below a centimetre are ignored
const ROTATION_STEPS = 10_000;

/**
 * Returns a function that returns a key for the present view and the number of objects. Frame times can be compared
 * only while the key stays the same. The function runs in every frame, so it creates a new key only after a change.
 */
export function createMeasurementKey({
  camera,
  viewport,
  geometries,
  flights,
  parked,
}: MeasurementKeyOptions): () => string {
  const numbers = createNumberWatch(13);
  let key = '';

  return () => {
    const { position, quaternion, zoom } = camera;
    const { width, height } = viewport();
    numbers.compareWithPrevious(Math.round(position.x * POSITION_STEPS));
    numbers.compareWithPrevious(Math.round(position.y * POSITION_STEPS));
    numbers.compareWithPrevious(Math.round(position.z * POSITION_STEPS));
    numbers.compareWithPrevious(Math.round(quaternion.x * ROTATION_STEPS));
    numbers.compareWithPrevious(Math.round(quaternion.y * ROTATION_STEPS));
    numbers.compareWithPrevious(Math.round(quaternion.z * ROTATION_STEPS));
    numbers.compareWithPrevious(Math.round(quaternion.w * ROTATION_STEPS));
    numbers.compareWithPrevious(zoom);
    numbers.compareWithPrevious(width);
    numbers.compareWithPrevious(height);
    numbers.compareWithPrevious(geometries());
    numbers.compareWithPrevious(flights());
    numbers.compareWithPrevious(parked());
    if (numbers.endRoundAndCheckForChange()) key = Array.from(numbers.values).join('|');
    return key;
  };
}
