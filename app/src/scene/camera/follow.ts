import { type PerspectiveCamera, Vector3 } from 'three';
import type { SceneEntity } from '../contracts/entity';
import type { SceneControls } from './orbit-controls';

export type StoredView = { position: Vector3; target: Vector3; topView: boolean };

export type FollowController = {
  readonly target: SceneEntity | null;
  isFollowing(kind: string, id: string): boolean;
  start(entity: SceneEntity): void;
  /** Stores a view of the followed entity. Keeps one that was stored earlier, unless `replace` is set. */
  storeView(position: Vector3, target: Vector3, topView?: boolean, replace?: boolean): void;
  /** Returns the stored view at the entity's present position, or null while the entity is not drawn. */
  getStoredView(): StoredView | null;
  stop(): void;
  /**
   * Moves camera and target along with the followed entity. Returns by how much, or null while it is not drawn. The
   * vector is only valid until the next call.
   */
  update(): Vector3 | null;
};

export type FollowControllerOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  /** Called when the camera begins or ends to follow something. */
  onChange(): void;
};

/** Moves the camera along with one entity. While the entity is not drawn, the camera stays where it is. */
export function createFollowController({ camera, controls, onChange }: FollowControllerOptions): FollowController {
  let target: SceneEntity | null = null;
  let hasLastPosition = false;
  const lastPosition = new Vector3(); // last known position of the target
  const movement = new Vector3();
  /**
   * View that `getStoredView` returns. `offset` leads from the target to the camera. `isInitial` marks the view in
   * which following has started: the next view that is stored replaces it.
   */
  let storedView: { offset: Vector3; topView: boolean; isInitial: boolean } | null = null;

  function moveCameraWithTarget(): Vector3 | null {
    const position = target?.position();
    if (!position) return null;
    movement.copy(position).sub(hasLastPosition ? lastPosition : controls.target);
    lastPosition.copy(position);
    hasLastPosition = true;
    camera.position.add(movement);
    controls.target.add(movement);
    return movement;
  }

  return {
    get target() {
      return target;
    },
    isFollowing: (kind, id) => target?.kind === kind && target.id === id,
    start(entity) {
      onChange();
      target = entity;
      hasLastPosition = false;
      storedView = { offset: camera.position.clone().sub(controls.target), topView: false, isInitial: true };
      moveCameraWithTarget();
    },
    storeView(position, viewed, topView = false, replace = false) {
      const mustKeepStoredView = storedView !== null && !storedView.isInitial && !replace;
      if (!target || mustKeepStoredView) return;
      storedView = { offset: position.clone().sub(viewed), topView, isInitial: false };
    },
    getStoredView() {
      if (!storedView || !moveCameraWithTarget()) return null;
      return {
        position: lastPosition.clone().add(storedView.offset),
        target: lastPosition.clone(),
        topView: storedView.topView,
      };
    },
    stop() {
      onChange();
      target = null;
      hasLastPosition = false;
      storedView = null;
    },
    update: moveCameraWithTarget,
  };
}
