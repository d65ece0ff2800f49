import { MathUtils, type PerspectiveCamera, Vector3 } from 'three';
import { type FramingOptions, type FramingResult, type ScenePoint, solveCameraFraming } from './framing';
import type { SceneControls } from './orbit-controls';

export type OverviewMode = 'perspective' | 'top';

const FOV_DEG = 38;
const FILL = 0.9;
const MIN_LIMITS = { maxDistanceM: 12_000, farM: 22_000 };

export type OverviewCamera = {
  pose(mode: OverviewMode): FramingResult;
  show(mode: OverviewMode, nowMs: number, animate?: boolean): void;
  /** Called when the canvas changes its shape. Fits an active overview again and returns true, otherwise false. */
  resize(nowMs: number): boolean;
  update(nowMs: number): void;
  cancel(): void;
  readonly active: boolean;
  readonly mode: OverviewMode | null;
  readonly transitioning: boolean;
};

export type OverviewCameraOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  /** Points that the overviews must show. */
  points: readonly ScenePoint[];
  duration?: number;
};

/** Direction of the view from above. It is as close to the vertical as the controls allow. */
export const topViewDirection = ({ minPolarAngle }: SceneControls): ScenePoint => [
  0,
  Math.cos(minPolarAngle),
  Math.sin(minPolarAngle),
];

/**
 * The two views of the whole airport, from an angle and from above. One stays active, and is fitted again when the
 * canvas changes its shape, until `cancel`. The scene opens with the first one.
 */
export function createOverviewCamera({
  camera,
  controls,
  points,
  duration = 600,
}: OverviewCameraOptions): OverviewCamera {
  let mode: OverviewMode | null = 'perspective';
  let transition: { start: number; end: number } | null = null;
  const from = { position: new Vector3(), target: new Vector3() };
  const to = { position: new Vector3(), target: new Vector3() };

  function solvePose(requestedMode: OverviewMode): FramingResult {
    const options: FramingOptions = { aspect: camera.aspect, fov: FOV_DEG, fill: FILL };
    if (requestedMode === 'top') options.direction = topViewDirection(controls);
    return solveCameraFraming(points, options);
  }

  function applyLimits({ distance }: FramingResult): void {
    const current = camera.position.distanceTo(controls.target);
    controls.maxDistance = Math.max(MIN_LIMITS.maxDistanceM, distance * 1.8, current);
    camera.far = Math.max(MIN_LIMITS.farM, distance * 2.5, current * 1.4);
    camera.updateProjectionMatrix();
  }

  /** Moves the camera to the view of the current mode, immediately if `milliseconds` is 0. */
  function startTransition(now: number, milliseconds: number): void {
    const end = solvePose(mode!);
    camera.fov = end.fov;
    applyLimits(end);
    from.position.copy(camera.position);
    from.target.copy(controls.target);
    to.position.set(...end.position);
    to.target.set(...end.target);
    transition = milliseconds > 0 ? { start: now, end: now + milliseconds } : null;
    if (transition) return;
    moveCamera(1);
    controls.update();
  }

  function moveCamera(progress: number): void {
    camera.position.lerpVectors(from.position, to.position, progress);
    controls.target.lerpVectors(from.target, to.target, progress);
  }

  return {
    pose: solvePose,
    show(requestedMode, now, animate = true) {
      if (requestedMode !== 'perspective' && requestedMode !== 'top') throw new Error('Unknown overview mode');
      const { enableDamping } = controls;
      controls.enableDamping = false;
      controls.update(); // ends the movement that would follow the last gesture
      controls.enableDamping = enableDamping;
      mode = requestedMode;
      startTransition(now, animate ? duration : 0);
    },
    resize(now) {
      if (!mode) {
        applyLimits(solvePose('perspective'));
        return false;
      }
      startTransition(now, transition ? transition.end - now : 0);
      return true;
    },
    update(now) {
      if (!transition) return;
      const { start, end } = transition;
      const progress = MathUtils.clamp((now - start) / (end - start), 0, 1);
      moveCamera(1 - (1 - progress) ** 3);
      if (progress === 1) transition = null;
    },
    cancel() {
      mode = null;
      transition = null;
    },
    get active() {
      return mode !== null;
    },
    get mode() {
      return mode;
    },
    get transitioning() {
      return transition !== null;
    },
  };
}
