// Not built yet: the camera moves by hand only.
import type { PerspectiveCamera } from 'three';
import type { FollowCandidate } from '../traffic/follow-candidates';
import type { FollowKind } from './camera-follow';
import type { ScenePoint } from './camera-framing';
import type { SceneControls } from './orbit-controls';
import type { SceneContext } from './scene-context';

export type IntroCamera = {
  start(nowMs: number): boolean;
  update(nowMs: number): void;
  cancel(releaseLimits?: boolean): void;
  finish(): void;
  readonly active: boolean;
  /** How far the camera is above its final place, metres. */
  readonly heightLift: number;
};

export function createIntroCamera(_options: {
  camera: PerspectiveCamera;
  controls: SceneControls;
  duration?: number;
  reducedMotion?: boolean;
}): IntroCamera {
  // `start` answers false and `active` stays false, so an intro never takes hold of the camera.
  // The lift of 0 leaves a height unchanged when it is added or subtracted.
  return { start: () => false, update() {}, cancel() {}, finish() {}, active: false, heightLift: 0 };
}

export type OverviewMode = 'perspective' | 'top';
export type OverviewCamera = {
  go(mode: OverviewMode, nowMs: number, animate?: boolean): void;
  resize(nowMs: number): boolean;
  update(nowMs: number): void;
  cancel(): void;
  readonly active: boolean;
  readonly mode: OverviewMode | null;
  readonly transitioning: boolean;
};

export function createOverviewCamera(_options: {
  camera: PerspectiveCamera;
  controls: SceneControls;
  points: readonly ScenePoint[];
  duration?: number;
}): OverviewCamera {
  return {
    go() {},
    // False for every call, in line with `active`, which is false, and `mode`, which is null: no
    // overview is ever held that a new size could affect.
    resize: () => false,
    update() {},
    cancel() {},
    active: false,
    mode: null,
    transitioning: false,
  };
}

export type CameraView = {
  position: readonly [number, number, number];
  target: readonly [number, number, number];
  fov: number;
  name?: string;
  minDistance?: number;
};

/** Every movement of the camera that is no direct drag. */
export type CameraMotion = {
  moveCamera(
    point: readonly [number, number, number],
    distance?: number,
    keepFollow?: boolean,
    keepLocationFollow?: boolean,
  ): void;
  applyCameraView(view: CameraView): void;
  applyAircraftView(): void;
  showAirportOverview(mode: OverviewMode, animate?: boolean): void;
  /** Without a kind it only ends the current follow and its movements. */
  beginFollow(kind?: FollowKind, id?: string): void;
  stopFollow(): void;
  restoreFollowView(): void;
  updateFollowStatus(): void;
  listFollowCandidates(): FollowCandidate[];
  selectCarouselCandidate(candidate: FollowCandidate): boolean;
  /** Marks what the action changes as the program's doing, so that the flight tour goes on. */
  asRuntimeChange<Result>(action: () => Result): Result;
};

/**
 * `session` is taken from the context once, here. `asRuntimeChange` keeps writing to that same
 * object, so code that reads the flag must hold the same session.
 */
export function createCameraMotion({ session }: SceneContext): CameraMotion {
  return {
    moveCamera() {},
    applyCameraView() {},
    applyAircraftView() {},
    showAirportOverview() {},
    beginFollow() {},
    stopFollow() {},
    restoreFollowView() {},
    updateFollowStatus() {},
    // Each call makes a new array, so a caller that changes its list does not affect the next one.
    listFollowCandidates: () => [],
    selectCarouselCandidate: () => false,
    asRuntimeChange(action) {
      // The earlier value is kept, instead of assuming false, so that calls can be nested. If an
      // action calls `asRuntimeChange` again, the inner call finds true and puts back true, and
      // the rest of the outer action still counts as the program's doing. Only the outer call
      // returns the flag to false.
      const before = session.runtimeChange;
      session.runtimeChange = true;
      try {
        return action();
      } finally {
        // Runs after a return and after a throw alike, so a failing action cannot leave the flag
        // set. For an action that returns a promise, the flag is put back as soon as the promise
        // is returned, not when it settles.
        session.runtimeChange = before;
      }
    },
  };
}
