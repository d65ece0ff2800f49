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
import { attitudeProfileFor } from '../../aircraft/motion/track/attitude-profiles';
import { type AircraftProfile, aircraftProfileFor } from '../../aircraft/types/profiles';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import { serviceSpotsOf } from '../../ground/services/service-spots';
import { SERVICE_KINDS } from '../../ground/vehicles/kinds';
import { offsetPose } from '../../ground/vehicles/motion';
import { LINE_UP_M, type RunwayPath, TOUCHDOWN_M } from './runway-paths';
import { createSimulationState, PHASE, type SimulationState, writeState } from './simulation-state';
import { taxiSpeedProfile, taxiState } from './taxi';

export type SimulationOptions = {
  /** Seconds at the stand before the pushback, and after the arrival. */
  preparation?: number;
  parkedDuration?: number;
  profile?: AircraftProfile;
  dispatchPlan?: GroundDispatchPlan | null;
};

/** When the wheels touch or leave the ground, and when the flight is over: seconds of its timeline. */
export type ActivityTiming = { anchor: number; duration: number };

/** Where the pushback's crew stands, in metres: see `DispatchOptions`. */
export const PUSHBACK_CREW = {
  crewSides: [-1],
  tugFacingOffset: Math.PI,
  marshalOffset: [12, 8],
  wingFraction: -0.05,
  wingOffset: 4,
} satisfies DispatchOptions;

const TUG = { minM: 4.6, beforeNoseM: 0.5 };

/** Seconds before the pushback at which each service begins. */
const BEFORE_PUSHBACK_S = { turnaround: 28, tugIn: 12, hook: 4 };
const PUSHED = { cruise: 0.8 };
const LANDED = { arrival: true };
const HOLD_S = 6;
const TAKE_OFF = { accelerationMps2: 2.3, rollS: 32, gradient: 0.08, endsBeyondM: 1200 };
const APPROACH = { speedMps: 65, lengthM: 2400, slope: Math.tan(MathUtils.degToRad(3)) };
const APPROACH_S = APPROACH.lengthM / APPROACH.speedMps;
const MARSHALLED_S = 15;
const ARRIVAL_WORK_S = 45;
const ROTATION = { fromKmh: 190, overKmh: 75, climbsWithinM: 60, tailClearM: 15 };
const SEARCH = { maxDurationS: 7200, halvings: 24 };
const USUAL: SimulationOptions = {};

/** Metres from the nose gear to the middle of the tug, which faces the aircraft: its cab must stay clear of the nose. */
export const tugDistanceOf = (profile: AircraftProfile): number =>
  Math.max(TUG.minM, profile.length / 2 - serviceSpotsOf(profile).noseGear + SERVICE_KINDS.tug.front + TUG.beforeNoseM);

export function planSimulationDispatch(
  { pushback }: RunwayPath,
  profile: AircraftProfile,
  actorRoutes?: DispatchOptions['actorRoutes'],
): GroundDispatchPlan {
  const { position, yaw } = taxiState(pushback, Infinity, PUSHED);
  const pushed: GroundPose = { point: [position[0], position[2]], yaw: yaw + Math.PI };
  const ahead = serviceSpotsOf(profile).noseGear + tugDistanceOf(profile);
  const tugStart = offsetPose(pushed, ahead, 0, PUSHBACK_CREW.tugFacingOffset);
  return planGroundDispatch(pushed, profile, { ...PUSHBACK_CREW, tugStart, actorRoutes });
}

export const isSameSize = (a: AircraftExtent, b: AircraftExtent): boolean => a.length === b.length && a.span === b.span;

const unroutedPlans = new WeakMap<RunwayPath, GroundDispatchPlan[]>();

function unroutedPlan(path: RunwayPath, profile: AircraftProfile): GroundDispatchPlan {
  let plans = unroutedPlans.get(path);
  if (!plans) unroutedPlans.set(path, (plans = []));
  for (const plan of plans) if (isSameSize(plan.profile, profile)) return plan;
  plans.push(planSimulationDispatch(path, profile));
  return plans[plans.length - 1];
}

/** A state that is written again keeps the record of its dispatch, too. */
const dispatches = new WeakMap<SimulationState, { plan: GroundDispatchPlan; state: GroundDispatchState }>();

function dispatchAt(plan: GroundDispatchPlan, time: number, owner: SimulationState): GroundDispatchState {
  const known = dispatches.get(owner);
  if (known?.plan === plan) return sampleGroundDispatch(plan, time, known.state);
  const state = sampleGroundDispatch(plan, time);
  dispatches.set(owner, { plan, state });
  return state;
}

function onRunway(
  into: SimulationState,
  { a, u }: RunwayPath,
  phase: string,
  along: number,
  speed: number,
  height = 0,
) {
  return writeState(
    into,
    a[0] + u[0] * along,
    a[1] + u[1] * along,
    yawOfDirection(u),
    phase,
    speed * KMH_PER_MPS,
    height,
  );
}

function atStand(into: SimulationState, { parking, parkingYaw }: RunwayPath, left: number): SimulationState {
  const { turnaround, tugIn, hook } = BEFORE_PUSHBACK_S;
  const service = left > turnaround ? null : left > tugIn ? 'turnaround' : left > hook ? 'tugIn' : 'hook';
  writeState(into, parking[0], parking[1], parkingYaw, PHASE[service ?? 'waiting']);
  into.service = service;
  into.serviceTime = Math.max(0, turnaround - left);
  return into;
}

