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
  /** Pose and motion of the member while the pushback crew leaves the aircraft. Undefined at other times. */
  leavingState: DispatchActorState | undefined;
};

export type CrewTargets = Record<CrewKey, CrewTarget> & {
  /** Where the aircraft stands when the crew leaves it. For an arrival that still taxies, this is already its stand. */
  aircraft: GroundPose;
  aircraftNose: GroundPose;
  /** Whether the tow bar is attached. */
  isTugCoupled: boolean;
};

/**
 * Names of the crew members in the plan for the crew's departure after a pushback. `left` and `right` are seen from in
 * front of the aircraft, so the wing walker `left` is at its right wing.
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
/**
 * Start and end of each drive to an aircraft or away from it, in seconds of `serviceTime`. From `vehiclesNeededUntilS`
 * on, the vehicles follow their exit paths instead.
 */
const BEFORE_DEPARTURE = { vehiclesDriveOff: [8, 16], vehiclesNeededUntilS: 13, tugDrivesUp: [16, 24] } as const;
const AFTER_ARRIVAL = { vehiclesDriveUp: [0, 12], vehiclesDriveOff: [25, 42], vehiclesNeededUntilS: 39 } as const;

/** Stages of a departure at whose start crew members appear. */
export type CrewStage = Pick<SimulationState, 'service' | 'serviceTime'>;
export const CREW_STAGES = {
  turnaround: { service: 'turnaround', serviceTime: 0 },
  tug: { service: 'tugIn', serviceTime: BEFORE_DEPARTURE.tugDrivesUp[0] },
} satisfies Record<string, CrewStage>;

const ARRIVING = new Set<string>([PHASE.approach, PHASE.rollout, PHASE.taxiIn]);
const DEPARTING = new Set<string>([PHASE.taxiOut, PHASE.hold, PHASE.roll, PHASE.climb]);

const newTarget = (): CrewTarget => ({ ...createGroundPose(), isNeeded: false, leavingState: undefined });

export const createCrewTargets = (): CrewTargets => ({
  ...(Object.fromEntries(CREW_KEYS.map((key) => [key, newTarget()])) as Record<CrewKey, CrewTarget>),
  aircraft: createGroundPose(),
  aircraftNose: createGroundPose(),
  isTugCoupled: false,
});

/** Returns the share of a drive that is done at `serviceTime`, from 0 to 1. */
const shareOfDriveDone = (serviceTime: number, [startsAt, endsAt]: readonly [number, number]): number =>
  MathUtils.smoothstep(serviceTime, startsAt, endsAt);

/** Direction of a crew member, as an angle from that of the aircraft. */
const FACING = { forwards: 0, backwards: Math.PI };

function placeTarget(
  target: CrewTarget,
  aircraft: GroundPose,
  aheadM: number,
  rightM: number,
  facing = FACING.backwards,
): void {
  offsetPose(aircraft, aheadM, rightM, facing, target);
  target.isNeeded = true;
}

function placeMarshal(
  { marshal }: CrewTargets,
  aircraft: GroundPose,
  { length }: AircraftExtent,
  extraAsideM = 0,
): void {
  const [aheadOfNoseM, asideM] = PUSHBACK_CREW.marshalOffset;
  placeTarget(marshal, aircraft, length / 2 + aheadOfNoseM, asideM + extraAsideM);
}

/** Places the marshaller and both wing walkers around an aircraft. */
function placePeople(targets: CrewTargets, aircraft: GroundPose, profile: AircraftExtent, extraAsideM = 0): void {
  const aheadM = PUSHBACK_CREW.wingFraction * profile.length;
  const asideM = profile.span / 2 + PUSHBACK_CREW.wingOffset + extraAsideM;
  placeMarshal(targets, aircraft, profile, extraAsideM);
  placeTarget(targets.left, aircraft, aheadM, asideM);
  placeTarget(targets.right, aircraft, aheadM, -asideM);
}

/** Where the vehicles are on their way past an aircraft, in units of `VEHICLE_SPOTS.driveM`. */
const VEHICLE_PROGRESS = { waiting: -1, atWork: 0, gone: 1 };

/**
 * Places the vehicles on their way past an aircraft. The baggage train drives forwards along it, and the fuel truck
 * towards its tail. `progress` is a value of `VEHICLE_PROGRESS`, or between two of them during a drive.
 */
