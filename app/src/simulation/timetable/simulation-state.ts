import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import type { GroundDispatchState } from '../../aircraft/motion/ground/pushback-crew';

type SimulationService = 'turnaround' | 'tugIn' | 'hook' | 'pushback' | 'dispatch' | 'marshal' | 'arrivalWork';

/** State of a simulated flight at one moment of its timeline. Scene metres, radians, km/h, seconds. */
export type SimulationState = {
  position: ScenePoint;
  yaw: number;
  height: number;
  speed: number;
  ground: boolean;
  phase: string;
  finished: boolean;
  /** Total duration of the current taxi, seconds. */
  duration: number;
  /**
   * Current work of the ground crew. `serviceTime` is the time since it began. For "tugIn" and "hook", it counts from
   * the start of "turnaround".
   */
  service: SimulationService | null;
  serviceTime: number;
  groundDispatch: GroundDispatchState | null;
};

export const PHASE = {
  waiting: '機坪停靠・等待出發',
  turnaround: '地勤整備・裝卸行李',
  tugIn: '牽引車接近',
  hook: '連接拖桿',
  pushback: '後推・翼尖監護',
  taxiOut: '機坪滑行・前往跑道',
  hold: '跑道等待',
  roll: '起飛滑跑',
  climb: '離地爬升',
  approach: '降落進場',
  rollout: '落地減速',
  taxiIn: '離開跑道・滑行至機坪',
  arrivalWork: '機坪停妥・到站地勤',
  parked: '機坪停靠',
} as const;

const ON_GROUND_M = 0.01;
const ENGINES_OFF_PHASES = new Set<string>([
  PHASE.waiting,
  PHASE.turnaround,
  PHASE.tugIn,
  PHASE.arrivalWork,
  PHASE.parked,
]);
const PREPARING_PHASES = new Set<string>([PHASE.turnaround, PHASE.tugIn, PHASE.hook]);

/** Phases of pushback, taxi and flight, including short stops. */
const UNDER_WAY_PHASES = new Set<string>([
  PHASE.pushback,
  PHASE.taxiOut,
  PHASE.hold,
  PHASE.roll,
  PHASE.climb,
  PHASE.approach,
  PHASE.rollout,
  PHASE.taxiIn,
]);

export const createSimulationState = (): SimulationState =>
  resetState({ position: [0, 0, 0] } as SimulationState, 0, 0, 0, PHASE.parked);

/** Overwrites every field of a state. In the new state, no ground crew is at work. */
export function resetState(
  into: SimulationState,
  x: number,
  z: number,
  yaw: number,
  phase: string,
  speed = 0,
  height = 0,
) {
  into.position[0] = x;
  into.position[1] = height;
  into.position[2] = z;
  into.height = height;
  into.yaw = yaw;
  into.speed = speed;
  into.ground = height < ON_GROUND_M;
  into.phase = phase;
  into.finished = false;
  into.duration = 0;
  into.service = null;
  into.serviceTime = 0;
  into.groundDispatch = null;
  return into;
}

/**
 * A departure is "idle" until its crew comes, then "preparing" at its stand, and "underWay" from its pushback on. An
 * arrival is "underWay" until it has parked, and then "idle", also while its crew works.
 */
type FlightActivity = 'idle' | 'preparing' | 'underWay';

export function activityOf({ phase, service }: SimulationState): FlightActivity {
  if (PREPARING_PHASES.has(phase)) return 'preparing';
  const isCrewLeaving = service === 'dispatch'; // `phase` then has texts that are not in `UNDER_WAY_PHASES`
  return isCrewLeaving || UNDER_WAY_PHASES.has(phase) ? 'underWay' : 'idle';
}

export const areEnginesRunning = ({ phase }: SimulationState): boolean => !ENGINES_OFF_PHASES.has(phase);
