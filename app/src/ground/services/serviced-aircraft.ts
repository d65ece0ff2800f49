import type { Object3D } from 'three';
import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import type { ArrivalPlan } from '../../aircraft/motion/runway/arrival-continuation';
import type { ObservationTrack } from '../../aircraft/motion/track/observed-aircraft';
import { flightCodeKey } from '../../flights/flight-codes';
import type { ScheduleRow } from '../../flights/schedule-payload';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { OwnerTags } from './actors';
import type { ServicePlan } from './turnaround';

/**
 * An aircraft that may need ground services. If it is only known from the schedule, it has a `flight`. Speeds are in
 * km/h.
 */
export type ServicedAircraft = {
  object: Object3D;
  modelOccluded?: boolean;

  /** `seconds` is the time until the departure, counted from `syncedAt`. */
  flight?: ScheduleRow & { key?: string; seconds?: number; isAwaited?: boolean };
  syncedAt?: number;
  groundPlan?: ServicePlan & { speed?: number };
  groundHold?: boolean;
  departurePlan?: Pick<ArrivalPlan, 'stations' | 'length' | 'distance' | 'speed'> | null;

  id?: string;
  on_ground?: boolean | null;
  speed_kmh?: number | null;
  history?: ObservationTrack['history'];
  matchedService?: ScheduleRow;
  arrivalCandidate?: { row?: ScheduleRow; gate?: SceneFeature | null } | null;
  serviceGate?: SceneFeature;
  arrivalPlan?: Pick<ArrivalPlan, 'layout' | 'stations' | 'length' | 'distance' | 'speed' | 'parkedAt'> | null;
  renderState?: Partial<
    Pick<AircraftPose, 'ground' | 'speed' | 'phase' | 'modelLanding' | 'inferredArrival' | 'reanchored' | 'reverse'>
  > &
    Pick<ServicePlan, 'groundDispatch'>;
};

const identities = new WeakMap<ScheduleRow, readonly string[]>();
const NO_IDENTITY: readonly string[] = [];

/**
 * Returns texts that identify a flight on its day: one for each of its flight codes. They are cached, because they are
 * needed in every frame.
 */
function identitiesOf(row: ScheduleRow | null | undefined): readonly string[] {
  if (!row?.date) return NO_IDENTITY;
  let names = identities.get(row);
  if (!names) identities.set(row, (names = listIdentities(row)));
  return names;
}

const listIdentities = ({ airport = 'RCTP', date, kind, code, aliases = [] }: ScheduleRow): string[] =>
  [code, ...aliases].flatMap((text) => (text ? [[airport, date, kind, flightCodeKey(text)].join('|')] : []));

export function isSameServiceFlight(a: ScheduleRow | null | undefined, b: ScheduleRow | null | undefined): boolean {
  const others = identitiesOf(b);
  for (const name of identitiesOf(a)) if (others.includes(name)) return true;
  return false;
}

export const serviceRowOf = ({ flight, matchedService, arrivalCandidate }: ServicedAircraft): ScheduleRow | undefined =>
  flight ?? matchedService ?? arrivalCandidate?.row;

export const standsOnGround = ({ renderState, on_ground, flight }: ServicedAircraft): boolean =>
  renderState?.ground ?? on_ground ?? flight !== undefined;

export const groundSpeedOf = ({ groundPlan, renderState, speed_kmh }: ServicedAircraft): number =>
  groundPlan?.speed ?? renderState?.speed ?? speed_kmh ?? 0;

export const ownerTagsOf = ({ flight: parkedFlight, id: observedId = '' }: ServicedAircraft): OwnerTags =>
  parkedFlight ? { boardingKey: parkedFlight.key ?? '' } : { flightId: observedId };

export const serviceKeyOf = ({ flight: parkedFlight, id: observedId }: ServicedAircraft): string =>
  parkedFlight ? `parked:${parkedFlight.key}` : `observed:${observedId}`;

/** For each flight, the number of the last call of `distinctServicedAircraft` that has listed it. */
const lastListedInCall = new Map<string, number>();
const MAX_REMEMBERED = 4096;
let callCount = 0;

/**
 * Lists all visible aircraft, but each flight only once. An aircraft with position reports is preferred to one from the
 * schedule.
 */
export function distinctServicedAircraft<Aircraft extends ServicedAircraft>(
  allAircraft: readonly Aircraft[],
  into: Aircraft[] = [],
): Aircraft[] {
  if (lastListedInCall.size > MAX_REMEMBERED) lastListedInCall.clear();
  callCount++;
  const reportedCount = listNewFlights(allAircraft, 'reported', into, 0);
  into.length = listNewFlights(allAircraft, 'parked', into, reportedCount);
  return into;
}

/**
 * Writes the reported or the parked aircraft to a list, from `index` on. Skips hidden ones, and flights that are listed
 * already. Returns the index after the last one.
 */
function listNewFlights<Aircraft extends ServicedAircraft>(
  allAircraft: readonly Aircraft[],
  group: 'reported' | 'parked',
  into: Aircraft[],
  index: number,
): number {
  let nextIndex = index;
  for (const aircraft of allAircraft) {
    const isInGroup = Boolean(aircraft.flight) === (group === 'parked');
    if (isInGroup && isShown(aircraft) && markFlightAsListed(aircraft)) into[nextIndex++] = aircraft;
  }
  return nextIndex;
}

function isShown({ object, flight: parkedFlight, modelOccluded }: ServicedAircraft): boolean {
  const isHiddenByUser = parkedFlight !== undefined && object.parent?.visible === false;
  return object.visible && !modelOccluded && !isHiddenByUser;
}

/** Remembers that a flight has been listed in this call. Returns false if it was already listed. */
function markFlightAsListed(aircraft: ServicedAircraft): boolean {
  const names = identitiesOf(serviceRowOf(aircraft));
  for (const name of names) if (lastListedInCall.get(name) === callCount) return false;
  for (const name of names) lastListedInCall.set(name, callCount);
  return true;
}