function placeVehicles(
  { baggage, fuel }: CrewTargets,
  aircraft: GroundPose,
  { length, span }: AircraftExtent,
  progress: number,
): void {
  const asideM = span / 2 + VEHICLE_SPOTS.beyondWingM;
  const drivenM = progress * VEHICLE_SPOTS.driveM;
  placeTarget(baggage, aircraft, VEHICLE_SPOTS.baggageAt * length + drivenM, asideM, FACING.forwards);
  placeTarget(fuel, aircraft, VEHICLE_SPOTS.fuelAt * length - drivenM, -asideM, FACING.backwards);
}

const standPose = createGroundPose();
const releasePose = createGroundPose();

/**
 * Places the crew before the pushback. On the side of the fuel truck, the wing walker comes only after the truck has
 * left.
 */
function placeTurnaroundCrew(targets: CrewTargets, profile: AircraftProfile, serviceTime: number): void {
  placePeople(targets, targets.aircraft, profile);
  const haveVehiclesLeft = serviceTime > BEFORE_DEPARTURE.vehiclesNeededUntilS;
  const { right: wingWalkerOnFuelTruckSide } = targets;
  wingWalkerOnFuelTruckSide.isNeeded = haveVehiclesLeft;
  if (haveVehiclesLeft) return;
  const { atWork, gone } = VEHICLE_PROGRESS;
  const progress = MathUtils.lerp(atWork, gone, shareOfDriveDone(serviceTime, BEFORE_DEPARTURE.vehiclesDriveOff));
  placeVehicles(targets, standPose, profile, progress);
}

function placePushbackCrew(targets: CrewTargets, profile: AircraftProfile, tugRemainingM: number): void {
  placePeople(targets, targets.aircraft, profile);
  placeTarget(targets.tug, targets.aircraftNose, tugDistanceFromNoseGear(profile) + tugRemainingM, 0);
}

function placeArrivalCrew(targets: CrewTargets, profile: AircraftProfile, serviceTime: number): void {
  placeMarshal(targets, standPose, profile);
  const haveVehiclesLeft = serviceTime > AFTER_ARRIVAL.vehiclesNeededUntilS;
  if (haveVehiclesLeft) return;
  const { waiting, atWork, gone } = VEHICLE_PROGRESS;
  const isDrivingOff = serviceTime > AFTER_ARRIVAL.vehiclesDriveOff[0];
  const progress = isDrivingOff
    ? MathUtils.lerp(atWork, gone, shareOfDriveDone(serviceTime, AFTER_ARRIVAL.vehiclesDriveOff))
    : MathUtils.lerp(waiting, atWork, shareOfDriveDone(serviceTime, AFTER_ARRIVAL.vehiclesDriveUp));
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
      placePushbackCrew(
        targets,
        profile,
        TUG_APPROACH_M * (1 - shareOfDriveDone(serviceTime, BEFORE_DEPARTURE.tugDrivesUp)),
      );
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
    placeVehicles(targets, standPose, profile, VEHICLE_PROGRESS.waiting);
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
    const leavingState = role && actors[role];
    if (!leavingState) continue;
    const { opacity, retiring: mayDisappear } = leavingState;
    const target = targets[key];
    copyGroundPose(leavingState, target);
    target.leavingState = leavingState;
    target.isNeeded = opacity === 1 && !mayDisappear;
  }
}

/**
 * Returns for each vehicle and person of the crew where it must be at this moment of a flight, and whether the flight
 * needs it. To allocate nothing, pass targets to overwrite as `into`.
 */
export function crewTargets(
  state: SimulationState,
  profile: AircraftProfile,
  path: RunwayPath,
  into = createCrewTargets(),
): CrewTargets {
  const { position, yaw, service, groundDispatch: leavingCrew } = state;
  const aircraft = setGroundPose(into.aircraft, position[0], position[2], yaw);
  offsetPose(aircraft, serviceSpotsOf(profile).noseGearAheadM, 0, 0, into.aircraftNose);
  into.isTugCoupled = leavingCrew?.coupled ?? (service === 'hook' || service === 'pushback');
  for (const key of CREW_KEYS) {
    into[key].leavingState = undefined;
    into[key].isNeeded = false;
  }
  if (leavingCrew) placeLeavingCrew(into, leavingCrew);
  else placeWorkingCrew(into, state, profile, path);
  return into;
}
