import type { GuidanceContext } from '../../journeys/guidance/state';
import type { JourneyCapabilities } from '../../journeys/routes/journey-responses';
import { type JourneyOrigin, nearbyPlaces } from '../../journeys/routes/places';
import { isTimingStale, type TransitItinerary, type TransportMeta } from '../../journeys/transit/responses';
import { airportStationForTerminal, stripStationSystem } from '../../journeys/transit/stations';
import type { Availability } from '../map/map-types';
import type { PlannerState, RailPlannerContext, ValidatedField } from './planner-types';

/** Functions that answer questions about the planned trip, for example where it ends. */

/** Returns a key for the settings of a trip. The planned routes are valid as long as the key stays the same. */
export function contextKeyOf(context: RailPlannerContext): string {
  const { airport, terminal, mode, simplifyStations, mapFirst, flight } = context;
  const { travelDate, travelTime, timeMode, immediateDeparture } = context;
  const tripSettings = [airport, terminal, mode, simplifyStations === true, mapFirst, flight];
  const timeSettings = [travelDate, travelTime, timeMode, immediateDeparture];
  return JSON.stringify([...tripSettings, ...timeSettings]);
}

/** Returns the key under which the user's input for a trip is saved. It stays the same when only the time changes. */
export const savedInputKeyOf = ({ airport, mode, simplifyStations, flight }: RailPlannerContext): string =>
  JSON.stringify([airport, mode, simplifyStations, flight]);

export const isTripToAirport = (context: RailPlannerContext): boolean => context.mode === 'to';

/** Whether the trip is so near in time that the current departures apply to it. */
export const usesCurrentDepartures = ({ referenceOnly }: RailPlannerContext): boolean => !referenceOnly;

/**
 * Whether the server can plan the trip with several means of public transport. It only plans trips that go to the
 * airport and start now.
 */
export function canPlanMixedTrip(
  context: RailPlannerContext,
  capabilities: JourneyCapabilities | null | undefined,
): boolean {
  const { airport, timeMode, immediateDeparture, referenceOnly, journeyDestination } = context;
  const departsNow = timeMode !== 'arrive' && immediateDeparture !== false;
  if (!isTripToAirport(context) || !departsNow || referenceOnly || !journeyDestination) return false;
  return capabilities?.airports.includes(airport) === true;
}

const isAirportStation = ({ catalog }: PlannerState, id: string): boolean =>
  catalog?.airport_stations.some((station) => station.id === id) === true;

/** Returns the id of the station at the chosen terminal. Empty if there is none. */
export function airportStationIdOf({ airport, terminal }: RailPlannerContext, state: PlannerState): string {
  const id = airportStationForTerminal(airport, terminal);
  return isAirportStation(state, id) ? id : '';
}

/** Returns the id of the station where the trip ends. Empty if the user has not chosen it yet. */
export const destinationStationIdOf = (context: RailPlannerContext, state: PlannerState): string =>
  isTripToAirport(context) ? airportStationIdOf(context, state) : state.destination;

/**
 * Whether a trip can be planned from the chosen boarding station. Trips from the airport must start at one of the
 * airport's own stations, unless the server's data has the capability `current_station_origin`.
 */
export function canPlanFromBoardingStation(context: RailPlannerContext, state: PlannerState): boolean {
  const canStartAnywhere = isTripToAirport(context) || state.catalog?.capabilities?.current_station_origin === true;
  return canStartAnywhere || isAirportStation(state, state.boarding);
}

export const findStation = ({ catalog }: PlannerState, id: string | undefined) =>
  catalog?.stations.find((station) => station.id === id);

/**
 * Returns the id of the station that the user chose as origin, or else of the station nearest to the origin. Empty if
 * no station is near.
 */
export function findStationIdForOrigin(state: PlannerState, origin: JourneyOrigin | null): string {
  const chosenStation = origin?.kind === 'place' ? findStation(state, origin.stationId) : undefined;
  const [nearestStation] = nearbyPlaces(state.catalog?.stations ?? [], origin);
  const station = chosenStation ?? nearestStation;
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
): { message: string; field: ValidatedField } | null {
  const destination = destinationStationIdOf(context, state);
  if (!state.boarding && origin) return { message: '出發地附近沒有捷運站，請選擇上車站。', field: 'boarding' };
  if (!state.boarding) return { message: '請使用目前位置，或搜尋出發車站。', field: 'boarding' };
  if (!destination && isTripToAirport(context) && !context.terminal)
    return { message: '請先選擇航廈。', field: 'terminal' };
  if (!destination) return { message: '請選擇目的站。', field: 'destination' };
  if (destination === state.boarding) return { message: '上車站與目的站請選擇不同車站。', field: 'destination' };
  if (!canPlanFromBoardingStation(context, state))
    return { message: '本站目前無法規劃路線，可查看下一班車或選擇其他上車站。', field: 'boarding' };
  return null;
}

type TimingFields = { transport_meta?: TransportMeta; server_time?: number };

/** Adds the availability of the server's data: 'offline' if it came from the cache, 'stale' if it is outdated. */
export function withAvailability<Data extends object>(
  data: Data & TimingFields,
  { offline }: PlannerState,
): { data: Data; availability: Availability } {
  if (offline) return { data, availability: 'offline' };
  const isStale = isTimingStale(data.transport_meta, data.server_time);
  return { data, availability: isStale ? 'stale' : 'available' };
}

/** Returns what the guidance must know to guide the user along one of the planned routes. */
export function guidanceContextOf(
  context: RailPlannerContext,
  state: PlannerState,
  itinerary: TransitItinerary,
): GuidanceContext {
  const { origin, destination, context_kind, server_time, transport_meta, snapshot_id } = state.plan!;
  const stationName = (id: string) => findStation(state, id)?.name ?? stripStationSystem(id);
  return {
    ...context,
    // "current_leg" is the server's word for a trip away from the airport that does not begin at the airport's station
    currentLeg: context_kind === 'current_leg',
    origin,
    destination,
    originName: stationName(origin),
    destinationName: stationName(destination),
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
