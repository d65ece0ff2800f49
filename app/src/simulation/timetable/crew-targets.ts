import { MathUtils } from 'three';
import type { DispatchActorKey, DispatchActorState, GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import { serviceSpotsOf } from '../../ground/services/service-spots';
import { copyPose, headingTo, newPose, offsetPose, writePose } from '../../ground/vehicles/motion';
import type { RunwayPath } from './runway-paths';
import { PHASE, type SimulationState } from './simulation-state';
import { PUSHBACK_CREW, tugDistanceOf } from './timeline';

export const CREW_KEYS = ['tug', 'fuel', 'baggage', 'marshal', 'left', 'right'] as const;
export type CrewKey = (typeof CREW_KEYS)[number];

export type CrewTarget = GroundPose & {
  /** Whether the flight needs the member. Otherwise it stays hidden or leaves. */
  wanted: boolean;
  /** State of the member in a dispatch, if it takes part in one. */
  actor: DispatchActorState | undefined;
};

type CrewTargets = Record<CrewKey, CrewTarget> & {
  /** Pose of the aircraft from which the crew will leave. For an arrival, the pose at its stand. */
  aircraft: GroundPose;
  nose: GroundPose;
  /** Whether the tow bar is attached. */
  coupled: boolean;
};

/** Roles of the crew in a dispatch. `left` and `right` are the wing walkers as seen from in front of the aircraft. */
const DISPATCH_PARTS: Partial<Record<CrewKey, DispatchActorKey>> = {
  tug: 'tug',
  marshal: 'marshal',
  left: 'rightWing',
  right: 'wing',
};

// `baggageAt` and `fuelAt` are shares of the aircraft's length, ahead of its centre.
const SIDE = { baggageAt: 0.35, fuelAt: -0.1, beyondWingM: 5, laneM: 16 };
const TUG_COMES_M = 12;
const RELEASED_M = 16;
/** Values of `serviceTime`: start and end of each drive, and when the vehicles are sent away. */
const TIMES = { tugIn: [16, 24], loadedOut: [8, 16], arriveIn: [0, 12], arriveOut: [25, 42] } as const;
const LEAVE_S = { turnaround: 13, arrivalWork: 39 };

/** Moments of a departure at which crew members appear. */
export type Entrance = Pick<SimulationState, 'service' | 'serviceTime'>;
export const ENTRANCES = {
  turnaround: { service: 'turnaround', serviceTime: 0 },
  tug: { service: 'tugIn', serviceTime: TIMES.tugIn[0] },
} satisfies Record<string, Entrance>;

const COMING = new Set<string>([PHASE.approach, PHASE.rollout, PHASE.taxiIn]);
const GOING = new Set<string>([PHASE.taxiOut, PHASE.hold, PHASE.roll, PHASE.climb]);

const newTarget = (): CrewTarget => ({ ...newPose(), wanted: false, actor: undefined });

export const createCrewTargets = (): CrewTargets => ({
  ...(Object.fromEntries(CREW_KEYS.map((key) => [key, newTarget()])) as Record<CrewKey, CrewTarget>),
  aircraft: newPose(),
  nose: newPose(),
  coupled: false,
});

const driven = (t: number, times: readonly [number, number]): number => MathUtils.smoothstep(t, times[0], times[1]);

function put(target: CrewTarget, from: GroundPose, ahead: number, right: number, turn = Math.PI): void {
  offsetPose(from, ahead, right, turn, target);
  target.wanted = true;
}

function putMarshal({ marshal }: CrewTargets, from: GroundPose, { length }: AircraftExtent, further = 0): void {
  put(marshal, from, length / 2 + PUSHBACK_CREW.marshalOffset[0], PUSHBACK_CREW.marshalOffset[1] + further);
}

function putPeople(targets: CrewTargets, from: GroundPose, profile: AircraftExtent, further = 0): void {
  const ahead = PUSHBACK_CREW.wingFraction * profile.length;
  const aside = profile.span / 2 + PUSHBACK_CREW.wingOffset + further;
  putMarshal(targets, from, profile, further);
  put(targets.left, from, ahead, aside);
  put(targets.right, from, ahead, -aside);
}

/** `along` is −1 where the vehicles wait, 0 where they work and 1 where they have driven off. */
function putVehicles(
  { baggage, fuel }: CrewTargets,
  stand: GroundPose,
  { length, span }: AircraftExtent,
  along: number,
): void {
  const aside = span / 2 + SIDE.beyondWingM;
  put(baggage, stand, SIDE.baggageAt * length + along * SIDE.laneM, aside, 0);
  put(fuel, stand, SIDE.fuelAt * length - along * SIDE.laneM, -aside);
}

const stand = newPose();
const release = newPose();

/** Returns the pose at which a flight needs each member of its crew. */
export function crewTargets(
  { position, yaw, phase, service, serviceTime: t, groundDispatch }: SimulationState,
  profile: AircraftProfile,
  { parking, parkingYaw, departure }: RunwayPath,
  into = createCrewTargets(),
): CrewTargets {
  const aircraft = writePose(into.aircraft, position[0], position[2], yaw);
  offsetPose(aircraft, serviceSpotsOf(profile).noseGear, 0, 0, into.nose);
  into.coupled = groundDispatch?.coupled ?? (service === 'hook' || service === 'pushback');
  for (const key of CREW_KEYS) {
    const part = DISPATCH_PARTS[key];
    const actor = part && groundDispatch?.actors[part];
    into[key].actor = actor;
    into[key].wanted = actor !== undefined && actor.opacity === 1 && !actor.retiring;
    if (actor) copyPose(actor, into[key]);
  }
  if (groundDispatch) return into;

  writePose(stand, parking[0], parking[1], parkingYaw);
  if (service === 'turnaround') {
    putPeople(into, aircraft, profile);
    if (t <= LEAVE_S.turnaround) {
      putVehicles(into, stand, profile, driven(t, TIMES.loadedOut));
      into.right.wanted = false; // the fuel truck stands there
    }
  } else if (service === 'tugIn' || into.coupled) {
    putPeople(into, aircraft, profile);
    const toCome = service === 'tugIn' ? TUG_COMES_M * (1 - driven(t, TIMES.tugIn)) : 0;
    put(into.tug, into.nose, tugDistanceOf(profile) + toCome, 0);
  } else if (service === 'arrivalWork') {
    putMarshal(into, stand, profile);
    if (t <= LEAVE_S.arrivalWork)
      putVehicles(into, stand, profile, driven(t, TIMES.arriveIn) + driven(t, TIMES.arriveOut) - 1);
  } else if (COMING.has(phase)) {
    putVehicles(into, stand, profile, -1);
    if (service === 'marshal') putMarshal(into, stand, profile);
    copyPose(stand, aircraft); // where the waiting vehicles will serve it
  } else if (GOING.has(phase)) {
    const { a, b } = departure.segments[0];
    putPeople(into, writePose(release, a[0], a[1], headingTo(a, b)), profile, RELEASED_M);
  }
  return into;
}
