import { MathUtils, type PerspectiveCamera, type Spherical, type Vector3 } from 'three';

/** An animated camera movement. Only one runs at a time. */
export type CameraTween = {
  /** `performance.now()` at the start. */
  start: number;
  /** Milliseconds, 1000 by default. */
  duration?: number;
  /** Camera positions at both ends. */
  from: Vector3;
  to: Vector3;
  /** Positions of the camera's target at both ends. */
  targetFrom: Vector3;
  targetTo: Vector3;
  /**
   * Whether the tween ends at a view with the airport behind the followed aircraft. Its end then moves with the
   * aircraft.
   */
  airportView?: boolean;
  /**
   * Moves the camera on a curve around its target. `from` and `to` are offsets from the target, `turn` is the angle
   * between them in radians.
   */
  aircraftOrbit?: { from: Spherical; to: Spherical; turn: number };
};

const USUAL_DURATION_MS = 1000;

/** Moves camera and target to where they are at `now`. Returns whether the movement has ended. */
export function stepCameraTween(tween: CameraTween, now: number, camera: PerspectiveCamera, target: Vector3): boolean {
  // `now` is the frame's timestamp, which can be earlier than the clock's time when the tween was created
  const elapsed = Math.max(0, now - tween.start);
  const t = Math.min(1, elapsed / (tween.duration ?? USUAL_DURATION_MS));
  const eased = 1 - (1 - t) ** 3;
  target.lerpVectors(tween.targetFrom, tween.targetTo, eased);
  if (tween.aircraftOrbit) {
    const { from, to, turn } = tween.aircraftOrbit;
    const radius = MathUtils.lerp(from.radius, to.radius, eased);
    const polar = MathUtils.lerp(from.phi, to.phi, eased);
    camera.position.setFromSphericalCoords(radius, polar, from.theta + turn * eased).add(target);
  } else {
    camera.position.lerpVectors(tween.from, tween.to, eased);
  }
  return t >= 1;
}

/** Moves a running tween by the movement of the followed entity. */
export function moveCameraTween(tween: CameraTween, movement: Vector3): void {
  tween.from.add(movement);
  tween.to.add(movement);
  tween.targetFrom.add(movement);
  tween.targetTo.add(movement);
}
