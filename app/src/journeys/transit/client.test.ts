import { expect, test } from 'vitest';
import { createTransitClient } from './client';
import type { TransitKind, TransitParameters } from './responses';

const head = { schema_version: 1, airport: 'RCTP', snapshot_id: 's' };
const ride = (from: string, to: string) => ({
  mode: 'rail',
  boarding_station: from,
  alighting_station: to,
  stations: [from, to],
});
const legs = (...list: object[]) => ({ itineraries: [{ id: 'i', legs: list }] });
const trip = { mode: 'from', origin: 'TYMC:A13', destination: 'TYMC:A1' };
const stop = { pattern_id: 'TYMC:A-2:1:SP2', station: 'TYMC:A13', alighting: 'TYMC:A1' };
const ASKED = { plan: trip, departures: stop, catalog: {} };
const GOOD = {
  plan: { ...head, ...trip, ...legs(ride('TYMC:A13', 'TYMC:A1')) },
  departures: { ...head, ...stop, snapshot_id: undefined, next_departures: [], live_arrivals: [] },
  catalog: {
    ...head,
    stations: [{ id: 'TYMC:A13', name: '機場第二航廈站' }],
    airport_stations: [{ id: 'TYMC:A13' }],
    patterns: [],
  },
};

function serve() {
  const server = { body: null as unknown, status: 200, urls: [] as string[] };
  const client = createTransitClient(async (url, init) => {
    server.urls.push(String(url));
    init?.signal?.throwIfAborted();
    return Response.json(server.body, { status: server.status });
  });
  return { server, client };
}

test.each([
  ['plan', { destination: 'TYMC:A8' }, '規劃結果與所選行程不符'],
  ['plan', { itineraries: Array(21).fill(GOOD.plan.itineraries[0]) }, '規劃結果與所選行程不符'],
  ['plan', legs(), '行程分段不完整'],
  ['plan', legs(ride('TYMC:A12', 'TYMC:A1')), '行程端點不符'],
  ['plan', legs(ride('TYMC:A13', 'TYMC:A8'), ride('TYMC:A3', 'TYMC:A1')), '行程分段不連通'],
  ['plan', legs({ ...ride('TYMC:A13', 'TYMC:A1'), stations: ['TYMC:A1', 'TYMC:A13'] }), '停靠站序不符'],
  ['catalog', { airport: 'RCKH' }, '交通資料格式或機場不符'],
  ['catalog', { stations: [{ id: 'TRA:1000', name: '臺北' }] }, '車站資料不完整'],
  ['catalog', { airport_stations: [{ id: 'TRTC:BR13' }] }, '機場站資料不符'],
  ['departures', { pattern_id: 'TYMC:A-1:1:SP1' }, '候車資訊與所選路段不符'],
  ['departures', { alighting: undefined }, '候車資訊與所選路段不符'],
] as const)('a %s that lies fails, and never takes the place of a good one (%#)', async (kind, lie, sentence) => {
  const { server, client } = serve();
  const ask = () => client.get(kind, { airport: 'RCTP', ...ASKED[kind] });
  server.body = { ...GOOD[kind], ...lie };
  await expect(ask()).rejects.toThrow(sentence);

  server.body = GOOD[kind];
  expect(await ask()).toEqual({ payload: GOOD[kind], offline: false });
  server.body = { ...GOOD[kind], ...lie };
  expect(await ask()).toEqual({ payload: GOOD[kind], offline: true });
  server.status = 503;
  expect(await ask()).toEqual({ payload: GOOD[kind], offline: true });
});

test('removes an invalid field of a plan without refusing the plan', async () => {
  const { server, client } = serve();
  const [good] = GOOD.plan.itineraries;
  server.body = { ...GOOD.plan, itineraries: [{ ...good, transfers: 'two', estimated_arrival_window: [null, 5] }] };
  const { payload } = await client.get('plan', { airport: 'RCTP', ...trip });
  expect(payload.itineraries).toEqual([{ ...good, estimated_arrival_window: [5] }]);
});

test('accepts a plan from another station only if it is marked as the current leg', async () => {
  const { server, client } = serve();
  const away = { ...trip, origin: 'TYMC:A8' };
  server.body = { ...head, ...away, itineraries: [] };
  await expect(client.get('plan', { airport: 'RCTP', ...away })).rejects.toThrow('所選行程未連接機場站');
  server.body = { ...head, ...away, itineraries: [], context_kind: 'current_leg', origin_is_airport: false };
  expect((await client.get('plan', { airport: 'RCTP', ...away })).offline).toBe(false);
});

test('remembers 32 responses, oldest out first, and returns none for an aborted request', async () => {
  const { server, client } = serve();
  const ask = (parameters: TransitParameters, signal?: AbortSignal, kind: TransitKind = 'status') =>
    client.get(kind, parameters, { signal });
  server.body = head;
  for (const n of [...Array(32).keys(), 0, 32]) await ask({ airport: 'RCTP', n: `a:${n}` });
  expect(server.urls[0]).toBe('/api/transit/status?airport=RCTP&n=a%3A0');

  server.status = 503;
  expect((await ask({ airport: 'RCTP', n: 'a:1' })).offline).toBe(true);
  await expect(ask({ airport: 'RCTP', n: 'a:0' })).rejects.toThrow('交通服務暫時無法更新');
  await expect(ask({ n: 'a:1', airport: 'RCTP' })).rejects.toThrow('交通服務暫時無法更新');
  await expect(ask({ airport: 'RCTP', n: 'a:1' }, AbortSignal.abort())).rejects.toMatchObject({ name: 'AbortError' });
  await expect(ask({ airport: 'RCMQ' })).rejects.toThrow('不支援的交通資源');
});
