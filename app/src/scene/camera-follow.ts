// Not built yet: the camera follows nothing.
import type { Object3D, PerspectiveCamera, Vector3 } from 'three';
import type { SceneControls } from './orbit-controls';
import type { SceneContext } from './scene-context';

export type FollowKind =
  | 'flight'
  | 'parked'
  | 'scheduled-apron'
  | 'observation'
  | 'taichung-simulation'
  | 'runway-demo'
  | 'context-aircraft'
  | 'bus'
  | 'feature'
  | 'metroStation'
  | 'metroEntrance'
  | 'apmStation'
  | 'apm'
  | 'metro'
  | 'nationalTrain';
export type FollowTarget = { kind: FollowKind; id: string };
export type RememberedView = { position: Vector3; target: Vector3; topView: boolean };

export type FollowController = {
  readonly target: FollowTarget | null;
  isFollowing(kind: string, id: string): boolean;
  start(kind: FollowKind, id: string): void;
  rememberView(position: Vector3, target: Vector3, topView?: boolean, replace?: boolean): void;
  restoreView(): RememberedView | null;
  stop(): void;
  /** The movement that camera and target made with what they follow. */
  update(): Vector3 | null;
};

export type FollowControllerOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  resolve(target: FollowTarget): Vector3 | null;
  onChange(target: FollowTarget | null): void;
};

export function createFollowController(_options: FollowControllerOptions): FollowController {
  return {
    target: null,
    isFollowing: () => false,
    start() {},
    rememberView() {},
    restoreView: () => null,
    stop() {},
    update: () => null,
  };
}

/** Where a target is now, and its aircraft if it is one; none while it is not on the screen. */
export type FollowTargets = {
  followTargetPosition(target: { kind: string; id: string }): Vector3 | null;
  followTargetAircraft(target: { kind: string; id: string }): Object3D | null;
};

export function createFollowTargets(_context: SceneContext): FollowTargets {
  return { followTargetPosition: () => null, followTargetAircraft: () => null };
}
