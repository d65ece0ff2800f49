import { MathUtils } from 'three';
import type {
  DispatchActorKey,
  DispatchActorState,
  GroundDispatchState,
  GroundPose,
} from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import { serviceSpotsOf } from '../../ground/services/service-spots';
import { copyGroundPose, createGroundPose, offsetPose, setGroundPose, yawTowards } from '../../ground/vehicles/motion';
import type { RunwayPath } from './runway-paths';
import { PHASE, type SimulationState } from './simulation-state';
import { PUSHBACK_CREW, tugDistanceFromNoseGear } from './timeline';

export const CREW_KEYS = ['tug', 'fuel', 'baggage', 'marshal', 'left', 'right'] as const;
export type CrewKey = (typeof CREW_KEYS)[number];

export type CrewTarget = GroundPose & {
  /** Whether the flight needs the member. Otherwise it stays hidden or leaves. */
  isNeeded: boolean;
  /** Where the member is while the pushback crew leaves the aircraft. Undefined at other times. */
  leavingState: DispatchActorState | undefined;
};

export type CrewTargets = Record<CrewKey, CrewTarget> & {
  /**
   * Pose of the aircraft from which the crew will leave. Before an arrival has parked, this is the pose at its stand.
   */
  aircraft: GroundPose;
  aircraftNose: GroundPose;
  /** Whether the tow bar is attached. */
  isTugCoupled: boolean;
};

/**
 * Names of the crew members in the plan by which a pushback crew leaves. `left` and `right` are the wing walkers, seen
 * from in front of the aircraft.
 */
const ROLE_IN_DISPATCH: Partial<Record<CrewKey, DispatchActorKey>> = {
  tug: 'tug',
  marshal: 'marshal',
  left: 'rightWing',
  right: 'wing',
};

// `baggageAt` and `fuelAt` are distances ahead of the aircraft's centre, as shares of its length.
const VEHICLE_SPOTS = { baggageAt: 0.35, fuelAt: -0.1, beyondWingM: 5, driveM: 16 };
const TUG_APPROACH_M = 12;
const RELEASED_ASIDE_M = 16;
/** Start and end of each drive, and when the vehicles are sent away. Compared with `serviceTime`, seconds. */
const DRIVE_TIMES = { tugIn: [16, 24], loadedOut: [8, 16], arriveIn: [0, 12], arriveOut: [25, 42] } as const;
const VEHICLES_LEAVE_S = { turnaround: 13, arrivalWork: 39 };

/** Moments of a departure at which crew members appear. */
export type CrewAppearance = Pick<SimulationState, 'service' | 'serviceTime'>;
export const CREW_APPEARANCES = {
  turnaround: { service: 'turnaround', serviceTime: 0 },
  tug: { service: 'tugIn', serviceTime: DRIVE_TIMES.tugIn[0] },
} satisfies Record<string, CrewAppearance>;

const ARRIVING = new Set<string>([PHASE.approach, PHASE.rollout, PHASE.taxiIn]);
const DEPARTING = new Set<string>([PHASE.taxiOut, PHASE.hold, PHASE.roll, PHASE.climb]);

const newTarget = (): CrewTarget => ({ ...createGroundPose(), isNeeded: false, leavingState: undefined });

export const createCrewTargets = (): CrewTargets => ({
  ...(Object.fromEntries(CREW_KEYS.map((key) => [key, newTarget()])) as Record<CrewKey, CrewTarget>),
  aircraft: createGroundPose(),
  aircraftNose: createGroundPose(),
  isTugCoupled: false,
});

const driveProgress = (t: number, times: readonly [number, number]): number =>
  MathUtils.smoothstep(t, times[0], times[1]);

function placeTarget(target: CrewTarget, from: GroundPose, ahead: number, right: number, turn = Math.PI): void {
  offsetPose(from, ahead, right, turn, target);
  target.isNeeded = true;
}

function placeMarshal({ marshal }: CrewTargets, from: GroundPose, { length }: AircraftExtent, further = 0): void {
  placeTarget(marshal, from, length / 2 + PUSHBACK_CREW.marshalOffset[0], PUSHBACK_CREW.marshalOffset[1] + further);
}

function placePeople(targets: CrewTargets, from: GroundPose, profile: AircraftExtent, further = 0): void {
  const ahead = PUSHBACK_CREW.wingFraction * profile.length;
  const aside = profile.span / 2 + PUSHBACK_CREW.wingOffset + further;
  placeMarshal(targets, from, profile, further);
  placeTarget(targets.left, from, ahead, aside);
  placeTarget(targets.right, from, ahead, -aside);
}

const VEHICLES_WAITING = -1;

/**
 * Places the vehicles on their drive past the aircraft. `progress` is −1 where they wait, 0 where they work and 1 where
 * they have driven off. The baggage train drives forwards along the aircraft, and the fuel truck to its tail.
 */
