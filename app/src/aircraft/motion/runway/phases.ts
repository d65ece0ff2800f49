import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { Footprint } from '../../placement/footprints';
import type { AircraftPose, MovementKind } from '../aircraft-pose';
import type { GroundOccupancy } from '../ground/occupancy';
import type { TaxiRoute } from '../ground/planner';
import type { TaxiMotion } from '../ground/taxi-motion';
import { type AttitudeType, attitudeTypeOf } from '../track/attitude-profiles';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { RunwayApproachMatch } from './approach-alignment';
import type { RunwayEntry } from './entry';
import type { RunwayProjection } from './evidence';
import type { ReportedTouchdown } from './reported-moments';

export const runwayPhaseLabels = {
  entry: '進入跑道',
  align: '跑道對齊',
  roll: '起飛滑跑',
  rotation: '抬輪',
  climb: '離地爬升',
  rtoCandidate: '疑似中止起飛・待確認',
  rto: '疑似中止起飛・減速',
  safetyStop: '剩餘跑道不足・模型減速',
  final: '最後進場',
  flare: '平飄',
  touchdown: '主輪觸地',
  rollout: '落地減速',
  exit: '脫離跑道',
  taxi: '滑行',
  wait: '地面等待',
  goCandidate: '進場轉爬升・待確認',
  goAround: '疑似復飛爬升',
};
export type RunwayPhase = keyof typeof runwayPhaseLabels;

export const AIRBORNE_RUNWAY_PHASES: ReadonlySet<RunwayPhase> = new Set([
  'climb',
  'final',
  'flare',
  'goCandidate',
  'goAround',
]);

/** Speed at which an aircraft lifts its nose, m/s, and how fast it gets there, m/s². Estimates. */
type TakeoffPerformance = { target: number; acceleration: number };

const BUSINESS_JET = { target: 61, acceleration: 1.35 };
const JUMBO = { target: 73, acceleration: 1.35 };
const USUAL: TakeoffPerformance = { target: 68, acceleration: 1.6 };
const PERFORMANCE: Partial<Record<AttitudeType, TakeoffPerformance>> = {
  ATR72: { target: 48, acceleration: 1.15 },
  DHC6: { target: 36, acceleration: 0.9 },
  C130: { target: 55, acceleration: 1.1 },
  Global: BUSINESS_JET,
  EJet: BUSINESS_JET,
  B747: JUMBO,
  B748: JUMBO,
  A380: JUMBO,
};

export const takeoffPerformance = (designator: string | null | undefined): TakeoffPerformance =>
  PERFORMANCE[attitudeTypeOf(designator)] ?? USUAL;

/** Metres that an aircraft needs to reach the speed at which it lifts its nose. */
export const accelerationDistance = ({ speed, target, acceleration }: TakeoffPerformance & { speed: number }): number =>
  Math.max(0, (target ** 2 - speed ** 2) / (2 * acceleration));

/** One modelled landing or take-off. Metres, m/s, radians, seconds of the render clock. */
export type RunwayLifecycleState = {
  /** Which flight of which aircraft it belongs to. */
  key: string;
  kind: MovementKind;
  /** The runway, seen in the direction of travel. */
  runwayFrame: RunwayProjection;
  /** Type designator. */
  model: string;
  profile: { length: number; span: number };
  target: number;
  acceleration: number;

  /** Time and receiver of the newest report taken into account. */
  lastStamp: number;
  source?: string | null;
  lastTime: number;
  started: number;
  expires: number;
  /** The first `expires`: a stop on the way shortens it, a way to a stand restores it. */
  operationExpires?: number;

  phase: RunwayPhase;
  /** Seconds spent in the phase. */
  phaseTime: number;
  speed: number;
  x: number;
  z: number;
  /** Above the ground. */
  height: number;
  yaw: number;
  /** Along the runway from its start. */
  along: number;
  rollDistance: number;
  /** The reports show it waiting on the runway. */
  held?: boolean;
  /** Seconds in line with the runway without a break. */
  alignStable: number;
  touchdownAt?: number;
  /** Consecutive reports that show braking, flight, and movement on the ground. */
  brakes: number;
  airEvidence: number;
  groundEvidence: number;
  runwayClear: boolean;
  /** Seconds of the last integration. */
  step: number;

  /** Reports on both sides of the drawn moment set its pace. */
  paced: boolean;
  reportedTouchdown?: ReportedTouchdown;
  /** The touchdown that its descent was last aimed at. */
  aimedAt?: ReportedTouchdown;
  /** Render time, as the reports tell it. */
  liftOffAt?: number;

  // The final approach
  /** Where a landing is expected to touch down at the earliest, along the runway. */
  aimPoint: number;
  touchAlong: number;
  finalStart: number;
  finalHeight: number;
  finalCross: number;
  finalYaw: number;
  finalSpeed: number;

  /** The way onto the runway. */
  entry: RunwayEntry | null;
  /** The pose drawn last. One record, written again with every step. */
  pose: AircraftPose;

  // Climbing as the reports say
  goalSpeed?: number;
  goalClimb?: number;
  climbRate?: number;
  /** A go-around that is not yet sure. */
  candidateSince?: number;
  candidateVR?: number;

  waitAt?: number;
  route?: TaxiRoute;
  motion?: TaxiMotion;
  motionBlocked?: boolean;
  routeRetry?: number;
  standRetry?: number;
  /** Since when something has kept it from moving. */
  blockedSince?: number;
  finished?: boolean;
  /** The page was hidden: reports after this time begin anew. */
  resumeEvidenceAfter?: number;
};

