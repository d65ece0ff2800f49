/*
 * Runs `loadSceneInputs` against a fake loader and checks which failures a scene survives. `start`
 * builds the loader from a table of answers, begins the load, and hands back the requested paths,
 * the pending inputs and a spy for missing surroundings. The tests override a few answers of a
 * working airport and check the outcome. Timers are fake, so time limits pass only when a test
 * advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import type { SceneDataLoader } from '../contracts/scene-data';
import { indexSceneFeatures, loadSceneInputs } from './scene-inputs';

beforeEach(() => {
  vi.useFakeTimers(); // on a busy machine, loading an airport's modules takes longer than the page would wait
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const airportData = (airport: AirportCode) => ({
  meta: { icao: airport },
  capabilities: SCENE_CAPABILITIES[airport],
  features: [{ id: 'T1', kind: 'terminal', center: [0, 0] }],
  context: [{ id: 7 }, { id: 8 }],
});

/** Responses by the beginning of the path. Null never responds, and an error rejects. */
function start(airport: AirportCode, answers: Record<string, unknown> = {}) {
  const asked: string[] = [];
  const known: Record<string, unknown> = { '/api/airport': airportData(airport), ...answers };
  const load: SceneDataLoader = (url) => {
    asked.push(url);
    // The first matching key in insertion order wins. `/api/airport` stays first even when
    // `answers` overrides it, so a catch-all key such as `/` does not cover it.
    const path = Object.keys(known).find((beginning) => url.startsWith(beginning));
    const answer = path === undefined ? {} : known[path];
    if (answer === null) return new Promise(() => {});
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer);
  };
  const missingSurroundings = vi.fn();
  const inputs = loadSceneInputs({ capabilities: SCENE_CAPABILITIES[airport], load, status: { missingSurroundings } });
  // This marks a rejection as handled while the test is still doing something else. `inputs`
  // itself still rejects for whoever awaits it.
  inputs.catch(() => {}); // checked later
  return { asked, inputs, missingSurroundings };
}

test('requests all data of Taoyuan at once, and gives up on required data after 15 s', async () => {
  const { asked, inputs } = start('RCTP', { '/': null, '/api/airport': null });
  // The airport's own requests start only after its module has been imported, so the list is
  // incomplete before this.
  await vi.dynamicImportSettled();
  expect(asked.map((url) => url.split('?')[0]).sort()).toEqual([
    '/api/airport',
    '/api/airport',
    '/api/bus',
    '/api/metro/network',
    '/static/data/context-facade-tags-taoyuan.json',
    '/static/data/national-rail-RCTP.json',
    '/static/data/taoyuan-surroundings.json',
  ]);
  // Attached before the clock moves, so that the rejection finds a handler. At 12 s the optional
  // requests give up without rejecting; the airport data, still pending at 15 s, end the load.
  const failure = expect(inputs).rejects.toThrow('必要的機場資料載入逾時，請檢查連線後重試。');
  await vi.advanceTimersByTimeAsync(15_000);
  await failure;
});

test('opens the scene without surroundings and says so, and without buses silently', async () => {
  const noBuses = start('RCTP', { '/api/bus': new Error('slow') });
  expect((await noBuses.inputs).busNetwork).toEqual({ stops: [], sources: [] });
  expect(noBuses.missingSurroundings).not.toHaveBeenCalled();

  const noLand = start('RCTP', { '/static/data/taoyuan-surroundings.json': new Error('gone') });
  // The inner await yields the inputs while the download may still be running. The outer one waits
  // until it has settled.
  expect(await (await noLand.inputs).pendingDownloads.taoyuanSurroundings).toBeUndefined();
  expect(noLand.missingSurroundings).toHaveBeenCalledTimes(1);
});

const CITY = '/static/data/kaohsiung-city.json';
const ELEVATION = '/static/data/kaohsiung-city-elevation.json';
const HORIZON = '/static/data/kaohsiung-horizon.json';
/**
 * A consistent grid: (3 - 1) * 120 = 240 and (2 - 1) * 120 = 120 fill the bounds, and 3 * 2 = 6
 * heights cover its points.
 */
