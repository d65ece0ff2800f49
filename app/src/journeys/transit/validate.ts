/*
 * Turns an untyped server response into a typed payload, or throws an error with a text for the
 * user. Data passes through two stages: the assert functions reject a whole response whose
 * airport, request, station ids or leg order do not fit, and then the readers keep the known
 * fields that have the right type. This order matters, because the reading stage uses casts and
 * non-null assertions that rest on the checks before it. Departures and status skip the second
 * stage and are returned as they came.
 */
import {
  asRecord,
  either,
  type FieldReaders,
  type Fields,
  flag,
  isArrayWithLength,
  listOf,
  number,
  recordOf,
  text,
} from '../../core/readers';
import type {
  LegGeometry,
  ServiceFields,
  TransitItinerary,
  TransitKind,
  TransitLeg,
  TransitPattern,
  TransitPayloads,
  TransitPlan,
  TransitStation,
} from './responses';
import { airportMetroStations, isAirportSystemStation, isStationId, metroGuidanceAirports } from './stations';

/**
 * Upper limits on list lengths. The lower limit passed beside them is 0 for stations and
 * itineraries, so that an empty result is acceptable, but 1 for legs.
 */
const MAX = { stations: 1500, itineraries: 20, legs: 30 };

/** Accepts any array. Its entries are checked where they are used, because some uses tolerate invalid ones. */
const asList = <Item>(value: unknown) => (Array.isArray(value) ? (value as Item[]) : undefined);

const readStop = recordOf<TransitStation>({
  id: text,
  name: text,
  english: text,
  latitude: number,
  longitude: number,
});

const readPattern = recordOf<TransitPattern>({
  id: text,
  system: text,
  line: text,
  route_id: text,
  direction: either<number, string>(number, text),
  destination: text,
  service_type: text<NonNullable<TransitPattern['service_type']>>,
  stations: listOf(text),
});

const readStops = listOf(readStop);

/** Leaves out patterns without an id or stations. */
const readPatterns = listOf((value) => {
  // The id is tested for truth, so an empty one drops the pattern. An empty array of stations is
  // truthy and passes this test.
  const pattern = readPattern(value);
  return pattern?.id && pattern.stations ? pattern : undefined;
});

/**
 * These readers are also spread into `readLeg`, so a change here affects the legs of plans too.
 */
export const serviceReaders: FieldReaders<ServiceFields> = {
  mode: text,
  system: text,
  operator: recordOf<NonNullable<ServiceFields['operator']>>({ id: text, name: text }),
  line: text,
  route_id: text,
  pattern_id: text,
  service_type: text,
  line_name: text,
  route_label: text,
  route_number: text,
  headsign: text,
  destination: text,
};

/**
 * `mode` must follow the spread, which brings a reader with a wider type for it. The narrower type
 * exists for the compiler only; `assertItinerary` has compared the value with 'rail' and
 * 'transfer' before this reader runs. It has also checked the ids in `stations` for rail legs, but
 * not for transfers.
 */
const readLeg = recordOf<TransitLeg>({
  ...serviceReaders,
  mode: text<TransitLeg['mode']>,
  id: text,
  boarding_station: text,
  alighting_station: text,
  boarding_name: text,
  alighting_name: text,
  stations: asList<string>,
  stops: readStops,
  train_type: either<string, number>(text, number),
  description: text,
  travel_seconds: number,
  estimated_arrival_at: number,
  remaining_stops: number,
  geometry: recordOf<LegGeometry>({
    id: text,
    crs: text,
    axis_order: text,
    coordinates: asList,
    stop_distances: listOf(recordOf<LegGeometry['stop_distances'][number]>({ station: text, distance_m: number })),
    length_m: number,
    gps_eligible: flag,
    valid_until: number,
    verified: flag,
    boarding_distance_m: number,
  }),
});

/**
 * Leaves out `id` and `legs`, which `readPlan` adds itself: the id is already checked, and the
 * legs need their own reader.
 */
