// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { kaohsiungMetroNetwork, kaohsiungTransit } from '../../../data/rail/scene/kaohsiung';
import { kaohsiungTimetable } from '../../../data/rail/scene/kaohsiung-timetable';
import { songshanMetroNetwork } from '../../../data/rail/scene/songshan';
import { taipeiRegionalRail } from '../../../data/rail/scene/taipei-lines';
import { taoyuanMetroNetwork } from '../../../data/rail/scene/taoyuan';
import { airportMrtAnswer } from '../../../host/transit/live/airport-mrt';
import { taipeiMetroAnswer } from '../../../host/transit/live/taipei-metro';
import { look } from '../runtime/page/sight.fixture';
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

// In a simulated page, a module's address is no file's.
vi.mock('../../../data/lib/sources', () => ({ REPOSITORY: process.cwd() }));

const NOON = taipeiSeconds('2026-12-23T12:00:00');
const AWAY_S = 300;
/** So long after noon the user comes back while a train of the airport line is too slow for its timetable. */
const TIGHT_S = 366;
const quiet = () => createStationAudio(createTestSound().surroundings);
const wenhu = songshanMetroNetwork();
const regional = taipeiRegionalRail();
const city = { meta: { airport: 'RCKH' }, transit: kaohsiungTransit(), sources: [] };

type Opened = { page: MetroPage; create: (options: MetroLayerOptions) => Promise<MetroLayer> };
const metros: Record<string, () => Opened> = {
  Taoyuan: () => ({
    page: { icao: 'RCTP', data: taoyuanMetroNetwork(), now: NOON + TIGHT_S, answer: (_, now) => airportMrtAnswer(now) },
    create: (options) => createTaoyuanMetroLayer({ ...options, audio: quiet() }),
  }),
  Taipei: () => ({
    page: {
      icao: 'RCSS',
      data: { ...wenhu, regional, stations: [...wenhu.stations, ...regional.stations] },
      now: NOON,
      answer: (url, now) => (url.endsWith('TSA') ? taipeiMetroAnswer(now) : airportMrtAnswer(now)),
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

afterEach(() => window.dispatchEvent(new Event('pagehide')));

/** Where each train stands after a stay on the page, of which the user looks away for `awayS`. */
async function placesAfter(metro: string, awayS: number) {
  const { page, create } = metros[metro]();
  const scene = await openMetro(page, create);
  const { layer } = scene;
  async function play(seconds: number): Promise<void> {
    for (let second = 1; second <= seconds; second++) {
      for (let frame = 0; frame < 4; frame++) scene.step(0.25);
      if (second % 20 === 0) await scene.poll();
    }
  }
  await play(60 + AWAY_S - awayS);
  if (awayS) {
    look(false);
    scene.now += awayS;
    look(true);
    layer.resume!();
    scene.step(0);
    await settle();
  }
  await play(3);
  const shown = [...layer.trains].filter(([, { visible }]) => visible);
  return new Map(shown.map(([id, { position }]) => [id, position.clone()]));
}

test.each(Object.keys(metros))('who looks at %s again finds every train where it would have run to', async (metro) => {
  const steady = await placesAfter(metro, 0);
  window.dispatchEvent(new Event('pagehide'));
  const after = await placesAfter(metro, AWAY_S);
  expect(steady.size).toBeGreaterThan(5);
  expect([...after.keys()].sort()).toEqual([...steady.keys()].sort());
  for (const [id, place] of steady) expect(after.get(id)!.distanceTo(place), id).toBeLessThan(20);
});