const grid = {
  bounds: [0, 240, 0, 120],
  columns: 3,
  rows: 2,
  step: 120,
  heights: [1, 2, 3, 4, 5, 6],
  airport_elevation: 9,
};
const surfaces = { landSurface: [], waterSurface: [], greenSurface: [] };
const city = {
  ...surfaces,
  meta: { airport: 'RCKH', bounds: grid.bounds },
  buildings: [],
  roads: [],
  transit: { stations: [], tracks: [] },
  sources: [],
};
const startKaohsiung = (answers: Record<string, unknown>) =>
  start('RCKH', {
    '/api/metro/network': { meta: { airport: 'RCKH' }, stations: [], sources: [] },
    [CITY]: city,
    [ELEVATION]: grid,
    [HORIZON]: surfaces,
    ...answers,
  });

test("loads Kaohsiung's city without its service cycle", async () => {
  const noCycle = startKaohsiung({ '/static/data/kaohsiung-ground-cycle.json': new Error('gone') });
  expect((await noCycle.inputs).kaohsiung!.files).toMatchObject({ city, timetable: {}, groundCycle: undefined });
  expect(noCycle.missingSurroundings).not.toHaveBeenCalled();
});

// Apart from the missing horizon, these files do load, so their content must be refused. With step
// 30, the columns span 2 * 30 = 60 instead of 240; 3 rows would need 9 heights instead of 6. One
// bad file drops all of `files`.
test.each<[string, Record<string, unknown>]>([
  ['no horizon', { [HORIZON]: new Error('gone') }],
  ['a city without buildings', { [CITY]: { ...city, buildings: undefined } }],
  ['a grid without a datum', { [ELEVATION]: { ...grid, airport_elevation: undefined } }],
  ['heights missing', { [ELEVATION]: { ...grid, heights: [1, 2, 3] } }],
  ['a height that is no number', { [ELEVATION]: { ...grid, heights: [1, 2, null, 4, 5, 6] } }],
  ['a grid that does not fill its bounds', { [ELEVATION]: { ...grid, step: 30 } }],
  ['a broken grid on the horizon', { [HORIZON]: { ...surfaces, elevation: { ...grid, rows: 3 } } }],
])('opens Kaohsiung without its city and says so: %s', async (_, answers) => {
  const { inputs, missingSurroundings } = startKaohsiung(answers);
  expect((await inputs).kaohsiung!.files).toBeUndefined();
  expect(missingSurroundings).toHaveBeenCalledTimes(1);
});

test("adds Taipei's rail to Songshan's metro, and replaces the buildings that it models", async () => {
  const station = (id: string, name: string) => ({ id, name, position: [0, 0, 0] });
  const { inputs } = start('RCSS', {
    '/api/airport': {
      ...airportData('RCSS'),
      city_landmarks: [{ id: 'OSM-1', kind: 'bamboo_tower', name: '台北101', center: [1, 2] }],
    },
    '/api/metro/network': { stations: [station('BR13', '松山機場')], sources: [] },
    '/static/data/taipei-rail.json': {
      stations: [station('BR13', 'again'), station('R10', '台北車站')],
      buildings: [{ id: '7' }],
      sources: [],
    },
  });
  const loaded = await inputs;
  // BR13 is in both networks. The metro's station stays, the rail's copy named 'again' is dropped,
  // and R10 is appended.
  expect(loaded.metroData.stations.map(({ name }) => name)).toEqual(['松山機場', '台北車站']);
  // Building '7' removes context feature 7, although one id is text and the other a number.
  expect(loaded.data.context).toEqual([{ id: 8 }]);
  expect(indexSceneFeatures(loaded).get('TAIPEI101')).toMatchObject({
    name: '台北101',
    kind: 'city_landmark',
    label_visible: false,
  });
});
