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
