import { MathUtils } from 'three';
import type { MovementKind } from '../../aircraft/motion/aircraft-pose';
import {
  type DispatchOptions,
  type GroundDispatchPlan,
  type GroundDispatchState,
  type GroundPose,
  planGroundDispatch,
  sampleGroundDispatch,
} from '../../aircraft/motion/ground/pushback-crew';
import { yawOfDirection } from '../../aircraft/motion/ground/route-stations';
import { KMH_PER_MPS } from '../../aircraft/motion/motion-units';
import { type AttitudeProfile, attitudeProfileFor } from '../../aircraft/motion/track/attitude-profiles';
import { type AircraftProfile, aircraftProfileFor } from '../../aircraft/types/profiles';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import { serviceSpotsOf } from '../../ground/services/service-spots';
import { SERVICE_KINDS } from '../../ground/vehicles/kinds';
import { offsetPose } from '../../ground/vehicles/motion';
import { LINE_UP_M, type RunwayPath, TOUCHDOWN_M } from './runway-paths';
import { createSimulationState, PHASE, resetState, type SimulationState } from './simulation-state';
import { taxiSpeedProfile, taxiState } from './taxi';

export type SimulationOptions = {
  /** Seconds at the stand before the pushback. */
  preparation?: number;
  /** Seconds at the stand after an arrival. */
  parkedDuration?: number;
  profile?: AircraftProfile;
  /** Plan by which the crew leaves after the pushback. */
  dispatchPlan?: GroundDispatchPlan | null;
};

/** Seconds from the start of a flight's timeline to its touchdown or lift-off (`anchor`), and to its end. */
export type ActivityTiming = { anchor: number; duration: number };

/** Positions of the tug and the people in a pushback. `DispatchOptions` explains the fields. */
export const PUSHBACK_CREW = {
  crewSides: [-1],
  tugFacingOffset: Math.PI,
  marshalOffset: [12, 8],
  wingFraction: -0.05,
  wingOffset: 4,
} satisfies DispatchOptions;

const TUG = { minDistanceM: 4.6, noseGapM: 0.5 };

/** Seconds before the pushback at which each service begins. */
const BEFORE_PUSHBACK_S = { turnaround: 28, tugIn: 12, hook: 4 };
const PUSHBACK_TAXI = { cruise: 0.8 };
const ARRIVAL_TAXI = { arrival: true };
const RUNWAY_WAIT_S = 6;
const TAKE_OFF = { accelerationMps2: 2.3, rollS: 32, gradient: 0.08, endsBeyondM: 1200 };
const APPROACH = { speedMps: 65, lengthM: 2400, slope: Math.tan(MathUtils.degToRad(3)) };
const APPROACH_S = APPROACH.lengthM / APPROACH.speedMps;
const MARSHALLED_S = 15;
const ARRIVAL_WORK_S = 45;
const ROTATION = { fromKmh: 190, overKmh: 75, climbsWithinM: 60, tailClearM: 15 };
const SEARCH = { maxS: 7200, halvings: 24 };
const DEFAULT_OPTIONS: SimulationOptions = {};

/** Distance from an aircraft's nose gear to the centre of the tug, metres. The tug must not touch the aircraft. */
export const tugDistanceFromNoseGear = (profile: AircraftProfile): number =>
  Math.max(
    TUG.minDistanceM,
    profile.length / 2 - serviceSpotsOf(profile).noseGearAheadM + SERVICE_KINDS.tug.front + TUG.noseGapM,
  );

/** Returns the pose of an aircraft at the end of its pushback. */
function poseAfterPushback({ pushback }: RunwayPath): GroundPose {
  const endState = taxiState(pushback, Infinity, PUSHBACK_TAXI);
  const [x, , z] = endState.position;
  return { point: [x, z], yaw: endState.yaw + Math.PI }; // the aircraft is pushed tail first
}