const readItineraryFields = recordOf<Omit<TransitItinerary, 'id' | 'legs'>>({
  transfers: number,
  estimated_arrival_at: number,
  estimated_arrival_window: listOf(number),
});

type TransitQuery = Readonly<Record<string, string | undefined>>;

/**
 * The `asserts` return type narrows the checked values in the code after a call, which is why
 * `assertPlan` can loop over `itineraries` without a cast.
 */
function assert(condition: boolean, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

/**
 * An airport without an entry in the table would cause a TypeError here, so this must run after
 * `validateTransitPayload` has checked the airport. An id that is not a string matches nothing.
 */
const isAirportStation = (airport: string, id: unknown): boolean =>
  airportMetroStations[airport]!.includes(id as string);

/**
 * Checks a response and returns it. Throws an error with a text for the user if it is invalid or does not match the
 * request.
 */
export function validateTransitPayload<Kind extends TransitKind>(
  payload: unknown,
  airport: string,
  kind: Kind,
  request: TransitQuery = {},
): TransitPayloads[Kind] {
  const response = asRecord(payload);
  const needsSnapshotId = kind !== 'status' && kind !== 'departures';
  // The comparisons are strict: a `schema_version` of '1' as a string fails.
  assert(
    metroGuidanceAirports.includes(airport) &&
      response.schema_version === 1 &&
      response.airport === airport &&
      (!needsSnapshotId || typeof response.snapshot_id === 'string'),
    '交通資料格式或機場不符',
  );
  // The compiler cannot connect `kind` with the type that each case returns. Whoever changes a
  // case must make sure that it still fits `TransitPayloads`.
  return readPayload(response, airport, kind, request) as TransitPayloads[Kind];
}

function readPayload(response: Fields, airport: string, kind: TransitKind, request: TransitQuery): unknown {
  switch (kind) {
    case 'catalog':
      assertStations(response);
      assertAirportStations(response, airport);
      // Stations are required and were checked above, while missing patterns become an empty list.
      // The spread keeps the other fields of the response unchecked.
      return { ...response, stations: readStops(response.stations), patterns: readPatterns(response.patterns) ?? [] };
    case 'stations':
      assertStations(response);
      return { ...response, stations: readStops(response.stations) };
    case 'departures':
      assertDepartures(response, request);
      return response;
    case 'plan':
      assertPlan(response, airport, request);
      return readPlan(response as TransitPlan);
    case 'status':
      return response;
  }
}

/**
 * Removes invalid optional fields from the legs of a plan. The guidance uses the same plan for hours, and an invalid
 * field would make each of its updates fail.
 */
function readPlan(plan: TransitPlan): TransitPlan {
  const readLegWithAllStops = (rawLeg: TransitLeg): TransitLeg => {
    // The reader gets an object here, because `assertItinerary` has already found a valid `mode`
    // in the leg.
    const leg = readLeg(rawLeg)!;
    const { stations, stops } = leg;
    if (leg.mode !== 'rail' || !stations || !stops) return leg;
    // Stops are looked up by the index of their station. A station without a valid stop gets one with an empty name.
    const stopOfEachStation = stations.map((id) => stops.find((stop) => stop.id === id) ?? { id, name: '' });
    // With stations A, B, C and stops C, A, the result is A, a nameless B, C. Index 1 then means B
    // in both lists.
    return { ...leg, stops: stopOfEachStation };
  };
  const readItineraryWithLegs = (rawItinerary: TransitItinerary) => ({
    ...readItineraryFields(rawItinerary),
    id: rawItinerary.id,
    legs: rawItinerary.legs.map(readLegWithAllStops),
  });
  return { ...plan, itineraries: plan.itineraries.map(readItineraryWithLegs) };
}

function assertStations({ stations }: Fields): void {
  // One bad station rejects the whole response, whereas a bad pattern is just left out.
  const isStation = ({ id, name }: Fields) => isStationId(id) && text(name) !== undefined;
  assert(isArrayWithLength(stations, 0, MAX.stations) && stations.map(asRecord).every(isStation), '車站資料不完整');
}

function assertAirportStations({ airport_stations: stations }: Fields, airport: string): void {
  // An empty list passes, because `every` is true for it. A single id from outside the airport's
  // list fails.
  const areValid = Array.isArray(stations) && stations.every((one) => isAirportStation(airport, asRecord(one).id));
  assert(areValid, '機場站資料不符');
}

/**
 * `?? undefined` makes null in the response equal to a parameter that was not sent. For example,
 * `alighting: null` matches a request without `alighting`, but not one with a station. Values are
 * compared strictly, so the number 5 does not match '5'.
 */
const matchesRequest = (response: Fields, request: TransitQuery, keys: readonly string[]): boolean =>
  keys.every((key) => (response[key] ?? undefined) === request[key]);

function assertDepartures(response: Fields, request: TransitQuery): void {
  // Both lists must exist but may be empty. Their entries are not checked here.
  assert(
    matchesRequest(response, request, ['pattern_id', 'station', 'alighting']) &&
      Array.isArray(response.next_departures) &&
      Array.isArray(response.live_arrivals),
    '候車資訊與所選路段不符',
  );
}

function assertPlan(response: Fields, airport: string, request: TransitQuery): void {
  const { mode, origin = '', destination = '' } = request;
  const { itineraries } = response;
  assert(
    matchesRequest(response, request, ['mode', 'origin', 'destination']) &&
      isArrayWithLength(itineraries, 0, MAX.itineraries),
    '規劃結果與所選行程不符',
  );
  // With mode 'to' the trip must end at the airport. Any other mode is treated as a trip that
  // starts there.
  const airportEnd = mode === 'to' ? destination : origin;
  assert(isAirportStation(airport, airportEnd) || isForRestOfTrip(response, airport, request), '所選行程未連接機場站');
  // A plan without itineraries is valid: the loop then has nothing to check.
  for (const itinerary of itineraries) assertItinerary(asRecord(itinerary), origin, destination);
}

/**
 * Whether the traveller has already left the airport, and the plan is for the rest of the trip, from their current
 * station. The server marks such plans, which need not contain an airport station.
 */
function isForRestOfTrip(response: Fields, airport: string, request: TransitQuery): boolean {
  const { mode, origin = '', destination = '' } = request;
  const isLeavingAirport = mode === 'from';
  const isOnAirportMetros = [origin, destination].every((id) => isAirportSystemStation(airport, id));
  // `origin_is_airport` must be exactly false. A response that lacks the field does not count as
  // marked.
  const isMarkedAsCurrentLeg = response.context_kind === 'current_leg' && response.origin_is_airport === false;
  return isLeavingAirport && isStationId(origin) && isOnAirportMetros && isMarkedAsCurrentLeg;
}

/**
 * For a leg from A to C, the list A, B, C passes and A, B fails. An empty list fails too, since
 * its first entry is undefined and `from` is a valid id by then.
 */
const isStationListBetween = (stations: unknown, from: string, to: string): boolean =>
  Array.isArray(stations) && stations.every(isStationId) && stations[0] === from && stations.at(-1) === to;

function assertItinerary(itinerary: Fields, origin: string, destination: string): void {
  assert(typeof itinerary.id === 'string' && isArrayWithLength(itinerary.legs, 1, MAX.legs), '行程分段不完整');
  const legs = itinerary.legs.map(asRecord);
  assert(legs[0]!.boarding_station === origin && legs.at(-1)!.alighting_station === destination, '行程端點不符');
  // Follows the traveller from leg to leg. With origin A and the legs A to B and B to C, it is A,
  // then B, then C. A second leg that starts at D would differ from B and throw.
  let currentStation: unknown = origin;
  for (const { mode, boarding_station: from, alighting_station: to, stations } of legs) {
    assert(
      (mode === 'rail' || mode === 'transfer') && isStationId(from) && isStationId(to) && from === currentStation,
      '行程分段不連通',
    );
    // A transfer needs no list of stations, just valid ends that connect.
    if (mode === 'rail') assert(isStationListBetween(stations, from, to), '停靠站序不符');
    currentStation = to;
  }
}