/** The way of a landed aircraft off the runway, as a router finds it. */
export type LandingRouting = {
  locate(route: TaxiRoute, distance: number): { point: PlanPoint; yaw: number; limit: number };
  clearLanding(
    model: string,
    point: PlanPoint,
    yaw: number,
    occupied?: readonly Footprint[],
    distance?: number,
  ): boolean;
  landingExitRoute(
    pose: AircraftPose,
    match: RunwayApproachMatch,
    model: string,
    options?: { accept?(route: TaxiRoute): boolean },
  ): TaxiRoute | null;
  /** `now` on the server's clock. */
  matchedArrivalRoute?(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    model: string,
    accept?: (route: TaxiRoute) => boolean,
    now?: number,
  ): TaxiRoute | null;
};

export type RunwayPhaseOptions = {
  /** Height of a pose on the ground; NaN where it is not known. */
  groundHeight?(x: number, z: number): number;
  routing?: LandingRouting | null;
  occupancy?: GroundOccupancy | null;
  /** Whose movement it is; only asked where the ground has a register. */
  aircraftOf?(state: RunwayLifecycleState): ObservedAircraft | undefined;
};

// ── What all steps share ──

export function enterPhase(state: RunwayLifecycleState, phase: RunwayPhase): void {
  if (state.phase === phase) return;
  state.phase = phase;
  state.phaseTime = 0;
}

const STOP_LIVES_S = 90;

/** Stands until reports, a way to a stand or its end come. `hasRegister`: a stand may still become free. */
export function enterWait(state: RunwayLifecycleState, time: number, hasRegister: boolean): void {
  enterPhase(state, 'wait');
  state.speed = 0;
  state.waitAt = time;
  if (hasRegister && state.kind === 'arrival' && state.route?.destinationKind !== 'stand') {
    state.expires = Math.min(state.expires, time + STOP_LIVES_S);
  }
}

/** Signed, as in a projection on the runway. */
export const crossOf = ({ runwayFrame: { start, u }, x, z }: RunwayLifecycleState): number =>
  (x - start[0]) * u[1] - (z - start[1]) * u[0];

export function locateAlong(state: RunwayLifecycleState): void {
  const { start, u } = state.runwayFrame;
  state.along = (state.x - start[0]) * u[0] + (state.z - start[1]) * u[1];
}

export function moveAhead(state: RunwayLifecycleState, distance: number): void {
  state.x += distance * Math.cos(state.yaw);
  state.z -= distance * Math.sin(state.yaw);
  locateAlong(state);
}

/** The approach goes on from where the aircraft is now. */
export function beginFinal(state: RunwayLifecycleState): void {
  state.finalStart = state.along;
  state.finalHeight = state.height;
  state.finalYaw = state.yaw;
  state.finalCross = crossOf(state);
}

const GLIDE = { slope: Math.tan(MathUtils.degToRad(3)), minM: 100 };
const TOUCHDOWN_BEFORE_END = { minM: 350, brakeMps2: 1.5 };
const SLOWEST_APPROACH_MPS = 30;

/** Without reports of it, the touchdown is where the glide path leads, as long as enough runway is left. */
export function aimFinal(state: RunwayLifecycleState): void {
  const { runwayFrame, along, height, speed, aimPoint } = state;
  const glides = along + Math.max(height / GLIDE.slope, GLIDE.minM);
  const { minM, brakeMps2 } = TOUCHDOWN_BEFORE_END;
  const latest = runwayFrame.length - Math.max(minM, speed ** 2 / (2 * brakeMps2));
  beginFinal(state);
  state.touchAlong = Math.min(Math.max(aimPoint, glides), latest);
  state.finalSpeed = Math.max(SLOWEST_APPROACH_MPS, speed);
}
