import type { PerspectiveCamera } from 'three';
import { createNumberWatch } from '../frame/number-watch';

export type MeasurementKeyOptions = {
  camera: PerspectiveCamera;
  viewport(): { width: number; height: number };
  /** Geometries that the renderer holds. */
  geometries(): number;
  flights(): number;
  parked(): number;
};

const POSITION_STEPS = 100; // centimetres
const TURN_STEPS = 10_000;

/**
 * A text that stays the same while frames can be compared: the view stands still and nothing joins the scene. It is
 * asked for in every frame, so it is written anew only when a number in it has changed.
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
    numbers.note(Math.round(position.x * POSITION_STEPS));
    numbers.note(Math.round(position.y * POSITION_STEPS));
    numbers.note(Math.round(position.z * POSITION_STEPS));
    numbers.note(Math.round(quaternion.x * TURN_STEPS));
    numbers.note(Math.round(quaternion.y * TURN_STEPS));
    numbers.note(Math.round(quaternion.z * TURN_STEPS));
    numbers.note(Math.round(quaternion.w * TURN_STEPS));
    numbers.note(zoom);
    numbers.note(width);
    numbers.note(height);
    numbers.note(geometries());
    numbers.note(flights());
    numbers.note(parked());
    if (numbers.changed()) key = Array.from(numbers.values).join('|');
    return key;
  };
}
