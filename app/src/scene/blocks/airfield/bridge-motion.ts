import { clampTimeStep } from '../../../aircraft/motion/motion-units';

/** Where the outer end of a boarding bridge is: its floor, scene metres, and its turn about the vertical axis. */
export type BridgePose = { x: number; y: number; z: number; yaw: number };

export type BridgeTipMotion = {
  readonly pose: Readonly<BridgePose>;
  readonly state: 'idle' | 'docking' | 'docked' | 'retracting';
  /** At rest at home. */
  readonly ready: boolean;
  /** Sets out from wherever the tip is; `dock` tells whether to an aircraft or home. */
  set(target: Readonly<BridgePose>, dock: boolean): void;
  home(): void;
  /** True when the tip moved. */
  update(dt: number): boolean;
};

const DURATION_S = 3.5;
const SAME = { distance: 0.01, turn: 0.001 };

/** From one direction to another the short way round. */
export const shortestTurn = (from: number, to: number): number => Math.atan2(Math.sin(to - from), Math.cos(to - from));

/** Writes the pose that lies a share of the way between two. */
export function mixPoses(
  into: BridgePose,
  from: Readonly<BridgePose>,
  to: Readonly<BridgePose>,
  share: number,
): BridgePose {
  into.x = from.x + (to.x - from.x) * share;
  into.y = from.y + (to.y - from.y) * share;
  into.z = from.z + (to.z - from.z) * share;
  into.yaw = from.yaw + shortestTurn(from.yaw, to.yaw) * share;
  return into;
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

  function set(next: Readonly<BridgePose>, dock: boolean): void {
    const docks = state === 'docking' || state === 'docked';
    if (docks === dock && isSamePose(next, target)) return;
    Object.assign(start, pose);
    Object.assign(target, next);
    elapsed = 0;
    state = dock ? 'docking' : 'retracting';
  }

  function update(dt: number): boolean {
    if (state === 'idle' || state === 'docked') return false;
    elapsed = Math.min(duration, elapsed + clampTimeStep(dt));
    const share = elapsed / duration;
    mixPoses(pose, start, target, share * share * (3 - 2 * share));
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
    set,
    home: () => set(home, false),
    update,
  };
}

const isSamePose = (a: Readonly<BridgePose>, b: Readonly<BridgePose>): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z) < SAME.distance && Math.abs(shortestTurn(a.yaw, b.yaw)) < SAME.turn;
