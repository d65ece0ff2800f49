import type { Object3D } from 'three';
import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import type { ArrivalPlan } from '../../aircraft/motion/runway/arrival-continuation';
import type { ObservationTrack } from '../../aircraft/motion/track/observed-aircraft';
import { flightCodeKey } from '../../flights/flight-codes';
import type { ScheduleRow } from '../../flights/schedule-payload';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { AircraftTags } from './actors';
import type { ServicePlan } from './turnaround';

/** An aircraft that may need ground services. Speeds are in km/h. */
export type ServicedAircraft = {
  object: Object3D;
  modelOccluded?: boolean;

  /**
   * Only set for a parked aircraft: one without position reports, which is shown at its gate because of the schedule.
   * `seconds` is the time until the departure, counted from `syncedAt`.
   */
  flight?: ScheduleRow & { key?: string; seconds?: number; isAnnouncedAsUpcoming?: boolean };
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

const flightKeysByRow = new WeakMap<ScheduleRow, readonly string[]>();
const NO_FLIGHT_KEYS: readonly string[] = [];

/**
 * Returns texts that identify a flight on its day: one for each of its flight codes. They are cached, because they are
 * needed in every frame.
 */
function flightKeysOf(row: ScheduleRow | null | undefined): readonly string[] {
  if (!row?.date) return NO_FLIGHT_KEYS;
  const knownKeys = flightKeysByRow.get(row);
  if (knownKeys) return knownKeys;
  const flightKeys = createFlightKeys(row);
  flightKeysByRow.set(row, flightKeys);
  return flightKeys;
}

const createFlightKeys = ({ airport = 'RCTP', date, kind, code, aliases = [] }: ScheduleRow): string[] =>
  [code, ...aliases].flatMap((text) => (text ? [[airport, date, kind, flightCodeKey(text)].join('|')] : []));

export function isSameServiceFlight(a: ScheduleRow | null | undefined, b: ScheduleRow | null | undefined): boolean {
  const flightKeysOfB = flightKeysOf(b);
  for (const flightKey of flightKeysOf(a)) if (flightKeysOfB.includes(flightKey)) return true;
  return false;
}

export const scheduleRowOf = ({
  flight,
  matchedService,
  arrivalCandidate,
}: ServicedAircraft): ScheduleRow | undefined => flight ?? matchedService ?? arrivalCandidate?.row;

export const standsOnGround = ({ renderState, on_ground, flight }: ServicedAircraft): boolean =>
  renderState?.ground ?? on_ground ?? flight !== undefined;

export const groundSpeedOf = ({ groundPlan, renderState, speed_kmh }: ServicedAircraft): number =>
  groundPlan?.speed ?? renderState?.speed ?? speed_kmh ?? 0;

/** Returns the tags for the vehicles and people that serve an aircraft. A tap on one of them selects the aircraft. */
export const aircraftTagsOf = ({ flight: parkedFlight, id: observedId = '' }: ServicedAircraft): AircraftTags =>
  parkedFlight ? { boardingKey: parkedFlight.key ?? '' } : { flightId: observedId };

/** Returns a key for the services at an aircraft. */
export const serviceKeyOf = ({ flight: parkedFlight, id: observedId }: ServicedAircraft): string =>
  parkedFlight ? `parked:${parkedFlight.key}` : `observed:${observedId}`;

/** The keys of all flights that the current call of `distinctServicedAircraft` has included already. */
const includedFlights = createReusableSet();

/**
 * Lists all visible aircraft, but each flight only once. An aircraft with position reports is preferred to one that is
 * only known from the schedule.
 */
export function distinctServicedAircraft<Aircraft extends ServicedAircraft>(
  allAircraft: readonly Aircraft[],
  into: Aircraft[] = [],
): Aircraft[] {
  includedFlights.clear();
  const observedCount = writeAircraftNotYetIncluded('observed', allAircraft, into, 0);
  const totalCount = writeAircraftNotYetIncluded('parked', allAircraft, into, observedCount);
  into.length = totalCount; // not emptied at the start, because the array would then allocate its memory again
  return into;
}

/**
 * Writes the visible aircraft of one kind into a list, from `startIndex` on. Leaves out the flights that are included
 * already. Returns the index after the last entry.
 */
function writeAircraftNotYetIncluded<Aircraft extends ServicedAircraft>(
  kind: 'observed' | 'parked',
  allAircraft: readonly Aircraft[],
  into: Aircraft[],
  startIndex: number,
): number {
  let nextIndex = startIndex;
  for (const aircraft of allAircraft) {
    const kindOfAircraft = isParked(aircraft) ? 'parked' : 'observed';
    if (kindOfAircraft !== kind || !isShown(aircraft)) continue;
    const flightKeys = flightKeysOf(scheduleRowOf(aircraft));
    if (isAnyIncluded(flightKeys)) continue;
    for (const flightKey of flightKeys) includedFlights.add(flightKey);
    into[nextIndex] = aircraft;
    nextIndex++;
  }
  return nextIndex;
}

function isAnyIncluded(flightKeys: readonly string[]): boolean {
  for (const flightKey of flightKeys) if (includedFlights.has(flightKey)) return true;
  return false;
}

/** Whether an aircraft has no position reports, and is shown at its gate because of the schedule. */
export const isParked = ({ flight: parkedFlight }: ServicedAircraft): boolean => parkedFlight !== undefined;

function isShown(aircraft: ServicedAircraft): boolean {
  const { object, modelOccluded } = aircraft;
  const isHiddenByUser = isParked(aircraft) && object.parent?.visible === false;
  return object.visible && !modelOccluded && !isHiddenByUser;
}

/**
 * Creates a set of texts that can be cleared and filled again in every frame. Unlike a `Set`, it then allocates no
 * memory, because it keeps the texts and only remembers in which round they were added.
 */
function createReusableSet() {
  const roundOf = new Map<string, number>();
  const maxSize = 4096;
  let round = 0;
  return {
    clear(): void {
      round++;
      if (roundOf.size > maxSize) roundOf.clear();
    },
    has: (text: string): boolean => roundOf.get(text) === round,
    add(text: string): void {
      roundOf.set(text, round);
    },
  };
}
