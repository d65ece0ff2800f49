import { MathUtils, type PerspectiveCamera, type Spherical, type Vector3 } from 'three';

/** The one camera transition in progress. */
export type CameraTween = {
  /** Page clock, ms. */
  start: number;
  /** ms; 1000 when absent */
  duration?: number;
  /** Camera positions. */
  from: Vector3;
  to: Vector3;
  /** Orbit targets. */
  targetFrom: Vector3;
  targetTo: Vector3;
  /** Its end is the view across the followed aircraft to the airport, which moves on while the camera travels. */
  airportView?: boolean;
  /** Turns the camera round its target: offsets from it, and the signed way round in radians. */
  aircraftOrbit?: { from: Spherical; to: Spherical; turn: number };
};

const USUAL_DURATION_MS = 1000;

/** Places camera and target for the time; answers whether the tween has reached its end. */
export function stepCameraTween(tween: CameraTween, now: number, camera: PerspectiveCamera, target: Vector3): boolean {
  const elapsed = Math.max(0, now - tween.start); // a press may be timed after the display frame that answers it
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

/** Takes a running tween along with the followed thing that moved. */
export function moveCameraTween(tween: CameraTween, movement: Vector3): void {
  tween.from.add(movement);
  tween.to.add(movement);
  tween.targetFrom.add(movement);
  tween.targetTo.add(movement);
}
