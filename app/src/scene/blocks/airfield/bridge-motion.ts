import { clampTimeStep, wrapAngle } from '../../../aircraft/motion/motion-units';
import { smoothstep } from '../../../core/plan';

/**
 * Pose of the outer end of a boarding bridge: position of its floor in scene metres, rotation about the vertical axis.
 */
export type BridgePose = { x: number; y: number; z: number; yaw: number };

export type BridgeTipMotion = {
  readonly pose: Readonly<BridgePose>;
  readonly state: 'idle' | 'docking' | 'docked' | 'retracting';
  /** Whether the bridge is retracted and stands still. */
  readonly ready: boolean;
  /** Starts to move from the present pose to `target`. `dock` is true towards an aircraft, false on the way back. */
  set(target: Readonly<BridgePose>, dock: boolean): void;
  home(): void;
  /** Returns whether the bridge has moved. */
  update(dt: number): boolean;
};

const DURATION_S = 3.5;
const POSE_TOLERANCE = { distance: 0.01, turn: 0.001 };

/** Sets `pose` to a pose between `from` (share 0) and `to` (share 1). */
export function setPoseBetween(
  pose: BridgePose,
  from: Readonly<BridgePose>,
  to: Readonly<BridgePose>,
  share: number,
): void {
  pose.x = from.x + (to.x - from.x) * share;
  pose.y = from.y + (to.y - from.y) * share;
  pose.z = from.z + (to.z - from.z) * share;
  pose.yaw = from.yaw + wrapAngle(to.yaw - from.yaw) * share;
}

export function createBridgeTipMotion(
  home: Readonly<BridgePose>,
  { duration = DURATION_S }: { duration?: number } = {},
): BridgeTipMotion {
  const pose = { ...home };
  const start = { ...home };
  const target = { ...home };
  let elapsed = duration;
  let state: BridgeTipMotion['state'] = 'idle';

  function startMoveTo(newTarget: Readonly<BridgePose>, shouldDock: boolean): void {
    const isDockingOrDocked = state === 'docking' || state === 'docked';
    const isAlreadyStarted = isDockingOrDocked === shouldDock && isSamePose(newTarget, target);
    if (isAlreadyStarted) return;
    Object.assign(start, pose);
    Object.assign(target, newTarget);
    elapsed = 0;
    state = shouldDock ? 'docking' : 'retracting';
  }

  function update(dt: number): boolean {
    if (state === 'idle' || state === 'docked') return false;
    elapsed = Math.min(duration, elapsed + clampTimeStep(dt));
    setPoseBetween(pose, start, target, smoothstep(0, duration, elapsed));
    if (elapsed === duration) state = state === 'docking' ? 'docked' : 'idle';
    return true;
  }

  return {
    pose,
    get state() {
      return state;
    },
    get ready() {
      return state === 'idle';
    },
    set: startMoveTo,
    home: () => startMoveTo(home, false),
    update,
  };
}

const isSamePose = (a: Readonly<BridgePose>, b: Readonly<BridgePose>): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z) < POSE_TOLERANCE.distance &&
  Math.abs(wrapAngle(b.yaw - a.yaw)) < POSE_TOLERANCE.turn;
