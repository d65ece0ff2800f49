// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAirportAreaWatcher } from './airport-area-watcher';
import { currentStation, detectAirportPresence, nearbyStations } from './proximity';
import type { AirportAreas } from './responses';
import { createTestLocation, fixAt, NOW, offsetGeoPoint } from './transit.fixture';

beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const square = (id: string, west: number) => ({
  id,
  polygon: [
    offsetGeoPoint(west, 0),
    offsetGeoPoint(west + 200, 0),
    offsetGeoPoint(west + 200, 200),
    offsetGeoPoint(west, 200),
  ].map(({ latitude, longitude }) => [latitude, longitude] as const),
});
const areas: AirportAreas = {
  schema_version: 1,
  crs: 'WGS84',
  axis_order: 'latitude,longitude',
  airports: [
    { airport: 'RCTP', terminals: [square('T1', 0), square('T2', 100)], reference_points: [offsetGeoPoint(0, 0)] },
    { airport: 'RCSS', terminals: [], reference_points: [offsetGeoPoint(0, -800)] },
  ],
};

test('chooses neither of two close stations, but keeps the current one', () => {
  const stations = [{ id: 'a', ...offsetGeoPoint(50, 0) }, { id: 'b', ...offsetGeoPoint(-70, 0) }, { id: 'unplaced' }];
  const here = fixAt(offsetGeoPoint(0, 0));
  const vague = fixAt(offsetGeoPoint(60, 0), { accuracyAuthorization: 'reduced' });
  const found = [
    currentStation(stations, here),
    currentStation(stations, here, NOW, 'b'),
    currentStation(stations, vague),
    currentStation(stations, fixAt(offsetGeoPoint(460, 0))),
  ];
  expect(found.map((station) => station?.id)).toEqual([undefined, 'b', 'a', undefined]);
  expect([here, vague].map((fix) => nearbyStations(stations, fix).map(({ id }) => id))).toEqual([['a', 'b'], []]);
});

test.each([
  [30, 100, 'RCTP T1 terminal'],
  [20, 100, 'RCTP  nearby'],
  [150, 100, 'RCTP  airport'],
  [0, -390, undefined],
  [0, -450, 'RCSS  nearby'],
  [900, 0, undefined],
])('finds the presence %d m east and %d m north: %s', (east, north, expected) => {
  const presence = detectAirportPresence(areas, fixAt(offsetGeoPoint(east, north)));
  expect(presence ? Object.values(presence).join(' ') : undefined).toBe(expected);
});

test('watches only while visible and allowed, and forgets the terminal after 15 s', async () => {
  const device = createTestLocation(false);
  const catalog = {
    schema_version: 1,
    airport: 'RCTP',
    snapshot_id: 's',
    stations: [],
    airport_stations: [],
    airport_areas: areas,
  };
  const fetch = vi.fn(async () => Response.json(catalog));
  const heard: unknown[] = [];
  let visible = true;
  const watcher = createAirportAreaWatcher({
    runtime: { ...device, fetch, centralTransitReady: true },
    isVisible: () => visible,
    onChange: (presence) => heard.push(presence?.terminal),
  });
  await vi.advanceTimersByTimeAsync(0);
  expect([fetch.mock.calls.length, device.watches.size]).toEqual([0, 0]);

  await device.location.setEnabled(true);
  await vi.waitFor(() => expect(device.watches.size).toBe(1));
  for (const east of [-50, 40, 50]) device.send(fixAt(offsetGeoPoint(east, 100)));
  vi.advanceTimersByTime(14_900);
  expect([heard, watcher.current?.airport]).toEqual([['T1'], 'RCTP']);
  vi.advanceTimersByTime(100);
  expect([heard, watcher.current]).toEqual([['T1', undefined], null]);

  visible = false;
  document.dispatchEvent(new Event('airport-home-page-change'));
  expect([fetch.mock.calls.length, device.watches.size]).toEqual([1, 0]);
  watcher.dispose();
});