/** Plans how the crew leaves after a pushback. Without `actorRoutes`, its paths ignore all obstacles. */
export function planSimulationDispatch(
  path: RunwayPath,
  profile: AircraftProfile,
  actorRoutes?: DispatchOptions['actorRoutes'],
): GroundDispatchPlan {
  const aircraft = poseAfterPushback(path);
  const tugAheadM = serviceSpotsOf(profile).noseGearAheadM + tugDistanceFromNoseGear(profile);
  const tugStart = offsetPose(aircraft, tugAheadM, 0, PUSHBACK_CREW.tugFacingOffset);
  return planGroundDispatch(aircraft, profile, { ...PUSHBACK_CREW, tugStart, actorRoutes });
}

export const isSameSize = (a: AircraftExtent, b: AircraftExtent): boolean => a.length === b.length && a.span === b.span;

const plansWithoutObstacles = new WeakMap<RunwayPath, GroundDispatchPlan[]>();

/**
 * Returns a plan by which the crew leaves after a pushback, straight through all obstacles. It is used until a real
 * plan has been found.
 */
function crewExitPlanWithoutObstacles(path: RunwayPath, profile: AircraftProfile): GroundDispatchPlan {
  const plans = plansWithoutObstacles.get(path) ?? [];
  for (const plan of plans) if (isSameSize(plan.profile, profile)) return plan;
  const newPlan = planSimulationDispatch(path, profile);
  plansWithoutObstacles.set(path, [...plans, newPlan]);
  return newPlan;
}

/** For each simulation state, the positions of its leaving crew. Each frame overwrites them. */
const leavingCrews = new WeakMap<SimulationState, { plan: GroundDispatchPlan; crew: GroundDispatchState }>();

/** Writes where the leaving crew is, `sincePushbackEnd` seconds after the pushback, into `simulationState`. */
function writeLeavingCrew(
  simulationState: SimulationState,
  crewExitPlan: GroundDispatchPlan,
  sincePushbackEnd: number,
): GroundDispatchState {
  const previous = leavingCrews.get(simulationState);
  const crewToOverwrite = previous?.plan === crewExitPlan ? previous.crew : undefined;
  const crew = sampleGroundDispatch(crewExitPlan, sincePushbackEnd, crewToOverwrite);
  if (!crewToOverwrite) leavingCrews.set(simulationState, { plan: crewExitPlan, crew });
  simulationState.groundDispatch = crew;
  return crew;
}

function writeRunwayState(
  into: SimulationState,
  { a: start, u: direction }: RunwayPath,
  phase: string,
  alongM: number,
  speedMps: number,
  heightM = 0,
): SimulationState {
  const x = start[0] + direction[0] * alongM;
  const z = start[1] + direction[1] * alongM;
  return resetState(into, x, z, yawOfDirection(direction), phase, speedMps * KMH_PER_MPS, heightM);
}

/** Returns the current work of the crew at a departure. Null if it has not begun. */
function serviceBeforePushback(untilPushbackS: number): 'turnaround' | 'tugIn' | 'hook' | null {
  if (untilPushbackS > BEFORE_PUSHBACK_S.turnaround) return null;
  if (untilPushbackS > BEFORE_PUSHBACK_S.tugIn) return 'turnaround';
  return untilPushbackS > BEFORE_PUSHBACK_S.hook ? 'tugIn' : 'hook';
}

/** Writes the state of a departure at its stand. */
function writeStandState(
  into: SimulationState,
  { parking, parkingYaw }: RunwayPath,
  untilPushbackS: number,
): SimulationState {
  const service = serviceBeforePushback(untilPushbackS);
  resetState(into, parking[0], parking[1], parkingYaw, PHASE[service ?? 'waiting']);
  into.service = service;
  into.serviceTime = Math.max(0, BEFORE_PUSHBACK_S.turnaround - untilPushbackS);
  return into;
}

function writeTakeOffState(into: SimulationState, path: RunwayPath, t: number): SimulationState {
  const { accelerationMps2, rollS, gradient, endsBeyondM } = TAKE_OFF;
  const speed = accelerationMps2 * Math.min(t, rollS);
  const rolled = LINE_UP_M + (speed * Math.min(t, rollS)) / 2;
  const hasLiftedOff = t >= rollS;
  if (!hasLiftedOff) return writeRunwayState(into, path, PHASE.roll, rolled, speed);
  const flown = speed * (t - rollS);
  writeRunwayState(into, path, PHASE.climb, rolled + flown, speed, gradient * flown);
  into.finished = rolled + flown >= path.length + endsBeyondM;
  return into;
}

