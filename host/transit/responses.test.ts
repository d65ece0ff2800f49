/*
 * Sends requests to the transit handlers through `ask` and checks the answers by status, by error
 * text and with the page's own bus readers. The first table holds requests that must be refused.
 * The second test takes the bus route list of an airport, asks for every route on it, and passes
 * each answer to the validator that the page uses. A change to a response that the page could not
 * read therefore fails here.
 */
import { expect, test } from 'vitest';
import { readBusRouteList, validateBusRoute } from '../../app/src/journeys/routes/bus-responses';
import { ask, at } from './ask.fixture';
import type { createBusRoutesResponse } from './bus-routes';

const place = (latitude: number, longitude: number) => ({ latitude, longitude });
/**
 * The two points lie on the street maps of different airports, so a taxi ride between them gets as
 * far as the `too_far` refusal.
 */
const [SONGSHAN, TAOYUAN] = [place(25.0633, 121.552), place(25.0774, 121.2332)];
/**
 * The ends are `unknown`, so that a row can send a malformed point, such as a latitude given as
 * text.
 */
const road = (mode: string, origin: unknown, destination: unknown) => ({ mode, origin, destination });
const toSongshan = { airport: 'RCSS', mode: 'to', destination: 'TRTC:BR13' };
const atA1 = { airport: 'RCTP', pattern_id: 'TYMC:A-2:0:SP2', station: 'TYMC:A1' };

// The rows for a route preview follow the order of the checks in `createRoadRouteResponse`, and
// each passes the checks before its own. The walk from the sea is about 6.7 km long, below the
// limit of 8 km, so it fails only for want of a street.
test.each<[string, Record<string, string>, unknown, number, string]>([
  ['metro', { airport: 'RCMQ' }, undefined, 400, 'unknown airport'],
  ['bus', { airport: '../RCTP' }, undefined, 400, 'unknown airport'],
  ['transit/national-rail', { airport: 'RCTP', station: 'TRA-高雄' }, undefined, 400, 'unknown station'],
  ['transit/catalog', { airport: 'RCMQ' }, undefined, 400, 'unknown airport'],
  ['transit/plan', { ...toSongshan, origin: 'KRTC:R4' }, undefined, 400, 'unknown station'],
  ['transit/plan', { ...toSongshan, origin: 'TRTC:BR13' }, undefined, 400, 'the same station'],
  ['transit/departures', { ...atA1, pattern_id: 'constructor' }, undefined, 400, 'unknown pattern'],
  ['transit/departures', { ...atA1, alighting: 'TYMC:A9' }, undefined, 400, 'does not run between'],
  [
    'transit/bus-route',
    { airport: 'RCMQ', route_uid: 'TXG1', subroute_uid: '', direction: '0' },
    undefined,
    400,
    'unknown route',
  ],
  ['transit/journeys/preview', {}, { schema_version: 2, airport: 'RCTP' }, 400, 'invalid journey request'],
  ['transit/route-preview', {}, null, 400, 'unknown mode'],
  ['transit/route-preview', {}, road('taxi', SONGSHAN, { latitude: '25' }), 400, 'need a latitude'],
  ['transit/route-preview', {}, road('taxi', SONGSHAN, SONGSHAN), 400, 'the same place'],
  ['transit/route-preview', {}, road('taxi', place(23.99, 121.6), SONGSHAN), 422, 'outside_coverage'],
  ['transit/route-preview', {}, road('taxi', TAOYUAN, SONGSHAN), 422, 'too_far'],
  ['transit/route-preview', {}, road('walking', place(25.13, 121.2), TAOYUAN), 422, 'no_route'], // at sea
])('%s with %j and %j gets the status %i: %s', async (path, query, body, status, reason) => {
  const answer = await ask<{ error: string }>(`${path}`, query, at('10:00'), body);
  expect([answer.status, answer.json.error]).toEqual([status, expect.stringContaining(reason)]);
});

test.each([
  ['RCKH', '12A', true, 54],
  ['RCMQ', '156', false, 20],
  ['RCTP', '706', false, 2],
  ['RCSS', '1840', false, 3],
])(
  'all bus routes of %s can be shown; %s has a line: %s, and %i stops on the map',
  async (airport, name, hasLine, count) => {
    // The handlers for bus routes do not read the clock, so any time will do.
    const { json: list } = await ask<ReturnType<typeof createBusRoutesResponse>>('transit/bus-routes', { airport }, 0);
    const { routes } = list;
    expect(readBusRouteList(list, airport)).toHaveLength(routes.length);
    for (const { route, route_uid, subroute_uid, direction } of routes) {
      const asked = { airport, route_uid, subroute_uid, direction: direction as 0 | 1 };
      const { json } = await ask('transit/bus-route', { ...asked, direction: String(direction) }, 0);
      const { sections, stops } = validateBusRoute(json, asked);
      // A route may lack a line, like 156 at RCMQ, but it must have stops.
      expect(stops).not.toEqual([]);
      if (route === name && !direction) expect([sections.length > 0, stops.length]).toEqual([hasLine, count]);
    }
    // If no route had this name, the comparison in the loop would never run and nobody would
    // notice.
    expect(routes.map(({ route }) => route)).toContain(name);
  },
);