function takingOff(into: SimulationState, path: RunwayPath, t: number): SimulationState {
  const { accelerationMps2, rollS, gradient, endsBeyondM } = TAKE_OFF;
  const speed = accelerationMps2 * Math.min(t, rollS);
  const rolled = LINE_UP_M + (speed * Math.min(t, rollS)) / 2;
  if (t < rollS) return onRunway(into, path, PHASE.roll, rolled, speed);
  const flown = speed * (t - rollS);
  onRunway(into, path, PHASE.climb, rolled + flown, speed, gradient * flown);
  into.finished = rolled + flown >= path.length + endsBeyondM;
  return into;
}

/** `t` counts from the start of the pushback. */
function departing(into: SimulationState, path: RunwayPath, t: number, plan: GroundDispatchPlan): SimulationState {
  const sincePush = t - taxiSpeedProfile(path.pushback, false, PUSHED.cruise).duration;
  const taxied = sincePush - plan.duration;
  if (taxied < 0) {
    taxiState(path.pushback, t, PUSHED, into);
    into.yaw += Math.PI; // tail first
    into.finished = false;
    into.groundDispatch = sincePush < 0 ? null : dispatchAt(plan, sincePush, into);
    into.phase = into.groundDispatch?.label ?? PHASE.pushback;
    into.service = sincePush < 0 ? 'pushback' : 'dispatch';
    into.serviceTime = sincePush < 0 ? t : sincePush;
    return into;
  }
  const held = taxied - taxiState(path.departure, taxied, undefined, into).duration;
  if (held >= HOLD_S) return takingOff(into, path, held - HOLD_S);
  into.finished = false;
  if (held >= 0) into.phase = PHASE.hold;
  else into.groundDispatch = dispatchAt(plan, sincePush, into);
  return into;
}

function arriving(into: SimulationState, path: RunwayPath, t: number, parkedDuration: number): SimulationState {
  const { speedMps, slope } = APPROACH;
  const down = t - APPROACH_S;
  if (down < 0)
    return onRunway(into, path, PHASE.approach, TOUCHDOWN_M + speedMps * down, speedMps, -down * speedMps * slope);

  // It brakes evenly, to leave the runway at just the speed at which the taxi begins.
  const { nodes, duration } = taxiSpeedProfile(path.arrival, true);
  const rollS = (2 * (path.exitAt - TOUCHDOWN_M)) / (speedMps + nodes[0].v);
  if (down < rollS) {
    const speed = MathUtils.lerp(speedMps, nodes[0].v, down / rollS);
    return onRunway(into, path, PHASE.rollout, TOUCHDOWN_M + ((speedMps + speed) / 2) * down, speed);
  }
  const parked = down - rollS - duration;
  taxiState(path.arrival, down - rollS, LANDED, into);
  into.finished = parked >= parkedDuration;
  if (parked < 0) {
    into.service = parked >= -MARSHALLED_S ? 'marshal' : null;
    return into;
  }
  into.service = parked < ARRIVAL_WORK_S ? 'arrivalWork' : null;
  into.phase = PHASE[into.service ?? 'parked'];
  into.serviceTime = parked;
  return into;
}

/** A flight `t` seconds into its timeline. Frames pass `into`, a record of their own. */
export function flightSimulationState(
  path: RunwayPath,
  direction: MovementKind,
  t: number,
  { preparation = BEFORE_PUSHBACK_S.turnaround, parkedDuration = ARRIVAL_WORK_S, profile, dispatchPlan } = USUAL,
  into = createSimulationState(),
): SimulationState {
  if (direction === 'arrival') return arriving(into, path, Math.max(0, t), parkedDuration);
  if (t < preparation) return atStand(into, path, preparation - t);
  return departing(
    into,
    path,
    t - preparation,
    dispatchPlan ?? unroutedPlan(path, profile ?? aircraftProfileFor('A320')),
  );
}

export function activityTiming(path: RunwayPath, direction: MovementKind, options?: SimulationOptions): ActivityTiming {
  function firstTime(holds: (state: SimulationState) => boolean): number {
    let [low, high] = [0, SEARCH.maxDurationS];
    for (let halving = 0; halving < SEARCH.halvings; halving++) {
      const middle = (low + high) / 2;
      if (holds(flightSimulationState(path, direction, middle, options))) high = middle;
      else low = middle;
    }
    return high;
  }
  return {
    anchor: firstTime(({ ground, height }) => (direction === 'arrival' ? ground : height > 0)),
    duration: firstTime(({ finished }) => finished),
  };
}

const smooth = (x: number): number => MathUtils.smoothstep(x, 0, 1);

/** Radians, nose up: the flare, the lowering of the nose, the rotation and the climb. */
export function simulationPitch(
  { phase, height, speed }: SimulationState,
  direction: MovementKind,
  type: string,
  elapsed: number,
): number {
  const { approach, flare, flareHeight, noseLower, nearGround, rotate, climb } = attitudeProfileFor(type);
  const { degToRad, lerp } = MathUtils;
  if (direction === 'arrival') {
    if (elapsed < APPROACH_S) return degToRad(lerp(flare, approach, smooth(height / flareHeight)));
    return degToRad(flare * (1 - smooth((elapsed - APPROACH_S) / noseLower)));
  }
  if (phase === PHASE.roll) return degToRad(nearGround * smooth((speed - ROTATION.fromKmh) / ROTATION.overKmh));
  if (phase !== PHASE.climb) return 0;
  const wanted = lerp(rotate, climb, smooth(height / ROTATION.climbsWithinM));
  return degToRad(Math.min(wanted, lerp(nearGround, climb, smooth(height / ROTATION.tailClearM))));
}