/** Writes the state of a departure `t` seconds after its pushback began. */
function writePushbackState(into: SimulationState, path: RunwayPath, t: number): SimulationState {
  taxiState(path.pushback, t, PUSHBACK_TAXI, into);
  into.yaw += Math.PI; // the aircraft is pushed tail first
  into.finished = false;
  into.phase = PHASE.pushback;
  into.service = 'pushback';
  into.serviceTime = t;
  return into;
}

/**
 * Writes the state of a departure `t` seconds after its pushback began. Covers everything from the pushback to the end
 * of the climb. `crewExitPlan` is how the crew leaves after the pushback.
 */
function writeDepartureState(
  into: SimulationState,
  path: RunwayPath,
  t: number,
  crewExitPlan: GroundDispatchPlan,
): SimulationState {
  const pushbackS = taxiSpeedProfile(path.pushback, false, PUSHBACK_TAXI.cruise).duration;
  if (t < pushbackS) return writePushbackState(into, path, t);

  const sincePushbackEnd = t - pushbackS;
  if (sincePushbackEnd < crewExitPlan.duration) {
    writePushbackState(into, path, t);
    into.phase = writeLeavingCrew(into, crewExitPlan, sincePushbackEnd).label;
    into.service = 'dispatch';
    into.serviceTime = sincePushbackEnd;
    return into;
  }

  const sinceTaxiStart = sincePushbackEnd - crewExitPlan.duration;
  const { duration: taxiS } = taxiState(path.departure, sinceTaxiStart, undefined, into);
  into.finished = false;
  if (sinceTaxiStart < taxiS) {
    writeLeavingCrew(into, crewExitPlan, sincePushbackEnd); // the crew still walks and drives away
    return into;
  }

  const sinceTaxiEnd = sinceTaxiStart - taxiS;
  if (sinceTaxiEnd >= RUNWAY_WAIT_S) return writeTakeOffState(into, path, sinceTaxiEnd - RUNWAY_WAIT_S);
  into.phase = PHASE.hold;
  return into;
}

function writeArrivalState(
  into: SimulationState,
  path: RunwayPath,
  t: number,
  parkedDuration: number,
): SimulationState {
  const { speedMps, slope } = APPROACH;
  const sinceTouchdown = t - APPROACH_S;
  if (sinceTouchdown < 0) {
    const remainingM = -sinceTouchdown * speedMps;
    const height = remainingM * slope;
    return writeRunwayState(into, path, PHASE.approach, TOUCHDOWN_M - remainingM, speedMps, height);
  }

  // Constant braking, so that the aircraft leaves the runway at the speed at which its taxi begins.
  const { nodes, duration: taxiS } = taxiSpeedProfile(path.arrival, true);
  const { v: taxiStartMps } = nodes[0];
  const rollS = (2 * (path.exitAt - TOUCHDOWN_M)) / (speedMps + taxiStartMps);
  if (sinceTouchdown < rollS) {
    const speed = MathUtils.lerp(speedMps, taxiStartMps, sinceTouchdown / rollS);
    const rolledM = ((speedMps + speed) / 2) * sinceTouchdown;
    return writeRunwayState(into, path, PHASE.rollout, TOUCHDOWN_M + rolledM, speed);
  }
  const sinceParked = sinceTouchdown - rollS - taxiS;
  taxiState(path.arrival, sinceTouchdown - rollS, ARRIVAL_TAXI, into);
  into.finished = sinceParked >= parkedDuration;
  if (sinceParked < 0) {
    into.service = sinceParked >= -MARSHALLED_S ? 'marshal' : null;
    return into;
  }
  into.service = sinceParked < ARRIVAL_WORK_S ? 'arrivalWork' : null;
  into.phase = PHASE[into.service ?? 'parked'];
  into.serviceTime = sinceParked;
  return into;
}

