import type { GuidanceContext } from '../../journeys/guidance/state';
import type { JourneyCapabilities } from '../../journeys/routes/journey-responses';
import { type JourneyOrigin, nearbyPlaces } from '../../journeys/routes/places';
import { isTimingStale, type TransitItinerary } from '../../journeys/transit/responses';
import { airportStationForTerminal, stripStationSystem } from '../../journeys/transit/stations';
import type { Availability } from '../map/map-types';
import type { PlannerState, RailPlannerContext } from './planner-types';

/** Functions that answer questions about the planned trip, for example where it ends. */

/** Returns a key for the settings of a trip. The planned routes are valid as long as the key stays the same. */
export function contextKeyOf(context: RailPlannerContext): string {
  const { airport, terminal, mode, simplifyStations, mapFirst, flight } = context;
  const { travelDate, travelTime, timeMode, immediateDeparture } = context;
  const tripSettings = [airport, terminal, mode, simplifyStations === true, mapFirst, flight];
  const timeSettings = [travelDate, travelTime, timeMode, immediateDeparture];
  return JSON.stringify([...tripSettings, ...timeSettings]);
}

/** Returns the key under which the user's choices are saved. */
export const choicesKeyOf = ({ airport, mode, simplifyStations, flight }: RailPlannerContext): string =>
  JSON.stringify([airport, mode, simplifyStations, flight]);

/**
 * Whether the server can plan a journey with all kinds of public transport. It only plans journeys that go to the
 * airport and start now.
 */
export function offersJourneys(
  { airport, mode, timeMode, immediateDeparture, referenceOnly, journeyDestination }: RailPlannerContext,
  capabilities: JourneyCapabilities | null | undefined,
): boolean {
  const departsNow = timeMode !== 'arrive' && immediateDeparture !== false && !referenceOnly;
  return (
    mode === 'to' && departsNow && Boolean(journeyDestination) && capabilities?.airports.includes(airport) === true
  );
}

const isAtAirport = ({ catalog }: PlannerState, id: string): boolean =>
  catalog?.airport_stations.some((station) => station.id === id) === true;

export function airportStationOf({ airport, terminal }: RailPlannerContext, state: PlannerState): string {
  const id = airportStationForTerminal(airport, terminal);
  return isAtAirport(state, id) ? id : '';
}

export const destinationOf = (context: RailPlannerContext, state: PlannerState): string =>
  context.mode === 'from' ? state.destination : airportStationOf(context, state);

export const canPlanFromHere = ({ mode }: RailPlannerContext, state: PlannerState): boolean =>
  mode === 'to' || isAtAirport(state, state.boarding) || state.catalog?.capabilities?.current_station_origin === true;

export const findStation = ({ catalog }: PlannerState, id: string | undefined) =>
  catalog?.stations.find((station) => station.id === id);

/**
 * Returns the id of the station that the user chose as origin, or else of the station nearest to the origin. Empty if
 * no station is near.
 */
export function findStationForOrigin(state: PlannerState, origin: JourneyOrigin | null): string {
  const chosenStation = findStation(state, origin?.kind === 'place' ? origin.stationId : undefined);
  const station = chosenStation ?? nearbyPlaces(state.catalog?.stations ?? [], origin)[0];
  return station?.id ?? '';
}

/**
 * Returns the message that tells the user what is missing for the planning, and the field to correct. Returns null if
 * nothing is missing.
 */
export function findPlanningObstacle(
  context: RailPlannerContext,
  state: PlannerState,
  origin: JourneyOrigin | null,
): PlannerState['validation'] {
  const destination = destinationOf(context, state);
  if (!state.boarding && origin) return { message: '出發地附近沒有捷運站，請選擇上車站。', field: 'boarding' };
  if (!state.boarding) return { message: '請使用目前位置，或搜尋出發車站。', field: 'boarding' };
  if (!destination && context.mode === 'to' && !context.terminal)
    return { message: '請先選擇航廈。', field: 'terminal' };
  if (!destination) return { message: '請選擇目的站。', field: 'destination' };
  if (destination === state.boarding) return { message: '上車站與目的站請選擇不同車站。', field: 'destination' };
  if (canPlanFromHere(context, state)) return null;
  return { message: '本站目前無法規劃路線，可查看下一班車或選擇其他上車站。', field: 'boarding' };
}

export function withAvailability<Data extends object>(
  data: Data,
  { offline }: PlannerState,
): { data: Data; availability: Availability } {
  type TimingFields = Pick<NonNullable<PlannerState['plan']>, 'transport_meta' | 'server_time'>;
  const { transport_meta, server_time } = data as TimingFields;
  const onlineAvailability = isTimingStale(transport_meta, server_time) ? 'stale' : 'available';
  return { data, availability: offline ? 'offline' : onlineAvailability };
}

export function guidanceContextOf(
  context: RailPlannerContext,
  state: PlannerState,
  itinerary: TransitItinerary,
): GuidanceContext {
  const { origin, destination, context_kind, server_time, transport_meta, snapshot_id } = state.plan!;
  const nameOf = (id: string) => findStation(state, id)?.name ?? stripStationSystem(id);
  const isOnlyForCurrentLeg = context_kind === 'current_leg';
  return {
    ...context,
    currentLeg: isOnlyForCurrentLeg,
    origin,
    destination,
    originName: nameOf(origin),
    destinationName: nameOf(destination),
    itinerary,
    offline: state.offline,
    sourceTime: server_time,
    transportMeta: transport_meta,
    snapshotId: snapshot_id,
  };
}

/**
 * Returns a message for the user. Only the app's own errors have a suitable message. For all other errors, returns
 * `fallback`.
 */
export const messageOf = (error: unknown, fallback = '交通服務暫時無法更新'): string =>
  error instanceof Error && error.name === 'Error' ? error.message : fallback;
