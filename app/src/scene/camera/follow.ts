import { type PerspectiveCamera, Vector3 } from 'three';
import type { SceneEntity } from '../contracts/entity';
import type { SceneControls } from './orbit-controls';

export type RememberedView = { position: Vector3; target: Vector3; topView: boolean };

export type FollowController = {
  readonly target: SceneEntity | null;
  isFollowing(kind: string, id: string): boolean;
  start(thing: SceneEntity): void;
  /** Keeps a view of the followed thing for `restoreView`; the first one stays unless `replace` is set. */
  rememberView(position: Vector3, target: Vector3, topView?: boolean, replace?: boolean): void;
  restoreView(): RememberedView | null;
  stop(): void;
  /** The movement that camera and target made with what they follow; valid until the next one. */
  update(): Vector3 | null;
};

export type FollowControllerOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  /** The camera follows something else, or nothing any more. */
  onChange(): void;
};

/** Carries the camera along with one moving or standing thing. While that is out of sight, the camera stays. */
export function createFollowController({ camera, controls, onChange }: FollowControllerOptions): FollowController {
  let target: SceneEntity | null = null;
  let isPlaced = false;
  const place = new Vector3(); // where the target was last seen
  const movement = new Vector3();
  /** The camera's place as seen from the target. */
  let view: { offset: Vector3; topView: boolean; remembered: boolean } | null = null;

  function update(): Vector3 | null {
    const current = target?.position();
    if (!current) return null;
    movement.copy(current).sub(isPlaced ? place : controls.target);
    place.copy(current);
    isPlaced = true;
    camera.position.add(movement);
    controls.target.add(movement);
    return movement;
  }

  return {
    get target() {
      return target;
    },
    isFollowing: (kind, id) => target?.kind === kind && target.id === id,
    start(thing) {
      onChange();
      target = thing;
      isPlaced = false;
      view = { offset: camera.position.clone().sub(controls.target), topView: false, remembered: false };
      update();
    },
    rememberView(position, viewed, topView = false, replace = false) {
      if (!target || (view?.remembered && !replace)) return;
      view = { offset: position.clone().sub(viewed), topView, remembered: true };
    },
    restoreView() {
      if (!view || !update()) return null;
      return { position: place.clone().add(view.offset), target: place.clone(), topView: view.topView };
    },
    stop() {
      onChange();
      target = null;
      isPlaced = false;
      view = null;
    },
    update,
  };
}
