/*
 * Checks the metro responses from the passenger's side: requests are asked at fixed times, pass
 * through the app's own validator, and are then read partly with the app's own functions for
 * countdowns, tracks and positions. Some tests compare exact times for chosen trips. One sweeps
 * the stations of three airports at several hours and collects faults, which covers rules that
 * must hold for each route rather than particular trains.
 */
import { expect, test } from 'vitest';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { projectOntoTrack, verifiedLegTrack } from '../../../app/src/journeys/guidance/riding-evidence';
import { nextTrainCountdown } from '../../../app/src/journeys/transit/next-train';
import { networkSegmentForLeg, offlineMetroNetwork } from '../../../app/src/journeys/transit/offline-network';
import { detectAirportPresence } from '../../../app/src/journeys/transit/proximity';
import { isTimingStale, type TransitLeg } from '../../../app/src/journeys/transit/responses';
import { validateTransitPayload } from '../../../app/src/journeys/transit/validate';
import { journeyDestinations } from '../../../app/src/transport/guide/guide-texts';
import { clockTextAt } from '../../world/taipei';
import { ask, at, SUNDAY } from '../ask.fixture';
import { findOfferedRoute } from '../offered';

async function get<Kind extends 'catalog' | 'stations' | 'status' | 'plan' | 'departures'>(
  kind: Kind,
  query: { airport: string } & Record<string, string>,
  seconds: number,
) {
  return validateTransitPayload((await ask(`transit/${kind}`, query, seconds)).json, query.airport, kind, query);
}

/**
 * The default mode `from` accepts any destination in the catalogue, while `to` is refused unless
 * the destination is one of the airport's stations.
 */
const plan = (airport: string, origin: string, destination: string, seconds: number, mode = 'from') =>
  get('plan', { airport, mode, origin, destination }, seconds);

/**
 * Derives the departure, because the app's type of a leg lacks it. The result is NaN for a leg
 * without an estimated arrival, so callers must check that first where lines without a timetable
 * may occur.
 */
const departureOf = (leg: TransitLeg) => Number(leg.estimated_arrival_at) - Number(leg.travel_seconds);
/**
 * Adding half a minute before the seconds are dropped rounds the time: 10:50:40 becomes 10:51:10
 * and reads 10:51.
 */
const nearestMinute = (seconds: unknown) => clockTextAt(Number(seconds) + 30);

// Each expected text is one itinerary: its legs, then its arrival. Rail legs show a service or
// line with the departure, transfers the station where they begin and their minutes. An arrival or
// departure earlier than the requested time, such as 00:26 or 05:30 late in the evening, belongs
// to the next day.
test.each([
  [at('10:05'), 'RCTP', 'TYMC:A1', 'TYMC:A12', ['express 10:15 10:51', 'commuter 10:08 10:56']],
  [at('10:05'), 'RCTP', 'TYMC:A1', 'TYMC:A9', ['commuter 10:08 10:40']], // the train departs again at 10:41
  [
    at('10:00'),
    'RCTP',
    'TRTC:BL18',
    'TYMC:A13',
    ['BL 10:01, TRTC:BL12 10 min, express 10:30 11:09', 'BL 10:01, TRTC:BL12 10 min, commuter 10:23 11:14'],
  ],
  [at('05:30'), 'RCTP', 'TYMC:A22', 'TYMC:A12', ['commuter 05:33 06:06']], // does not stop at A18 and A14a
  [at('23:30'), 'RCTP', 'TYMC:A1', 'TYMC:A12', ['commuter 23:38 00:26']],
  [at('23:45'), 'RCTP', 'TYMC:A1', 'TYMC:A13', ['express 05:30 06:09']],
  [at('10:00'), 'RCKH', 'KRTC:R11', 'KRTC:R4', ['R 10:03 10:20']],
  [at('10:01', SUNDAY), 'RCKH', 'KRTC:R11', 'KRTC:R4', ['R 10:08 10:25']],
])('at %i, the plan at %s from %s to %s is %j', async (seconds, airport, origin, destination, expected) => {
  const { itineraries } = await plan(airport, origin, destination, seconds);
  const told = (leg: TransitLeg) =>
    leg.mode === 'rail'
      ? `${leg.service_type ?? leg.line} ${clockTextAt(departureOf(leg))}`
      : `${leg.boarding_station} ${Math.round(Number(leg.travel_seconds) / 60)} min`;
  // Compares the whole list, so the number of itineraries and their order count too.
  expect(
    itineraries.map((one) => `${one.legs.map(told).join(', ')} ${nearestMinute(one.estimated_arrival_at)}`),
  ).toEqual(expected);
  // Creating the plan must also have stored the itinerary under its id.
  expect(findOfferedRoute(itineraries[0].id)?.legs).toHaveLength(itineraries[0].legs.length);
});

test('after the last train, the departures show the first trains of the morning, and stay fresh between two refreshes', async () => {
  const query = { airport: 'RCTP', pattern_id: 'TYMC:A-2:0:SP2', station: 'TYMC:A1', alighting: 'TYMC:A13' };
  const { next_departures, transport_meta, server_time } = await get('departures', query, at('23:45'));
  expect(next_departures[0]).toEqual({ departure_at: at('05:30', '2026-12-24'), time_basis: 'scheduled' });
  // 170 s is longer than the 90 s between two refreshes, but within the 180 s for which departures
  // count as current. The app's function takes this time in milliseconds.
  expect(isTimingStale(transport_meta, server_time, (at('23:45') + 170) * 1000)).toBe(false);
});

