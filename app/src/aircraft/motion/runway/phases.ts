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
  target: number;
  acceleration: number;

  /** Time and source of the newest report that was evaluated. */
  lastStamp: number;
  source?: string | null;
  lastTime: number;
  started: number;
  expires: number;
  /** The original value of `expires`. A stop on the way shortens `expires`, and a route to a stand restores it. */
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
  /** Whether the reports show the aircraft waiting on the runway. */
  held?: boolean;
  /** Seconds during which the aircraft has been aligned with the runway without a break. */
  alignStable: number;
  touchdownAt?: number;
  /** How many reports in a row show braking, flight, and movement on the ground. */
  brakes: number;
  airEvidence: number;
  groundEvidence: number;
  runwayClear: boolean;
  /** Length of the last time step, seconds. */
  step: number;

  /** Whether the aircraft follows reports from before and after the drawn moment. */
  followsReports: boolean;
  reportedTouchdown?: ReportedTouchdown;
  /** The touchdown point for which the descent was last calculated. */
  descentTouchdown?: ReportedTouchdown;
  /** Render time of the lift-off according to the reports. */
  liftOffAt?: number;

  // The final approach
  /** Where a landing is expected to touch down at the earliest, along the runway. */
  usualTouchdown: number;
  touchAlong: number;
  finalStart: number;
  finalHeight: number;
  finalCross: number;
  finalYaw: number;
  finalSpeed: number;

  /** The curve onto the runway. */
  entry: RunwayEntry | null;
  /** The pose that was drawn last. The same record in every frame. */
  pose: AircraftPose;

  // Climb towards the reported positions
  goalSpeed?: number;
  goalClimb?: number;
  climbRate?: number;
  /** Since when a go-around is possible but not confirmed, and the vertical speed at that time. */
  candidateSince?: number;
  candidateVR?: number;

  waitAt?: number;
  route?: TaxiRoute;
  motion?: TaxiMotion;
  motionBlocked?: boolean;
  routeRetry?: number;
  standRetry?: number;
  /** Render time since which something has blocked the aircraft. */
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
  /**
   * Returns the aircraft whose landing or take-off is simulated. Called only at airports with a registry of the ground.
   */
  aircraftOf?(state: RunwayLifecycleState): ObservedAircraft | undefined;
};

// ── Shared by all phases ──

export function enterPhase(state: RunwayLifecycleState, phase: RunwayPhase): void {
  if (state.phase === phase) return;
  state.phase = phase;
  state.phaseTime = 0;
}

/** How long an arrival waits for a free stand. */
const MAX_WAIT_FOR_STAND_S = 90;

/**
 * Lets the aircraft stand until there are new reports, a route to a stand, or the simulation ends.
 * `hasOccupancyRegistry` tells whether the airport has a registry of occupied stands. Only then can an arrival get a
 * stand later.
 */
export function enterWait(state: RunwayLifecycleState, time: number, hasOccupancyRegistry: boolean): void {
  enterPhase(state, 'wait');
  state.speed = 0;
  state.waitAt = time;
  const isWaitingForStand =
    hasOccupancyRegistry && state.kind === 'arrival' && state.route?.destinationKind !== 'stand';
  if (isWaitingForStand) state.expires = Math.min(state.expires, time + MAX_WAIT_FOR_STAND_S);
}

/** Returns the distance from the centre line. The sign tells the side, as in `RunwayProjection`. */
export const offsetFromCentreLine = ({ runwayFrame: { start, u }, x, z }: RunwayLifecycleState): number =>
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

/** Starts the final approach from the aircraft's present position. */
export function startFinalHere(state: RunwayLifecycleState): void {
  state.finalStart = state.along;
  state.finalHeight = state.height;
  state.finalYaw = state.yaw;
  state.finalCross = offsetFromCentreLine(state);
}

const GLIDE = { slope: Math.tan(MathUtils.degToRad(3)), minM: 100 };
const TOUCHDOWN_BEFORE_END = { minM: 350, brakeMps2: 1.5 };
const MIN_APPROACH_MPS = 30;

/**
 * Sets the touchdown point where no reports show it: at the end of the glide path, if enough runway remains behind
 * that.
 */
export function planTouchdown(state: RunwayLifecycleState): void {
  const { runwayFrame, along, height, speed, usualTouchdown } = state;
  const glideEnd = along + Math.max(height / GLIDE.slope, GLIDE.minM);
  const brakingM = speed ** 2 / (2 * TOUCHDOWN_BEFORE_END.brakeMps2);
  const lastTouchdown = runwayFrame.length - Math.max(TOUCHDOWN_BEFORE_END.minM, brakingM);
  startFinalHere(state);
  state.touchAlong = Math.min(Math.max(usualTouchdown, glideEnd), lastTouchdown);
  state.finalSpeed = Math.max(MIN_APPROACH_MPS, speed);
}
