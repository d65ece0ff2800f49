// @vitest-environment happy-dom
import type { Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { kaohsiungMetroNetwork, kaohsiungTransit } from '../../../data/rail/scene/kaohsiung';
import { kaohsiungTimetable } from '../../../data/rail/scene/kaohsiung-timetable';
import { songshanMetroNetwork } from '../../../data/rail/scene/songshan';
import { taipeiRegionalRail } from '../../../data/rail/scene/taipei-lines';
import { taoyuanMetroNetwork } from '../../../data/rail/scene/taoyuan';
import { createAirportMrtResponse } from '../../../host/transit/live/airport-mrt';
import { createTaipeiMetroResponse } from '../../../host/transit/live/taipei-metro';
import { frameNowS } from '../runtime/page/frame-time';
import { advanceFrames } from '../runtime/page/frame-time.fixture';
import { setPageVisible } from '../runtime/page/page-visibility.fixture';
import { openFrameLoop, playFrames } from '../scene/frame/loop.fixture';
import { createKaohsiungMetroLayer } from './kaohsiung-metro/layer';
import { expandKaohsiungMetroData } from './kaohsiung-metro/rail-data';
import type { MetroLayer, MetroLayerOptions } from './kit/metro-layer';
import type { MetroNetworkData } from './kit/network-data';
import { createTestSound } from './kit/sound/sound.fixture';
import { createStationAudio } from './kit/sound/station-audio';
import { type MetroPage, openMetro, taipeiSeconds } from './metro.fixture';
import { settle } from './page.fixture';
import { createWenhuMetroLayer } from './taipei-metro/layer';
import { createTaoyuanMetroLayer } from './taoyuan-metro/layer';

// In the simulated DOM, import.meta.dirname is not a file path.
vi.mock('../../../data/lib/sources', () => ({ REPOSITORY: process.cwd() }));

const NOON = taipeiSeconds('2026-12-23T12:00:00');
const AWAY_S = 300;
const POLLED_S = 20;
/**
 * Seconds after noon at which the user returns. A train of the airport line is then on a run with a timetable too tight
 * for it.
 */
const TIGHT_S = 366;
const quiet = () => createStationAudio(createTestSound().surroundings);
const wenhu = songshanMetroNetwork();
const regional = taipeiRegionalRail();
const city = { meta: { airport: 'RCKH' }, transit: kaohsiungTransit(), sources: [] };

type Opened = { page: MetroPage; create: (options: MetroLayerOptions) => Promise<MetroLayer> };
const metros: Record<string, () => Opened> = {
  Taoyuan: () => ({
    page: {
      icao: 'RCTP',
      data: taoyuanMetroNetwork(),
      now: NOON + TIGHT_S,
      answer: (_, now) => createAirportMrtResponse(now),
    },
    create: (options) => createTaoyuanMetroLayer({ ...options, audio: quiet() }),
  }),
  Taipei: () => ({
    page: {
      icao: 'RCSS',
      data: { ...wenhu, regional, stations: [...wenhu.stations, ...regional.stations] },
      now: NOON,
      answer: (url, now) => (url.endsWith('TSA') ? createTaipeiMetroResponse(now) : createAirportMrtResponse(now)),
    },
    create: (options) => createWenhuMetroLayer({ ...options, players: { airportLine: quiet(), taipei: quiet() } }),
  }),
  Kaohsiung: () => ({
    page: {
      icao: 'RCKH',
      data: {
        ...expandKaohsiungMetroData(kaohsiungMetroNetwork() as unknown as MetroNetworkData, city),
        timetable: kaohsiungTimetable(),
      },
      now: NOON,
      answer: (_, now) => ({ airport: 'RCKH', mode: 'station-page-snapshot', stations: [], server_time: now }),
    },
    create: (options) => createKaohsiungMetroLayer({ ...options, audio: quiet() }),
  }),
};

afterEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
});

type Scene = Awaited<ReturnType<typeof openMetro>>;
type Places = Map<string, Vector3>;

/** Returns the positions of the visible trains after the last frame, by id. */
function placesOf({ layer }: Scene): Places {
  const shown = [...layer.trains].filter(([, { visible }]) => visible);
  return new Map(shown.map(([id, { position }]) => [id, position.clone()]));
}

/** Returns the trains' positions after each poll. */
async function play(scene: Scene, seconds: number, frameS = 0.1): Promise<Places[]> {
  const seen: Places[] = [];
  for (let left = seconds; left > 0; left -= POLLED_S) {
    advanceFrames(POLLED_S, frameS, scene.step);
    await scene.poll();
    seen.push(placesOf(scene));
  }
  return seen;
}

function expectSamePlaces(actual: Places, expected: Places, withinM: number): void {
  expect([...actual.keys()].sort()).toEqual([...expected.keys()].sort());
  for (const [id, place] of expected) expect(actual.get(id)!.distanceTo(place), id).toBeLessThan(withinM);
}

/** Returns the trains' positions after a visit during which the page is hidden for `awayS`. */
async function placesAfter(metro: string, awayS: number): Promise<Places> {
  const { page, create } = metros[metro]();
  const scene = await openMetro(page, create);
  await play(scene, 60 + AWAY_S - awayS);
  if (awayS) {
    setPageVisible(false);
    scene.now += awayS;
    setPageVisible(true);
    scene.layer.resume!();
    scene.step(0);
    await settle();
  }
  advanceFrames(3, 0.1, scene.step);
  return placesOf(scene);
}

test.each(Object.keys(metros))(
  'after the page was hidden, all trains of %s are where they would have been otherwise',
  async (metro) => {
    const steady = await placesAfter(metro, 0);
    window.dispatchEvent(new Event('pagehide'));
    const after = await placesAfter(metro, AWAY_S);
    expect(steady.size).toBeGreaterThan(5);
    expectSamePlaces(after, steady, 20);
  },
);

test.each(Object.keys(metros))(
  'at one frame a second, the trains of %s have the same positions as at thirty',
  async (metro) => {
    const { page, create } = metros[metro]();
    const open = () => openMetro({ ...page, now: NOON }, create);
    const smooth = await play(await open(), 360, 1 / 30);
    window.dispatchEvent(new Event('pagehide'));
    const slow = await play(await open(), 360, 1);
    for (const [poll, places] of smooth.entries()) expectSamePlaces(slow[poll], places, 10);
  },
);

test.each(Object.keys(metros))('long tasks delay no train of %s', async (metro) => {
  const { page, create } = metros[metro]();
  const seen: Places[] = [];
  for (const haltsS of [[], [0.3, 0.8, 2]]) {
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: NOON * 1000 });
    const scene = await openMetro({ ...page, now: NOON }, create);
    function update(dt: number): void {
      scene.now = frameNowS() - dt;
      scene.step(dt);
    }
    const { loop } = openFrameLoop({ metro: { ...scene.layer, update } }, { clock: () => performance.now() });
    await playFrames(loop, { seconds: 65, frameMs: 50, haltsS });
    seen.push(placesOf(scene));
    window.dispatchEvent(new Event('pagehide'));
    vi.useRealTimers();
  }
  expect(seen[0].size).toBeGreaterThan(5);
  expectSamePlaces(seen[1], seen[0], 5);
});