test('a train that waits at the platform is the next one until it departs', async () => {
  const query = { airport: 'RCTP', pattern_id: 'TYMC:A-1:0:SP1', station: 'TYMC:A8' };
  const atPlatform = at('08:06');
  // For a line with a timetable, the response offers at most the very next train as a live
  // arrival. If it offered later ones, the countdown would skip the train at the platform.
  const { at: departsAt } = nextTrainCountdown(await get('departures', query, atPlatform), { now: atPlatform });
  expect(clockTextAt(departsAt!)).toBe('08:08');
});

test('gives no exact times for the Wenhu line', async () => {
  const query = { airport: 'RCSS', pattern_id: 'TRTC:BR-1:0:all', station: 'TRTC:BR10' };
  expect(await get('departures', query, at('08:00'))).toMatchObject({
    next_departures: [],
    headway_reference: { min_minutes: 2, max_minutes: 4 },
  });
  const [first] = (await plan('RCSS', 'TRTC:BL18', 'TRTC:BR13', at('08:00'), 'to')).itineraries;
  // One ride without a timetable is enough to replace the exact arrival with a window of earliest
  // and latest time.
  expect([first.estimated_arrival_at, first.estimated_arrival_window?.length]).toEqual([undefined, 2]);
});

const HOURS = ['RCTP', 'RCSS', 'RCKH'].flatMap((airport) =>
  ['02:00', '07:20', '23:20'].map((clock) => [airport, clock]),
);

test.each(HOURS)('every station of %s can be reached in both directions at %s', async (airport, clock) => {
  const { stations, airport_stations } = await get('catalog', { airport }, at('10:00'));
  // Faults are collected instead of failing at once, so that one run shows whether a problem
  // concerns one station or many.
  const faults: string[] = [];
  const seconds = at(clock);
  for (const [hub, { id }] of airport_stations.flatMap((hub) => stations.map((other) => [hub.id, other] as const))) {
    // The airport's own stations are in the list as well, and a plan from a station to itself is
    // refused.
    if (id === hub) continue;
    for (const [mode, origin, destination] of [
      ['to', id, hub],
      ['from', hub, id],
    ]) {
      const { itineraries } = await plan(airport, origin, destination, seconds, mode);
      const fault = (what: string) => faults.push(`${clockTextAt(seconds)} ${origin} ${destination}: ${what}`);
      // Ids must differ within a plan, because each itinerary is remembered under its id.
      if (!itineraries.length || new Set(itineraries.map((one) => one.id)).size < itineraries.length) fault('ways');
      for (const { legs } of itineraries) {
        let time = seconds;
        for (const leg of legs) {
          if (leg.estimated_arrival_at && departureOf(leg) < time) fault('boarded too early');
          // Without an estimated arrival, the clock advances by the travel time alone. It then
          // leaves out the wait for the train, so the check of the next departure is lenient
          // rather than wrong.
          time = leg.estimated_arrival_at ?? time + Number(leg.travel_seconds);
          // Transfers must move the clock forward before they are skipped here, as they have no
          // track to check.
          if (leg.mode !== 'rail') continue;
          const track = verifiedLegTrack(leg, { airport, mode, origin, destination }, seconds * 1000);
          const [first, last] = [leg.stops?.[0], leg.stops?.at(-1)] as GeoPoint[];
          // The track must begin within 2 m of the first stop, whereas the last stop may lie
          // beside any point of it.
          const isOnTrack =
            track &&
            haversineMeters(first, track.coordinates[0]) < 2 &&
            Number(projectOntoTrack(last, track.coordinates)?.distance) < 2;
          if (!isOnTrack) fault(`no track on ${leg.id}`);
          // The offline network is queried for the moment at which it was fetched, not for the
          // simulated time. Line C is exempt.
          if (leg.line !== 'C' && !networkSegmentForLeg(leg, offlineMetroNetwork.fetched_at * 1000))
            fault(`no segment for ${leg.id}`);
        }
      }
    }
  }
  expect(faults.slice(0, 10)).toEqual([]);
});

test.each([
  ['RCKH', '美麗島', 'KRTC:R10'],
  ['RCSS', '南港展覽館', 'TRTC:BR24'],
])('at %s, the first %s in the list is the station that needs no change', async (airport, name, id) => {
  const { stations } = await get('catalog', { airport }, at('10:00'));
  // `find` takes the first entry of a name, so this depends on the catalogue listing stations with
  // a direct train to the airport first.
  expect(stations.find((station) => station.name === name)?.id).toBe(id);
});

test('the catalogue of each airport contains the terminal areas of all four airports', async () => {
  const { airport_areas: areas } = await get('catalog', { airport: 'RCKH' }, at('10:00'));
  const terminals = areas?.airports.flatMap(({ airport, terminals }) => terminals.map(({ id }) => `${airport}:${id}`));
  // Both sides are sorted because the order of the terminals does not matter.
  expect(terminals?.sort()).toEqual(Object.keys(journeyDestinations).sort());
  const coords = { latitude: 25.0814, longitude: 121.2374, accuracy: 10 };
  expect(detectAirportPresence(areas, { coords, timestamp: 0 }, 0)).toEqual({
    airport: 'RCTP',
    terminal: 'T1',
    confidence: 'terminal',
  });
});
