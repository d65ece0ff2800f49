import type { Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import { openFrameLoop, type Pace, playFrames } from '../../app/src/scene/frame/loop.fixture';
import { findApart, type Look, takeLooks } from './looks.fixture';
import { openTraffic, POLL_S } from './scene-traffic.fixture';
import { midnightOf, secondsAfterMidnight } from './taipei';
import { flightsOfTrafficDay } from './world';

const START = midnightOf('2026-03-20') + secondsAfterMidnight('09:00');
const PLAYED_S = 60;
const STEP_S = 0.2;
const LOOK_S = 10;

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Returns the positions of everything, every ten seconds. `callMs` is the time that passes between two readings of the
 * clock.
 */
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

test.each(['RCTP', 'RCSS', 'RCKH'])('%s: a slow computer shows the same traffic as a fast one', async (icao) => {
  const quick = await placesSeen(icao, 0);
  const slow = await placesSeen(icao, 50);
  expect(slow.find((place, index) => place !== quick[index])).toBeUndefined();
  expect(slow.length).toBe(quick.length);
  expect(slow.length).toBeGreaterThan(1000);
});

test('Songshan: a page that draws one frame per second shows the same traffic as one that draws ten', async () => {
  const start = midnightOf('2026-03-20') + secondsAfterMidnight('09:14');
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

/**
 * How quickly a page draws its frames. If a list has several entries, they apply in turn, each from one request to the
 * next.
 */
const PACES: Record<string, Omit<Pace, 'seconds'>[]> = {
  steady: [{ frameMs: 50 }],
  'two or three frames per second': [{ frameMs: 375 }],
  'one frame per second': [{ frameMs: 1000 }],
  'long tasks': [0.3, 0.8, 2].map((haltS) => ({ frameMs: 50, haltsS: [haltS], everyS: 8 })),
};

test.each([
  ['RCSS', false, 6],
  ['RCKH', true, 3],
])(
  '%s: the same responses lead to the same positions at any frame rate (with earlier reports: %s)',
  async (icao, hasSamples, polls) => {
    const start = midnightOf('2026-12-23') + secondsAfterMidnight('17:31');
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

type Page = { hasSamples?: boolean; frameMs?: number; haltS?: number; awaysS?: readonly number[] };

async function looksOf(icao: string, start: number, { hasSamples = true, frameMs = 100, ...pauses }: Page) {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: start * 1000 });
  const listed = new Set<string>();
  const spoil = (answer: unknown) => {
    const { aircraft, last_seen } = answer as Record<string, { id: string }[] | undefined>;
    if (!aircraft || !last_seen) return answer;
    listed.clear();
    const strip = (report: object) => (hasSamples ? report : { ...report, samples: undefined });
    for (const { id } of [...aircraft, ...last_seen]) listed.add(id);
    return { ...(answer as object), aircraft: aircraft.map(strip), last_seen: last_seen.map(strip) };
  };
  const { layer, group, ask } = openTraffic(icao, { start, byPageClocks: true, spoil });
  const { loop } = openFrameLoop({ traffic: layer }, { clock: () => performance.now() });
  function see(): Look {
    const shown = [...layer.flights].filter(([, { object }]) => object.visible);
    const known = [...layer.flights].filter(
      ([id, { history }]) => listed.has(id) && history[0]?.observed_at <= group.userData['renderTime'],
    );
    return {
      places: Object.fromEntries(shown.map(([id, { object }]) => [id, object.position.clone()])),
      known: known.map(([id]) => id),
    };
  }
  const looks = await takeLooks({ ...pauses, loop, frameMs, ask, see, count: pauses.awaysS ? 54 : 36 });
  vi.useRealTimers();
  return looks;
}

const HALTED = 'requests data two seconds late after a long task';
const AWAY = 'is hidden now and then';

test.each<[string, string, string, Page]>([
  ['RCTP', '2026-12-23T17:34:15', HALTED, { haltS: 2 }],
  ['RCTP', '2026-12-23T09:10:00', HALTED, { haltS: 2, hasSamples: false, frameMs: 1000 }],
  ['RCSS', '2026-12-24T12:40:00', HALTED, { haltS: 2, hasSamples: false, frameMs: 1000 }],
  ['RCSS', '2026-12-23T09:10:00', HALTED, { haltS: 2, frameMs: 100 / 3 }],
  ['RCKH', '2026-12-23T17:31:00', HALTED, { haltS: 2, frameMs: 100 / 3 }],
  ['RCKH', '2026-12-23T17:35:00', HALTED, { haltS: 2, hasSamples: false, frameMs: 500 }],
  ['RCTP', '2026-12-23T17:31:00', AWAY, { awaysS: [0.5, 3, 10, 40], frameMs: 500 }],
  ['RCSS', '2026-12-23T09:10:00', AWAY, { awaysS: [0.5, 3, 10], hasSamples: false }],
  ['RCKH', '2026-12-23T17:31:00', AWAY, { awaysS: [0.5, 3, 10, 40], frameMs: 100 / 3 }],
])('%s, %s: a page that %s has every aircraft in its place (%o)', async (icao, from, _what, page) => {
  const start = Date.parse(`${from}+08:00`) / 1000;
  const steady = await looksOf(icao, start, { hasSamples: page.hasSamples, awaysS: page.awaysS && [] });
  expect(findApart(steady, await looksOf(icao, start, page))).toEqual([]);
  expect(new Set(steady.flatMap(({ known }) => known)).size).toBeGreaterThan(3);
});

test('a take-off continues evenly after the page was hidden for a moment', async () => {
  const { takeOff } = flightsOfTrafficDay('2026-12-30').find(({ departure }) => departure?.airport === 'RCKH')!;
  const start = Math.round(takeOff);
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: start * 1000 });
  const { layer, ask } = openTraffic('RCKH', { start, byPageClocks: true });
  const { loop } = openFrameLoop({ traffic: layer }, { clock: () => performance.now() });
  /** Returns the metres that each aircraft on the runway covers in half a second. */
  async function covered(awayS = 0): Promise<Map<string, number>> {
    const before = new Map([...layer.flights].map(([id, { object }]) => [id, object.position.clone()]));
    setPageVisible(awayS === 0);
    await vi.advanceTimersByTimeAsync(awayS * 1000);
    setPageVisible(true);
    if (awayS) loop.resume(awayS);
    await playFrames(loop, { seconds: 0.5, frameMs: 50 });
    const rolling = [...layer.flights].filter(([, { runwayLifecycle }]) => runwayLifecycle);
    return new Map(
      rolling.map(([id, { object }]) => [id, object.position.distanceTo(before.get(id)!) / (1 + 2 * awayS)]),
    );
  }
  await ask();
  const changes: number[] = [];
  for (const awayS of [1, 0.5, 1.5, 2, 1, 0.5, 1.5, 2]) {
    await playFrames(loop, { seconds: 4, frameMs: 50 });
    const steady = await covered();
    for (const [id, metres] of await covered(awayS)) changes.push(Math.abs(metres - steady.get(id)!));
  }
  expect(changes.length).toBeGreaterThan(5);
  expect(Math.max(...changes)).toBeLessThan(3);
});
