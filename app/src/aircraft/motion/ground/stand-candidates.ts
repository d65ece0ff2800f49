/*
 * Picks and orders parking stands for a flight by rules specific to each airport. Both sets of
 * rules first settle whether the flight is domestic or international and return nothing if they
 * can't. They then filter the stands and pass the rest to `sortStands` with a list of ranks, where
 * an earlier rank outweighs all later ones. Songshan filters by route, gate and type lists,
 * whereas Kaohsiung filters by aircraft size and uses the route only for ordering.
 */
import { distance } from '../../../core/plan';
import type { RouteType, ScheduleRow } from '../../../flights/schedule-payload';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import { aircraftFamilyOf, isDomesticFlight } from '../../types/families';
import { aircraftProfileFor } from '../../types/profiles';

type StandAirport = Pick<AirportSceneData, 'features' | 'bridges' | 'stand_compatibility'> & {
  meta: Pick<AirportSceneData['meta'], 'icao'>;
};
type FlightRow = Pick<
  ScheduleRow,
  'route_type' | 'terminal' | 'gate' | 'parking_stand' | 'lounge' | 'model' | 'models' | 'other' | 'destination'
> & { origin?: string };

/** Makes references to gates and stands comparable: "a05 " becomes "A5". */
export const normalizeGateRef = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .toUpperCase()
    .replace(/^([A-Z]*)0+(?=\d)/, '$1');

/** Returns the stands that suit a flight whose schedule names none, the best first. */
export function compatibleStandsFor(
  data: StandAirport,
  flight: FlightRow,
  preferredRef?: string | null,
): SceneFeature[] {
  if (data.meta.icao === 'RCSS') return findSongshanStands(data, flight, preferredRef);
  if (data.meta.icao === 'RCKH') return findKaohsiungStands(data, flight, preferredRef);
  return [];
}

type Rank = (stand: SceneFeature) => number;

/** Sorts by each rank in turn, the lowest first, and then by name, with 2 before 10. */
function sortStands(stands: SceneFeature[], ...ranks: Rank[]): SceneFeature[] {
  // Sorts the array in place, so callers must pass a fresh one, such as the result of `filter`, or
  // the airport's own feature list would be reordered.
  return stands.sort((left, right) => {
    for (const rank of ranks) {
      const order = rank(left) - rank(right);
      if (order) return order;
    }
    return naturalOrder.compare(left.ref ?? '', right.ref ?? '');
  });
}
const naturalOrder = new Intl.Collator('en', { numeric: true });

/**
 * Without a preferred stand, every stand ranks 1 and the later ranks decide. References are
 * compared exactly, not normalised.
 */
const preferredFirst =
  (ref: string | null | undefined): Rank =>
  (stand) =>
    ref && stand.ref === ref ? 0 : 1;

// ── Songshan ──

const SONGSHAN = {
  routeOfTerminal: { T1: 'international', T2: 'domestic' } as Record<string, RouteType | undefined>,
  turbopropStands: ['3A', '3B', '12'],
  lastChoice: '9',
};
const TURBOPROP = /^(AT7[26]?|ATR72)$/;
const LONG_787 = ['B78X', 'B787-10', '787-10'];

