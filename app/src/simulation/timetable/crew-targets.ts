import { MathUtils } from 'three';
import type { DispatchActorKey, DispatchActorState, GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import { serviceSpotsOf } from '../../ground/services/service-spots';
import { copyGroundPose, createGroundPose, offsetPose, setGroundPose, yawTowards } from '../../ground/vehicles/motion';
import type { RunwayPath } from './runway-paths';
import { PHASE, type SimulationState } from './simulation-state';
import { PUSHBACK_CREW, tugDistanceOf } from './timeline';

export const CREW_KEYS = ['tug', 'fuel', 'baggage', 'marshal', 'left', 'right'] as const;
export type CrewKey = (typeof CREW_KEYS)[number];

export type CrewTarget = GroundPose & {
  /** False: the member has no business here, or has to leave. */
  wanted: boolean;
  /** The part that it plays in a dispatch. */
  actor: DispatchActorState | undefined;
};

type CrewTargets = Record<CrewKey, CrewTarget> & {
  /** The aircraft that they will have to leave: as it stands, or for one still to come as it will. */
  aircraft: GroundPose;
  nose: GroundPose;
  /** The tow bar is on. */
  coupled: boolean;
};

const DISPATCH_PARTS: Partial<Record<CrewKey, DispatchActorKey>> = {
  tug: 'tug',
  marshal: 'marshal',
  left: 'rightWing',
  right: 'wing',
};

// Shares of the aircraft's length ahead of its middle, and metres.
const SIDE = { baggageAt: 0.35, fuelAt: -0.1, beyondWingM: 5, laneM: 16 };
const TUG_COMES_M = 12;
const RELEASED_M = 16;
/** Seconds of a service: a drive from and to, and when the vehicles are sent away. */
const TIMES = { tugIn: [16, 24], loadedOut: [8, 16], arriveIn: [0, 12], arriveOut: [25, 42] } as const;
const LEAVE_S = { turnaround: 13, arrivalWork: 39 };

/** The moments of a departure at which members come into view. */
export type Entrance = Pick<SimulationState, 'service' | 'serviceTime'>;
export const ENTRANCES = {
  turnaround: { service: 'turnaround', serviceTime: 0 },
  tug: { service: 'tugIn', serviceTime: TIMES.tugIn[0] },
} satisfies Record<string, Entrance>;

const COMING = new Set<string>([PHASE.approach, PHASE.rollout, PHASE.taxiIn]);
const GOING = new Set<string>([PHASE.taxiOut, PHASE.hold, PHASE.roll, PHASE.climb]);

const newTarget = (): CrewTarget => ({ ...createGroundPose(), wanted: false, actor: undefined });

export const createCrewTargets = (): CrewTargets => ({
  ...(Object.fromEntries(CREW_KEYS.map((key) => [key, newTarget()])) as Record<CrewKey, CrewTarget>),
  aircraft: createGroundPose(),
  nose: createGroundPose(),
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

/** `along`: from −1, where they wait, through their working spots to 1, where they have driven off. */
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

const stand = createGroundPose();
const release = createGroundPose();

/** Where a flight needs each member of its crew now. */
export function crewTargets(
  { position, yaw, phase, service, serviceTime: t, groundDispatch }: SimulationState,
  profile: AircraftProfile,
  { parking, parkingYaw, departure }: RunwayPath,
  into = createCrewTargets(),
): CrewTargets {
  const aircraft = setGroundPose(into.aircraft, position[0], position[2], yaw);
  offsetPose(aircraft, serviceSpotsOf(profile).noseGear, 0, 0, into.nose);
  into.coupled = groundDispatch?.coupled ?? (service === 'hook' || service === 'pushback');
  for (const key of CREW_KEYS) {
    const part = DISPATCH_PARTS[key];
    const actor = part && groundDispatch?.actors[part];
    into[key].actor = actor;
    into[key].wanted = actor !== undefined && actor.opacity === 1 && !actor.retiring;
    if (actor) copyGroundPose(actor, into[key]);
  }
  if (groundDispatch) return into;

  setGroundPose(stand, parking[0], parking[1], parkingYaw);
  if (service === 'turnaround') {
    putPeople(into, aircraft, profile);
    if (t <= LEAVE_S.turnaround) {
      putVehicles(into, stand, profile, driven(t, TIMES.loadedOut));
      into.right.wanted = false; // the fuel truck stands in that place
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
    copyGroundPose(stand, aircraft); // they wait for it there
  } else if (GOING.has(phase)) {
    const { a, b } = departure.segments[0];
    putPeople(into, setGroundPose(release, a[0], a[1], yawTowards(a, b)), profile, RELEASED_M);
  }
  return into;
}
