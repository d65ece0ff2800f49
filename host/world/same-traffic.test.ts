import type { Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { openTraffic } from './scene-traffic.fixture';
import { clockSeconds, midnightOf } from './taipei';

const START = midnightOf('2026-03-20') + clockSeconds('09:00');
const PLAYED_S = 60;
const STEP_S = 0.2;
const LOOK_S = 10;

afterEach(() => vi.restoreAllMocks());

/** Where everything is, every ten seconds. `callMs`: so long the machine takes from one look at its clock to the next. */
async function placesSeen(icao: string, callMs: number): Promise<string[]> {
  let time = callMs * 1e6;
  vi.spyOn(performance, 'now').mockImplementation(() => (time += callMs));
  vi.spyOn(Date, 'now').mockImplementation(() => (time += callMs));
  const { group, play } = openTraffic(icao, { start: START });
  const places: string[] = [];
  let next = 0;
  await play(PLAYED_S, STEP_S, (seconds) => {
    if (seconds < next) return;
    next += LOOK_S;
    group.traverse(({ name, type, visible, position, rotation }) =>
      places.push([Math.round(seconds), name || type, visible, ...position, rotation.y].join()),
    );
  });
  return places;
}

test.each(['RCTP', 'RCSS', 'RCKH'])('%s: a slow machine plays the same traffic as a quick one', async (icao) => {
  const quick = await placesSeen(icao, 0);
  const slow = await placesSeen(icao, 50);
  expect(slow.find((place, index) => place !== quick[index])).toBeUndefined();
  expect(slow.length).toBe(quick.length);
  expect(slow.length).toBeGreaterThan(1000);
});

test('Songshan: a page that draws one picture a second shows the same traffic as one that draws ten', async () => {
  const start = midnightOf('2026-03-20') + clockSeconds('09:14');
  const seen: Record<string, Vector3>[][] = [];
  for (const pictureS of [0.1, 1]) {
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: start * 1000 });
    const { layer, play } = openTraffic('RCSS', { start, byPageClocks: true });
    const looks: Record<string, Vector3>[] = [];
    await play(540, pictureS, (time) => {
      if (time < 10 * (looks.length + 1) - 0.05) return;
      const shown = [...layer.flights, ...layer.parked].filter(([, { object }]) => object.visible);
      looks.push(Object.fromEntries(shown.map(([id, { object }]) => [id, object.position.clone()])));
    });
    seen.push(looks);
    vi.useRealTimers();
  }
  const [often = [], seldom = []] = seen;
  const apart = often.flatMap((places, look) =>
    Object.entries(places).filter(([id, place]) => !(seldom[look]?.[id]?.distanceTo(place) < 30)),
  );
  expect(apart).toEqual([]);
  expect(often).toHaveLength(54);
});