/**
 * Returns the state of a flight `elapsedS` seconds into its timeline. To allocate nothing, pass a state to overwrite as
 * `into`.
 */
export function flightSimulationState(
  path: RunwayPath,
  direction: MovementKind,
  elapsedS: number,
  {
    preparation: pushbackAtS = BEFORE_PUSHBACK_S.turnaround,
    parkedDuration: parkedS = ARRIVAL_WORK_S,
    profile,
    dispatchPlan: foundCrewExitPlan,
  } = DEFAULT_OPTIONS,
  into = createSimulationState(),
): SimulationState {
  if (direction === 'arrival') return writeArrivalState(into, path, Math.max(0, elapsedS), parkedS);
  const sincePushbackStart = elapsedS - pushbackAtS;
  if (sincePushbackStart < 0) return writeStandState(into, path, -sincePushbackStart);
  const crewExitPlan = foundCrewExitPlan ?? crewExitPlanWithoutObstacles(path, profile ?? aircraftProfileFor('A320'));
  return writeDepartureState(into, path, sincePushbackStart, crewExitPlan);
}

export function activityTiming(path: RunwayPath, direction: MovementKind, options?: SimulationOptions): ActivityTiming {
  function firstTimeWhen(isReached: (state: SimulationState) => boolean): number {
    let low = 0;
    let high = SEARCH.maxS;
    for (let halving = 0; halving < SEARCH.halvings; halving++) {
      const middle = (low + high) / 2;
      if (isReached(flightSimulationState(path, direction, middle, options))) high = middle;
      else low = middle;
    }
    return high;
  }
  const touchdownOrLiftOffS =
    direction === 'arrival' ? firstTimeWhen(({ ground }) => ground) : firstTimeWhen(({ height }) => height > 0);
  const endS = firstTimeWhen(({ finished }) => finished);
  return { anchor: touchdownOrLiftOffS, duration: endS };
}

const { degToRad, lerp, smoothstep } = MathUtils;

function arrivalPitchDeg({ height }: SimulationState, profile: AttitudeProfile, elapsed: number): number {
  const { approach: approachDeg, flare: flareDeg, flareHeight: flareHeightM, noseLower: noseLoweringS } = profile;
  const sinceTouchdownS = elapsed - APPROACH_S;
  return sinceTouchdownS < 0
    ? lerp(flareDeg, approachDeg, smoothstep(height, 0, flareHeightM))
    : lerp(flareDeg, 0, smoothstep(sinceTouchdownS, 0, noseLoweringS));
}

/** Pitch during the take-off roll. Up to `maxDeg`, the tail does not touch the runway. */
function takeOffRollPitchDeg({ speed }: SimulationState, { nearGround: maxDeg }: AttitudeProfile): number {
  return maxDeg * smoothstep(speed, ROTATION.fromKmh, ROTATION.fromKmh + ROTATION.overKmh);
}

function climbPitchDeg({ height }: SimulationState, profile: AttitudeProfile): number {
  const { rotate: liftOffDeg, climb: climbDeg, nearGround: maxNearGroundDeg } = profile;
  const usualDeg = lerp(liftOffDeg, climbDeg, smoothstep(height, 0, ROTATION.climbsWithinM));
  const maxDeg = lerp(maxNearGroundDeg, climbDeg, smoothstep(height, 0, ROTATION.tailClearM));
  return Math.min(usualDeg, maxDeg);
}

/** Returns the pitch of a flight in radians, positive with the nose up. */
export function simulationPitch(
  state: SimulationState,
  direction: MovementKind,
  type: string,
  elapsed: number,
): number {
  const profile = attitudeProfileFor(type);
  if (direction === 'arrival') return degToRad(arrivalPitchDeg(state, profile, elapsed));
  if (state.phase === PHASE.roll) return degToRad(takeOffRollPitchDeg(state, profile));
  if (state.phase === PHASE.climb) return degToRad(climbPitchDeg(state, profile));
  return 0;
}
