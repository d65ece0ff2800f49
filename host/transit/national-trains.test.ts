// @vitest-environment happy-dom
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Box3, type InstancedMesh, type Mesh, MeshStandardMaterial, Raycaster, Vector3 } from 'three';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import { createTestSound } from '../../app/src/transit/kit/sound/sound.fixture';
import { nearestTrackPoint, type TrackPath } from '../../app/src/transit/kit/track-path';
import { openNationalRailBoard } from '../../app/src/transit/national-rail/board';
import { buildNationalRail } from '../../app/src/transit/national-rail/layer';
import type { NationalRailData } from '../../app/src/transit/national-rail/rail-data';
import { isNorthbound } from '../../app/src/transit/national-rail/services/departures';
import { stationMapLink } from '../../app/src/transit/national-rail/station-link';
import {
  bindNationalTrainLabels,
  type NationalTrainLabelOptions,
} from '../../app/src/transit/national-rail/train-labels';
import type { NationalTrain } from '../../app/src/transit/national-rail/trains/train-pool';
import { handleApiRequest } from '../world/responses/responses';

/**
 * The explicit offset makes this 07:00 in Taiwan whatever the time zone of the machine. `play`
 * hands the layer the milliseconds since this moment.
 */
const START = Date.parse('2026-12-30T07:00:00+08:00');
/**
 * With steps of 5 s, this allows a service to move at most 95 × 5 = 475 m from one look to the
 * next.
 */
const MAX_SPEED_MPS = 95;
const CATCHING_UP_M = 100;
const fileOf = (icao: string): NationalRailData =>
  JSON.parse(readFileSync(join(import.meta.dirname, `../../build/static/data/national-rail-${icao}.json`), 'utf8'));

async function askHost(url: unknown): Promise<Response> {
  const { pathname: path, searchParams: query } = new URL(String(url), 'http://host');
  const request = { method: 'GET', path, query, body: undefined, headers: {}, weather: 'day' as const };
  return Response.json((await handleApiRequest({ ...request, now: Date.now() })).json);
}

/**
 * Disposes of the binding that was opened last. The empty function lets `afterEach` call it even
 * if no test has opened one yet.
 */
let leave = () => {};
/**
 * `options` is spread after `askHost`, so a test can replace the fetcher with its own.
 */
function open(icao: string, options: NationalTrainLabelOptions = {}) {
  const data = fileOf(icao);
  const layer = buildNationalRail(data);
  const createLabel = () => document.body.appendChild(document.createElement('button'));
  const binding = bindNationalTrainLabels(icao, layer, createLabel, () => {}, { fetcher: askHost, ...options });
  leave = binding.dispose;
  // Moves the fake clock forward in steps and ticks the layer after each one, so `play(7200, 5)`
  // makes 1440 ticks. `look` runs at the end of each step.
  async function play(seconds: number, step: number, look = () => {}): Promise<void> {
    for (let time = 0; time < seconds; time += step) {
      vi.setSystemTime(Date.now() + step * 1000);
      binding.tick(Date.now() - START);
      // Gives pending requests a turn of the event loop, so that their answers can arrive between
      // two ticks.
      await new Promise(setImmediate);
      look();
    }
  }
  return { data, layer, play };
}