function findSongshanStands(data: StandAirport, flight: FlightRow, preferredRef?: string | null): SceneFeature[] {
  const route = flight.route_type ?? SONGSHAN.routeOfTerminal[flight.terminal ?? ''];
  if (!route) return [];
  // A flight may list several types. One long 787 or one turboprop among them is enough to apply
  // the rule for that type.
  const types = flight.models ?? [flight.model ?? ''];
  // The lounge stands in for an empty gate only if it looks like a gate number: digits, with an
  // optional R.
  const gateRef = normalizeGateRef(flight.gate || (/^\d+R?$/.test(flight.lounge ?? '') ? flight.lounge : ''));
  const gate = data.features.find(({ kind, ref }) => kind === 'gate' && normalizeGateRef(ref) === gateRef);
  // Null means no restriction, so a gate with an empty list, or an unknown gate, leaves all stands
  // of the route open.
  const standsOfGate = gate?.candidate_stands?.length ? gate.candidate_stands : null;
  // Here a missing list becomes an empty one, which excludes every stand: a long 787 parks only
  // where the data explicitly permits it.
  const standsForLong787 = types.some((type) => LONG_787.includes(type))
    ? (data.stand_compatibility?.long_787 ?? [])
    : null;

  const stands = data.features.filter(
    ({ kind, ref = '', route_types }) =>
      kind === 'stand' &&
      route_types?.includes(route) &&
      (standsOfGate?.includes(ref) ?? true) &&
      (standsForLong787?.includes(ref) ?? true),
  );
  // A stand named by the schedule replaces the ranking and the preference, but it must have passed
  // the filters above. Otherwise the result is empty.
  if (flight.parking_stand) return stands.filter(({ ref }) => ref === flight.parking_stand);

  const turboprop = types.some((type) => TURBOPROP.test(type));
  return sortStands(
    stands,
    preferredFirst(preferredRef),
    ({ ref = '', boarding_type }) => {
      // Turboprop stands rank before bridge stands even if they are remote. For other aircraft
      // these stands get no advantage.
      if (turboprop && SONGSHAN.turbopropStands.includes(ref)) return 0;
      return boarding_type === 'bridge' ? 1 : 2;
    },
    ({ ref }) => (ref === SONGSHAN.lastChoice ? 1 : 0),
  );
}

// ── Kaohsiung ──

/** Names of aircraft types in the stand data that differ from those in the aircraft tables. */
const STAND_TYPES: Record<string, string | undefined> = { 'B777-300ER': 'B77W', A321NEO: 'A321' };
const BRIDGE_REACH_M = 45;
/**
 * Tolerance in metres, so that tiny differences between dimensions don't exclude an aircraft as
 * large as the stand's limit.
 */
const ROUNDING_M = 0.01;

function findKaohsiungStands(data: StandAirport, flight: FlightRow, preferredRef?: string | null): SceneFeature[] {
  const route = flight.route_type ?? routeOfPlaces(flight);
  const type = flight.model || flight.models?.[0];
  if ((route !== 'domestic' && route !== 'international') || aircraftFamilyOf(type) === 'Unknown') return [];
  const { span, length } = aircraftProfileFor(type);

  // Both span and length must fit within those of the largest aircraft that the stand takes. If
  // that type is unknown, as with "hangar", there is no limit to compare with and the stand is
  // left out.
  const fitsStand = ({ max_aircraft = '' }: SceneFeature): boolean => {
    const largest = STAND_TYPES[max_aircraft] ?? max_aircraft;
    if (aircraftFamilyOf(largest) === 'Unknown') return false;
    const limit = aircraftProfileFor(largest);
    return span <= limit.span + ROUNDING_M && length <= limit.length + ROUNDING_M;
  };
  // Takes the last point of each bridge. Bridges without points add nothing.
  const bridgeEnds = data.bridges.flatMap(({ points }) => points?.slice(-1) ?? []);
  const hasBridge = ({ center }: SceneFeature): boolean =>
    bridgeEnds.some((point) => distance(point, center) <= BRIDGE_REACH_M);

  return sortStands(
    data.features.filter((feature) => feature.kind === 'stand' && fitsStand(feature)),
    preferredFirst(preferredRef),
    (stand) => (isDomesticStand(stand) === (route === 'domestic') ? 0 : 1),
    (stand) => (hasBridge(stand) ? 0 : 1),
  );
}

/**
 * With no place named, the route stays undefined, and the caller returns no stands instead of
 * guessing a route type.
 */
function routeOfPlaces(flight: FlightRow): RouteType | undefined {
  if (!flight.other && !flight.destination && !flight.origin) return undefined;
  return isDomesticFlight(flight) ? 'domestic' : 'international';
}

/** Whether only domestic flights use a stand, according to its name or its route types. */
const isDomesticStand = ({ ref, route_types }: SceneFeature): boolean =>
  ref?.startsWith('D') === true || (route_types?.length === 1 && route_types[0] === 'domestic');
