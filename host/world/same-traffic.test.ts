import type { Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { openFrameLoop, type Pace, playFrames } from '../../app/src/scene/frame/loop.fixture';
import { openTraffic, POLL_S } from './scene-traffic.fixture';
import { clockSeconds, midnightOf } from './taipei';

const START = midnightOf('2026-03-20') + clockSeconds('09:00');
const PLAYED_S = 60;
const STEP_S = 0.2;
const LOOK_S = 10;

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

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

/** Of each period between two polls, in turn. */
const PACES: Record<string, Omit<Pace, 'seconds'>[]> = {
  steady: [{ frameMs: 50 }],
  'two or three pictures a second': [{ frameMs: 375 }],
  'a picture a second': [{ frameMs: 1000 }],
  'long tasks': [0.3, 0.8, 2].map((haltS) => ({ frameMs: 50, haltsS: [haltS], everyS: 8 })),
};

test.each([
  ['RCSS', false, 6],
  ['RCKH', true, 3],
])(
  '%s: the same answers put aircraft in the same places at any pace (earlier fixes in each: %s)',
  async (icao, hasSamples, polls) => {
    const start = midnightOf('2026-12-23') + clockSeconds('17:31');
    const spoil = (answer: unknown) =>
      JSON.parse(JSON.stringify(answer), (key, value) => (key === 'samples' && !hasSamples ? undefined : value));
    const seen: Record<string, Vector3>[][] = [];
    for (const paces of Object.values(PACES)) {
      vi.useFakeTimers({ toFake: ['Date', 'performance'], now: start * 1000 });
      const { layer, ask } = openTraffic(icao, { start, byPageClocks: true, spoil });
      const { loop } = openFrameLoop({ traffic: layer }, { clock: () => performance.now() });
      const looks: Record<string, Vector3>[] = [];
      for (let poll = 0; poll < polls; poll++) {
        await ask();
        await playFrames(loop, { seconds: POLL_S, ...paces[poll % paces.length] });
        const shown = [...layer.flights].filter(([, { object }]) => object.visible);
        looks.push(Object.fromEntries(shown.map(([id, { object }]) => [id, object.position.clone()])));
      }
      seen.push(looks);
      vi.useRealTimers();
    }
    const [steady, ...others] = seen;
    expect(Object.keys(Object.assign({}, ...steady)).length).toBeGreaterThan(3);
    const faults = others.flatMap((looks, index) =>
      steady.flatMap((places, poll) =>
        Object.entries(places).flatMap(([id, place]) => {
          const metres = looks[poll][id]?.distanceTo(place) ?? Number.NaN;
          return metres < 20 ? [] : `${Object.keys(PACES)[index + 1]}, poll ${poll}: ${id} ${Math.round(metres)} m`;
        }),
      ),
    );
    expect(faults).toEqual([]);
  },
);

test('Taoyuan: who asks two seconds late because the page stood still has every aircraft in its place', async () => {
  const start = midnightOf('2026-12-23') + clockSeconds('17:34') + 15;
  const seen: Record<string, Vector3>[][] = [];
  for (const haltS of [0, 2]) {
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: start * 1000 });
    const { layer, ask } = openTraffic('RCTP', { start, byPageClocks: true });
    const { loop } = openFrameLoop({ traffic: layer }, { clock: () => performance.now() });
    const looks: Record<string, Vector3>[] = [];
    for (let poll = 0; poll < 6; poll++) {
      vi.advanceTimersByTime(1000 * haltS);
      await ask();
      for (const seconds of [5 - haltS, 5, 5]) {
        await playFrames(loop, { seconds, frameMs: 100 });
        const shown = [...layer.flights].filter(([, { object, visibility }]) => object.visible && !visibility.lost);
        looks.push(Object.fromEntries(shown.map(([id, { object }]) => [id, object.position.clone()])));
      }
    }
    seen.push(looks);
    vi.useRealTimers();
  }
  const [steady, halted] = seen;
  const apart = steady.flatMap((places, look) =>
    Object.entries(places).flatMap(([id, place]) => {
      const metres = halted[look][id]?.distanceTo(place) ?? Number.NaN;
      return metres < 20 ? [] : `after ${5 * (look + 1)} s: ${id} ${Math.round(metres)} m`;
    }),
  );
  expect(apart).toEqual([]);
});