beforeEach(() => {
  // Fakes nothing but `Date`. If `setImmediate` were faked too, `play` would wait for it forever.
  vi.useFakeTimers({ now: START, toFake: ['Date'] });
  document.body.innerHTML = '';
});
afterEach(() => {
  leave();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(['RCTP', 'RCSS', 'RCKH', 'RCMQ'])(
  '%s: for two hours of the morning, all trains run in their own direction',
  async (icao) => {
    const { data, layer, play } = open(icao);
    // The spy still calls the real method. Its arguments tell where the services should be, which
    // the test compares with the trains that were drawn.
    const drawServices = vi.spyOn(layer, 'drawServices');
    const seen = new Set<string>();
    // Faults are collected instead of thrown, so that one run lists them all. As this is a set, a
    // fault that lasts for many steps appears once.
    const faults = new Set<string>();
    const last = new Map<string, { place: Vector3; path: TrackPath }>();
    await play(7200, 5, () => {
      // `mockClear` below empties the calls after each step, so this throws if a tick has not
      // drawn the services.
      const [services] = drawServices.mock.lastCall!;
      for (const { root, serviceKey } of layer.activeTrains.values()) {
        const isLit = (root.children as Mesh[]).some(({ material }) => material instanceof MeshStandardMaterial);
        if (!isLit) faults.add(`${serviceKey} shines by itself`);
      }
      for (const { key, row, route, sign, center } of services.values()) {
        seen.add(key);
        // If `route.north` is 1, for example, a northbound train must have the sign 1 and a
        // southbound one -1.
        if (sign !== (isNorthbound(route.stop.system, row) ? route.north : -route.north))
          faults.add(`${key} runs the wrong way`);
        const place = new Vector3(...route.path.sample(center));
        // A service without an entry from the previous step is compared with itself, so it cannot
        // count as a leap.
        const before = last.get(key) ?? { place, path: route.path };
        if (place.distanceTo(before.place) > MAX_SPEED_MPS * 5) faults.add(`${key} leaps at ${route.stop.name}`);
        // Measures against the path of the previous step. A service may change its route, but only
        // where the new place is within 1 m of the old track.
        if (nearestTrackPoint(before.path, place.toArray()).distance > 1)
          faults.add(`${key} leaps to another track at ${route.stop.name}`);
        // For a service without a drawn train, `drawn` stays undefined, and the check below must
        // find another train that explains its absence.
        const { lastRoute, lastCenter } = layer.activeTrains.get(key) ?? {};
        const drawn = lastRoute && new Vector3(...lastRoute.path.sample(lastCenter!));
        if (drawn && drawn.distanceTo(place) < CATCHING_UP_M) continue;
        // With times in whole minutes, a train may catch up with the one ahead. But an oncoming train must never block
        // it.
        const isAhead = ({ serviceKey, serviceRow, labelPosition }: NationalTrain) =>
          serviceKey !== key && serviceRow!.direction === row.direction && labelPosition.distanceTo(place) < 600;
        if (![...layer.activeTrains.values()].some(isAhead)) faults.add(`${key} is refused at ${route.stop.name}`);
      }
      // The map is rebuilt rather than updated. A service that was missing for a step therefore
      // starts afresh when it returns.
      last.clear();
      for (const { key, route, center } of services.values())
        last.set(key, { place: new Vector3(...route.path.sample(center)), path: route.path });
      drawServices.mockClear();
    });
    expect([...faults]).toEqual([]);
    // Without any services, the list of faults would be empty too and the test would prove
    // nothing.
    expect(seen.size).toBeGreaterThan(10);
    // There must be fewer train objects than services, so the layer cannot create a new one for
    // each service.
    expect(layer.trains.length).toBeLessThan(seen.size);

    for (const { path, parts } of layer.routes.values()) {
      // The first part has no joint before it. At the others, the heights 5 m before and after the
      // joint may differ by less than 0.3 m.
      for (const { start } of parts.slice(1)) {
        const [before, after] = [path.sample(start - 5), path.sample(start + 5)];
        expect(Math.abs(after[1] - before[1]), `a step at ${before}`).toBeLessThan(0.3);
      }
    }
    for (const { id } of data.stations) {
      const names = layer.stations.get(id)!.children.map(({ name }) => name);
      expect(names, id).toEqual(expect.arrayContaining(['rail-platform', 'rail-platform-edge']));
    }
  },
);

test('boards that load one after the other do not leave trains at the positions of the first one', async () => {
  let asked = 0;
  const fetcher = async (url: unknown) => {
    // Delays the answers by 0, 0.5, 1, 1.5 or 2 s in turn. This is fake time, so it passes only
    // while `play` moves the clock.
    const due = Date.now() + 500 * (asked++ % 5);
    while (Date.now() < due) await new Promise(setImmediate);
    return askHost(url);
  };
  const { layer, play } = open('RCMQ', { fetcher });
  const drawServices = vi.spyOn(layer, 'drawServices');
  const apart: number[] = [];
  for (let turn = 0; turn < 20; turn++) {
    // Steps of 0.25 s are shorter than the 0.5 s between answers, so boards with different delays
    // arrive in different ticks.
    await play(10, 0.25);
    const [services] = drawServices.mock.lastCall!;
    for (const [key, { route, center }] of services) {
      const { lastRoute, lastCenter = Number.NaN } = layer.activeTrains.get(key) ?? {};
      // Without a drawn train, this is the origin of the scene, so a missing train normally shows
      // up as a large distance.
      const drawn = new Vector3(...(lastRoute?.path.sample(lastCenter) ?? []));
      apart.push(drawn.distanceTo(new Vector3(...route.path.sample(center))));
    }
    // Imitates a phone that sleeps for five minutes: no tick runs while the clock jumps.
    setPageVisible(false);
    vi.setSystemTime(Date.now() + 300_000);
    setPageVisible(true);
  }
  // `Math.max` of an empty list is -Infinity, which would pass the next check.
  expect(apart.length).toBeGreaterThan(50);
  expect(Math.max(...apart)).toBeLessThan(1);
});

test('boards that fail when the phone wakes up are requested again within seconds, without the others', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const asked: unknown[] = [];
  const fetcher = async (url: unknown) => {
    asked.push(url);
    // The URL is already in the list here, so exactly the first three requests fail.
    return asked.length > 3 ? askHost(url) : new Response('', { status: 503 });
  };
  const { data, play } = open('RCMQ', { fetcher });
  await play(60, 1);
  expect(asked).toHaveLength(data.stations.length + 3);
  // The requests after the first round must be the three failed ones. Sorting makes their order
  // irrelevant.
  expect(asked.slice(data.stations.length).sort()).toEqual(asked.slice(0, 3).sort());
});

test('at Taoyuan a high-speed train enters the tunnel car by car, can be selected there, and chimes once when it departs', async () => {
  const sound = createTestSound();
  const { layer, play } = open('RCTP', { audibleStation: () => 'THSR-桃園', audio: sound.surroundings });
  const carsBelow = new Set<number>();
  const left = new Set<string>();
  let tapped = 0;
  await play(1500, 1, () => {
    sound.endClip();
    for (const train of layer.activeTrains.values()) {
      // Counts trains that have departed since the test began. `expected` is in seconds, the clock
      // in milliseconds.
      if (train.serviceRow!.expected <= Date.now() / 1000 && train.serviceRow!.expected > START / 1000)
        left.add(train.serviceKey);
      const bodies = (train.cutawayRoot!.children as InstancedMesh[]).filter(
        ({ name }) => name === 'passenger-windows',
      );
      // Each instance has a matrix of 16 numbers. Entries 5, 21, 37 and so on are the vertical
      // scales, which are 0 for a car that is scaled to nothing.
      const uprights = bodies.flatMap(({ instanceMatrix }) =>
        [...instanceMatrix.array].filter((_, at) => at % 16 === 5),
      );
      carsBelow.add(uprights.filter(Boolean).length);
      const ray = new Raycaster(train.labelPosition, new Vector3(0, -1, 0));
      if (layer.pickTrain(ray)?.object.parent?.parent === layer.overlay) tapped++;
    }
  });
  // Many different counts of visible cars show that they appear one by one, not all at once.
  expect(carsBelow.size).toBeGreaterThan(8);
  expect(tapped).toBeGreaterThan(0);
  expect(sound.started).toHaveLength(left.size);
  expect(left.size).toBeGreaterThan(0);
});

/**
 * Departs 60 s after the start, hence the 07:01 below. The tags in the destination appear in
 * `textContent` only if the board inserts the name as text, not as HTML.
 */
const row = {
  train: '123',
  destination: '<b>南港</b>',
  direction: 0,
  scheduled: START / 1000 + 60,
  expected: START / 1000 + 60,
};
const board = (more: object) => ({ status: 'available', fetched_at: START / 1000, departures: [row], ...more });

test.each<[string, unknown, string, number]>([
  [
    'a sound answer',
    board({ departures: [{ ...row, delay_minutes: 5 }] }),
    '車站即時看板北上臺鐵往 <b>南港</b>123 次 · 晚 5 分07:01',
    1,
  ],
  ['a failure', undefined, '暫時無法取得班次', 0],
  ['an empty answer', {}, '暫時無法取得班次', 0],
  ['stale', board({ status: 'stale' }), '班次資料已過期', 0],
  ['too old', board({ fetched_at: START / 1000 - 271 }), '班次資料已過期', 0],
  ['another status', board({ status: 'loading' }), '目前無班次資料', 0],
  ['no list', board({ departures: 7 }), ' · 暫無接下來的班次', 0],
  ['broken rows', board({ departures: [null, { ...row, expected: 1e18 }, { ...row, train: null }] }), '往 <b>', 0],
])('shows the board and the trains after %s', async (_, answer, text, trains) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  let isDown = answer === undefined;
  // All other stations get a 503, so any train that appears comes from this one board.
  const isAsked = (url: unknown) => String(url).endsWith(encodeURIComponent('TRA-清水'));
  const fetcher = async (url: unknown) =>
    isDown || !isAsked(url) ? new Response('', { status: 503 }) : Response.json(answer);
  const { layer, play } = open('RCMQ', { fetcher });
  const container = document.createElement('div');
  const { tick } = openNationalRailBoard(container, 'RCMQ', { id: 'TRA-清水', rail_system: 'TRA' }, layer);
  await play(10, 1, () => tick(Date.now() - START));
  expect(container.textContent).toContain(text);
  expect(layer.activeTrains.size).toBe(trains);
  isDown = true;
  // By the end, the answer from the start is 280 s old, more than the 271 s of the case "too old".
  // The trains and their labels must be gone.
  await play(270, 5);
  expect([layer.activeTrains.size, document.body.textContent]).toEqual([0, '']);
});

