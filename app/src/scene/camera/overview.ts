import { MathUtils, type PerspectiveCamera, Vector3 } from 'three';
import { type FramingOptions, type FramingResult, type ScenePoint, solveCameraFraming } from './framing';
import type { SceneControls } from './orbit-controls';

export type OverviewMode = 'perspective' | 'top';

const FOV_DEG = 38;
const FILL = 0.9;
/** In every overview, the user can zoom out at least to `zoomOutM`, and the scene is drawn at least up to `viewM`. */
const MIN_RANGE = { zoomOutM: 12_000, viewM: 22_000 };

export type OverviewCamera = {
  pose(mode: OverviewMode): FramingResult;
  show(mode: OverviewMode, nowMs: number, animate?: boolean): void;
  /**
   * Must be called when the canvas changes its shape. Fits an active overview to it. Returns whether one was active.
   */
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

/** Direction from the target to the camera in the view from above. As close to the vertical as the controls allow. */
export const topViewDirection = ({ minPolarAngle }: SceneControls): ScenePoint => [
  0,
  Math.cos(minPolarAngle),
  Math.sin(minPolarAngle),
];

/**
 * Moves the camera to one of two views of the whole airport: from an angle, with which the scene opens, or from above.
 * Until `cancel` is called, `resize` fits the chosen view to the canvas again.
 */
export function createOverviewCamera({
  camera,
  controls,
  points,
  duration = 600,
}: OverviewCameraOptions): OverviewCamera {
  let mode: OverviewMode | null = 'perspective';
  let transition: { startsAt: number; endsAt: number } | null = null;
  const from = { position: new Vector3(), target: new Vector3() };
  const to = { position: new Vector3(), target: new Vector3() };

  function solvePose(requestedMode: OverviewMode): FramingResult {
    const options: FramingOptions = { aspect: camera.aspect, fov: FOV_DEG, fill: FILL };
    if (requestedMode === 'top') options.direction = topViewDirection(controls);
    return solveCameraFraming(points, options);
  }

  /**
   * Sets how far the user can zoom out and how far the scene is drawn. Both suit the present view and the given one.
   */
  function setCameraRange({ distance }: FramingResult): void {
    const currentDistance = camera.position.distanceTo(controls.target);
    controls.maxDistance = Math.max(MIN_RANGE.zoomOutM, distance * 1.8, currentDistance);
    camera.far = Math.max(MIN_RANGE.viewM, distance * 2.5, currentDistance * 1.4);
    camera.updateProjectionMatrix();
  }

  /** Moves the camera to the view of the current mode, immediately if `milliseconds` is 0. */
  function startTransition(now: number, milliseconds: number): void {
    const pose = solvePose(mode!);
    camera.fov = pose.fov;
    setCameraRange(pose);
    from.position.copy(camera.position);
    from.target.copy(controls.target);
    to.position.set(...pose.position);
    to.target.set(...pose.target);
    if (milliseconds > 0) {
      transition = { startsAt: now, endsAt: now + milliseconds };
      return;
    }
    transition = null;
    moveCameraToProgress(1);
    controls.update();
  }

  /** Places the camera between the start (0) and the end (1) of the transition. */
  function moveCameraToProgress(progress: number): void {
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
        setCameraRange(solvePose('perspective'));
        return false;
      }
      startTransition(now, transition ? transition.endsAt - now : 0);
      return true;
    },
    update(now) {
      if (!transition) return;
      const { startsAt, endsAt } = transition;
      const progress = MathUtils.clamp((now - startsAt) / (endsAt - startsAt), 0, 1);
      moveCameraToProgress(1 - (1 - progress) ** 3);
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
