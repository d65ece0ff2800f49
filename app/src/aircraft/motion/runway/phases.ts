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
import { distanceAlongRunway, GLIDE_SLOPE, offsetFromCentreLine } from './runways';

export const runwayPhaseLabels = {
  entry: '進入跑道',
  align: '跑道對齊',
  roll: '起飛滑跑',
  rotation: '抬輪',
  climb: '離地爬升',
  rtoCandidate: '疑似中止起飛・待確認', // RTO: rejected take-off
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

/** Speed at which an aircraft lifts its nose, m/s, and its acceleration until then, m/s². Estimates. */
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

/** Returns how many metres an aircraft needs to reach the speed at which it lifts its nose. */
export const accelerationDistance = ({ speed, target, acceleration }: TakeoffPerformance & { speed: number }): number =>
  Math.max(0, (target ** 2 - speed ** 2) / (2 * acceleration));

/** One modelled landing or take-off. Values are in metres, m/s, radians, and seconds of the render clock. */
export type RunwayLifecycleState = {
  /** Identifies the aircraft and its flight. */
  key: string;
  kind: MovementKind;
  /** The runway, as seen in the direction of travel. */
  runwayFrame: RunwayProjection;
  /** Type designator. */
  model: string;
  profile: { length: number; span: number };
  /** Speed at which a departure lifts its nose, and its acceleration until then. */
  target: number;
  acceleration: number;

  /** Time and source of the newest report that was evaluated. */
  lastStamp: number;
  source?: string | null;
  /** Time of the last frame. */
  lastTime: number;
  /** When the simulation began, and when it ends at the latest. */
  started: number;
  expires: number;
  /** While a landed aircraft waits for a stand, `expires` is earlier. This is its original value. */
  operationExpires?: number;

  phase: RunwayPhase;
  /** Seconds since the phase began. */
  phaseTime: number;
  speed: number;
  x: number;
  z: number;
  /** Height above the ground. */
  height: number;
  yaw: number;
  /** Distance along the runway from its start. */
  along: number;
  rollDistance: number;
  /** Whether the aircraft waits on the runway for its take-off clearance, according to its reports. */
  isHoldingPosition?: boolean;
  /** For how many seconds the aircraft has been aligned with the runway without a break. */
  alignStable: number;
  touchdownAt?: number;
  /** Number of successive reports that show the aircraft braking. */
  brakes: number;
  /** Number of successive reports that show it flying along the runway. */
  airEvidence: number;
  /** Number of successive reports that show it on the ground near the runway. */
  groundEvidence: number;
  /** Whether no part of the aircraft is over the runway any more. */
  runwayClear: boolean;
  /** Length of the last time step, seconds. */
  step: number;

  /** Whether the aircraft moves from one report to the next. Otherwise its movement is simulated. */
  followsReports: boolean;
  reportedTouchdown?: ReportedTouchdown;
  /** The reported touchdown for which the descent was last calculated. */
  descentPlannedFor?: ReportedTouchdown;
  /** When the aircraft lifts off according to its reports. */
  liftOffAt?: number;

  // The final approach. Touchdown points are distances along the runway.
  /** Where landings on this runway usually touch down. */
  usualTouchdown: number;
  /** Where this landing touches down. */
  touchAlong: number;
  /** Distance along the runway, height, offset from the centre line and yaw at the start of the final approach. */
  finalStart: number;
  finalHeight: number;
  finalCross: number;
  finalYaw: number;
  finalSpeed: number;

  /** The curve onto the runway. */
  entry: RunwayEntry | null;
  /** The pose that was drawn last. Each frame overwrites this object. */
  pose: AircraftPose;

  /** Speed and climb rate that bring a climbing aircraft closer to its reported positions. */
  goalSpeed?: number;
  goalClimb?: number;
  /** Current climb rate. */
  climbRate?: number;
  /** Since when a go-around is possible but not confirmed, and the vertical speed at that time. */
  candidateSince?: number;
  candidateVR?: number;

  waitAt?: number;
  route?: TaxiRoute;
  motion?: TaxiMotion;
  motionBlocked?: boolean;
  /** When a route off the runway was last searched for. */
  routeRetry?: number;
  /** When a route to a stand was last searched for. */
  standRetry?: number;
  /** Since when something has blocked the aircraft. */
  blockedSince?: number;
  finished?: boolean;
  /** Set after the page was hidden. The simulation starts again with the first two reports from after this time. */
  resumeEvidenceAfter?: number;
};

/** Finds the route of a landed aircraft off the runway. */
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
  /** `now` is the server's time. */
  matchedArrivalRoute?(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    model: string,
    accept?: (route: TaxiRoute) => boolean,
    now?: number,
  ): TaxiRoute | null;
};

export type RunwayPhaseOptions = {
  /** Returns the height (y) of an aircraft that stands there, or NaN if it is unknown. */
  groundHeight?(x: number, z: number): number;
  routing?: LandingRouting | null;
  occupancy?: GroundOccupancy | null;
  /** Returns the aircraft whose landing or take-off is simulated. Needed only if `occupancy` is given. */
  aircraftOf?(state: RunwayLifecycleState): ObservedAircraft | undefined;
};

// ── Shared by all phases ──

export function enterPhase(state: RunwayLifecycleState, phase: RunwayPhase): void {
  if (state.phase === phase) return;
  state.phase = phase;
  state.phaseTime = 0;
}

/** Lets the aircraft stand until there are new reports, a route to a stand, or the simulation ends. */
export function enterWait(state: RunwayLifecycleState, time: number): void {
  enterPhase(state, 'wait');
  state.speed = 0;
  state.waitAt = time;
}

/** Updates `along` after the aircraft has moved. */
export function updateDistanceAlongRunway(state: RunwayLifecycleState): void {
  state.along = distanceAlongRunway(state.runwayFrame, state.x, state.z);
}

export function moveAhead(state: RunwayLifecycleState, distance: number): void {
  state.x += distance * Math.cos(state.yaw);
  state.z -= distance * Math.sin(state.yaw);
  updateDistanceAlongRunway(state);
}

/** Starts the final approach from the aircraft's present position. */
export function startFinalApproachHere(state: RunwayLifecycleState): void {
  state.finalStart = state.along;
  state.finalHeight = state.height;
  state.finalYaw = state.yaw;
  state.finalCross = offsetFromCentreLine(state.runwayFrame, state.x, state.z);
}

const MIN_GLIDE_M = 100;
const BRAKING = { minM: 350, mps2: 1.5 };
const MIN_APPROACH_MPS = 30;

/**
 * Chooses the touchdown point of a landing if no report shows it: the end of the glide path, or an earlier point if the
 * aircraft could not brake on the runway that remains beyond it.
 */
export function planTouchdown(state: RunwayLifecycleState): void {
  const { runwayFrame, along, height, speed, usualTouchdown } = state;
  const glideEnd = along + Math.max(height / GLIDE_SLOPE, MIN_GLIDE_M);
  const brakingM = Math.max(BRAKING.minM, speed ** 2 / (2 * BRAKING.mps2));
  const lastTouchdown = runwayFrame.length - brakingM;
  startFinalApproachHere(state);
  state.touchAlong = Math.min(Math.max(usualTouchdown, glideEnd), lastTouchdown);
  state.finalSpeed = Math.max(MIN_APPROACH_MPS, speed);
}