test('a station with side platforms gets one outside each track, and its name is not an object in the scene', () => {
  const track = (z: number) => ({
    system: 'TRA' as const,
    level: 'tunnel' as const,
    points: [
      [-500, z],
      [500, z],
    ] as [number, number][],
  });
  const station = {
    id: 'TRA-5622257947',
    system: 'TRA' as const,
    name: '民族',
    point: [0, 0] as [number, number],
    latitude: 22.6,
    longitude: 120.3,
    track: 0,
    distance: 500,
  };
  const layer = buildNationalRail({ airport: 'RCKH', tracks: [track(0), track(5)], stations: [station] });
  const platforms = layer.stations.get(station.id)!.children.filter(({ name }) => name === 'rail-platform') as Mesh[];
  const spans = platforms
    .map((mesh) => new Box3().setFromObject(mesh))
    .map(({ min, max }) => [min.z, max.z].map((z) => +z.toFixed(2)));
  // Both platforms are 3.8 m wide and begin 2.05 m from the middle of their track: the tracks lie
  // at 0 and 5, so the second one begins at 7.05.
  expect(spans).toEqual([
    [-5.85, -2.05],
    [7.05, 10.85],
  ]);
  expect(stationMapLink(station)).toContain('/node/5622257947');
  // This id ends in a name instead of a number, so the link uses the coordinates of the station.
  expect(stationMapLink({ ...station, id: 'TRA-左營(舊城)' })).toMatch(/^https:[^ ]*\/\?mlat=22.6&mlon=120.3/);
});
