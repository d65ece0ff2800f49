import { MathUtils, type PerspectiveCamera, Spherical, Vector3 } from 'three';
import type { SceneControls } from './orbit-controls';

const START_FACTOR = 1.8; // distance at the start, as a multiple of the final one
const FAR_FACTOR = 1.4; // far plane, as a multiple of the maximum distance
const MIN_POLAR_ANGLE = 0.015; // minimum angle from the vertical, radians

export type IntroCamera = {
  start(nowMs: number): boolean;
  update(nowMs: number): void;
  /**
   * Stops the animation and leaves the camera where it is. The animation has widened the limits for the zoom distance
   * and the far plane. They return to normal once the camera is close enough to its target. If `releaseLimits` is true,
   * they stay wide enough for the present distance.
   */
  cancel(releaseLimits?: boolean): void;
  finish(): void;
  readonly active: boolean;
  /** Current height of the camera above its final position, metres. */
  readonly heightLift: number;
};

export type IntroCameraOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  duration?: number;
  reducedMotion?: boolean;
};

/**
 * Creates the opening animation: the camera starts high above the airport and descends to the view that was set before
 * `start` was called.
 */
export function createIntroCamera({
  camera,
  controls,
  duration = 900,
  reducedMotion = false,
}: IntroCameraOptions): IntroCamera {
  const end = { position: new Vector3(), target: new Vector3(), offset: new Spherical() };
  let active = false;
  let startedAt = 0;
  /** Limits from before the animation. It widens them, and restores them at its end. */
  let savedLimits: { maxDistance: number; far: number } | null = null;

  const distanceToTarget = () => camera.position.distanceTo(controls.target);

  function setLimits(maxDistance: number, far: number): void {
    controls.maxDistance = maxDistance;
    if (camera.far === far) return;
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  function restoreLimits(): void {
    if (!savedLimits) return;
    const maxDistance = Math.max(savedLimits.maxDistance, distanceToTarget());
    setLimits(maxDistance, Math.max(savedLimits.far, maxDistance * FAR_FACTOR));
  }

  function moveCamera(progress: number): void {
    const approach = 1 - (1 - progress) ** 3;
    const tilt = progress ** 2 * (3 - 2 * progress);
    const { radius, phi, theta } = end.offset;
    const distance = radius * START_FACTOR ** (1 - approach); // shrinks by equal factors, not by equal metres
    controls.target.copy(end.target);
    camera.position.setFromSphericalCoords(distance, MathUtils.lerp(MIN_POLAR_ANGLE, phi, tilt), theta).add(end.target);
    camera.lookAt(end.target);
  }

  function finish(): void {
    if (!active) return;
    active = false;
    controls.target.copy(end.target);
    camera.position.copy(end.position);
    camera.lookAt(end.target);
    restoreLimits();
    savedLimits = null;
  }

  return {
    start(now) {
      if (active || reducedMotion) return false;
      controls.update();
      end.position.copy(camera.position);
      end.target.copy(controls.target);
      end.offset.setFromVector3(camera.position.clone().sub(controls.target));
      savedLimits = { maxDistance: controls.maxDistance, far: camera.far };
      const startDistance = end.offset.radius * START_FACTOR;
      setLimits(
        Math.max(savedLimits.maxDistance, startDistance),
        Math.max(savedLimits.far, startDistance * FAR_FACTOR),
      );
      startedAt = now;
      active = true;
      moveCamera(0);
      return true;
    },
    update(now) {
      if (active) {
        const progress = MathUtils.clamp((now - startedAt) / duration, 0, 1);
        if (progress === 1) finish();
        else moveCamera(progress);
      } else if (savedLimits && distanceToTarget() <= savedLimits.maxDistance) {
        setLimits(savedLimits.maxDistance, savedLimits.far);
        savedLimits = null;
      }
    },
    cancel(releaseLimits = false) {
      if (active) {
        active = false;
        restoreLimits();
      }
      if (releaseLimits) savedLimits = null;
      else if (savedLimits && distanceToTarget() <= savedLimits.maxDistance) {
        restoreLimits();
        savedLimits = null;
      }
    },
    finish,
    get active() {
      return active;
    },
    get heightLift() {
      return active ? Math.max(0, camera.position.y - end.position.y) : 0;
    },
  };
}