function placeVehicles(
  { baggage, fuel }: CrewTargets,
  stand: GroundPose,
  { length, span }: AircraftExtent,
  progress: number,
): void {
  const aside = span / 2 + VEHICLE_SPOTS.beyondWingM;
  const drivenM = progress * VEHICLE_SPOTS.driveM;
  placeTarget(baggage, stand, VEHICLE_SPOTS.baggageAt * length + drivenM, aside, 0);
  placeTarget(fuel, stand, VEHICLE_SPOTS.fuelAt * length - drivenM, -aside);
}

const standPose = createGroundPose();
const releasePose = createGroundPose();

/** Places the crew before the pushback. The vehicles leave first, and only then the second wing walker comes. */
function placeTurnaroundCrew(targets: CrewTargets, profile: AircraftProfile, serviceTime: number): void {
  placePeople(targets, targets.aircraft, profile);
  const haveVehiclesLeft = serviceTime > VEHICLES_LEAVE_S.turnaround;
  targets.right.isNeeded = haveVehiclesLeft; // until then, the fuel truck stands where this wing walker will
  if (!haveVehiclesLeft) placeVehicles(targets, standPose, profile, driveProgress(serviceTime, DRIVE_TIMES.loadedOut));
}

function placePushbackCrew(targets: CrewTargets, profile: AircraftProfile, tugRemainingM: number): void {
  placePeople(targets, targets.aircraft, profile);
  placeTarget(targets.tug, targets.aircraftNose, tugDistanceFromNoseGear(profile) + tugRemainingM, 0);
}

function placeArrivalCrew(targets: CrewTargets, profile: AircraftProfile, serviceTime: number): void {
  placeMarshal(targets, standPose, profile);
  if (serviceTime > VEHICLES_LEAVE_S.arrivalWork) return;
  const isDrivingOff = serviceTime > DRIVE_TIMES.arriveOut[0];
  const progress = isDrivingOff
    ? driveProgress(serviceTime, DRIVE_TIMES.arriveOut)
    : VEHICLES_WAITING + driveProgress(serviceTime, DRIVE_TIMES.arriveIn);
  placeVehicles(targets, standPose, profile, progress);
}

/** Places the crew that works at an aircraft, or waits for one. */
function placeWorkingCrew(
  targets: CrewTargets,
  { phase, service, serviceTime }: SimulationState,
  profile: AircraftProfile,
  { parking, parkingYaw, departure }: RunwayPath,
): void {
  setGroundPose(standPose, parking[0], parking[1], parkingYaw);
  switch (service) {
    case 'turnaround':
      placeTurnaroundCrew(targets, profile, serviceTime);
      return;
    case 'tugIn':
      placePushbackCrew(targets, profile, TUG_APPROACH_M * (1 - driveProgress(serviceTime, DRIVE_TIMES.tugIn)));
      return;
    case 'hook':
    case 'pushback':
      placePushbackCrew(targets, profile, 0);
      return;
    case 'arrivalWork':
      placeArrivalCrew(targets, profile, serviceTime);
      return;
  }
  if (ARRIVING.has(phase)) {
    placeVehicles(targets, standPose, profile, VEHICLES_WAITING);
    if (service === 'marshal') placeMarshal(targets, standPose, profile);
    // The vehicles wait for the aircraft at its stand, so their exit paths are searched as if it were parked there.
    copyGroundPose(standPose, targets.aircraft);
  } else if (DEPARTING.has(phase)) {
    const { a: releasePoint, b: nextPoint } = departure.segments[0];
    setGroundPose(releasePose, releasePoint[0], releasePoint[1], yawTowards(releasePoint, nextPoint));
    placePeople(targets, releasePose, profile, RELEASED_ASIDE_M);
  }
}

/** Places the crew that leaves an aircraft after its pushback. */
function placeLeavingCrew(targets: CrewTargets, { actors }: GroundDispatchState): void {
  for (const key of CREW_KEYS) {
    const role = ROLE_IN_DISPATCH[key];
    const actor = role && actors[role];
    if (!actor) continue;
    const target = targets[key];
    copyGroundPose(actor, target);
    target.leavingState = actor;
    target.isNeeded = actor.opacity === 1 && !actor.retiring;
  }
}

/** Returns where each member of the crew must be in this state of a flight, and whether the flight needs it. */
export function crewTargets(
  state: SimulationState,
  profile: AircraftProfile,
  path: RunwayPath,
  into = createCrewTargets(),
): CrewTargets {
  const { position, yaw, service, groundDispatch } = state;
  const aircraft = setGroundPose(into.aircraft, position[0], position[2], yaw);
  offsetPose(aircraft, serviceSpotsOf(profile).noseGearAheadM, 0, 0, into.aircraftNose);
  into.isTugCoupled = groundDispatch?.coupled ?? (service === 'hook' || service === 'pushback');
  for (const key of CREW_KEYS) {
    into[key].leavingState = undefined;
    into[key].isNeeded = false;
  }
  if (groundDispatch) placeLeavingCrew(into, groundDispatch);
  else placeWorkingCrew(into, state, profile, path);
  return into;
}
