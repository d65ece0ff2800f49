// @vitest-environment happy-dom

import { readFileSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import { Group, type Object3D, PerspectiveCamera, Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { OBSERVATION_DISPLAY_DELAY } from '../../app/src/aircraft/motion/track/render-clock';
import { createTaichungTerrain } from '../../app/src/airports/taichung/surroundings/terrain';
import { pointInPolygon } from '../../app/src/core/plan';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { openFrameLoop, type Pace, playFrames } from '../../app/src/scene/frame/loop.fixture';
import { createObservationPreview } from '../../app/src/simulation/observations/layer';
import { openTaichungPage } from '../../app/src/simulation/taichung-page.fixture';
import { measureAccuracy } from '../../tools/watch/accuracy';
import { countExpectedMovements } from '../../tools/watch/expected-movements';
import { createSceneWatch } from '../../tools/watch/scene-watch';
import { findApart, type Look, takeLooks } from './looks.fixture';
import { createTaichungResponse } from './responses/positions';
import { parkingPositionsOf } from './true-places';

const PLAYED_S = 2400;
const STEP_S = 0.1;
/**
 * Lengths of the pauses in seconds. One page goes through all of them in this order, so later
 * pauses also show what earlier ones left behind.
 */
const AWAY_S = [17, 101, 306, 30, 600, 100, 10];
const HEARD_S = 45;

// Restores the real clock even when a failed expectation ends a test early.
afterEach(() => void vi.useRealTimers());

/** Returns the building that the nose or tail of an aircraft on the ground is in. */
function buildingUnder({ position: { x, y, z }, rotation, userData }: Object3D, { features }: AirportSceneData) {
  // An aircraft whose origin is at a height of 9 or more counts as flying. NaN then makes both of
  // its ends NaN, so they are no real points on the map.
  const half = y < 9 ? userData['profile'].length / 2 : Number.NaN;
  // At rotation 0 the nose points along +x, and a positive rotation turns it towards -z. With a
  // length of 40 and a rotation of a quarter turn, the nose is at z - 20 and the tail at z + 20.
  const ends = [half, -half].map((ahead) => [x + ahead * Math.cos(rotation.y), z - ahead * Math.sin(rotation.y)]);
  return features.find(
    ({ kind, points }) =>
      (kind === 'terminal' || kind === 'building') && points && ends.some((at) => pointInPolygon(points, at[0], at[1])),
  );
}

/**
 * How the simulated host answers. `isAnswered` gets the time of the request in Unix seconds, and
 * `hasSamples: false` removes the `samples` from each response.
 */
type ObservationsOptions = {
  isAnswered?(now: number): boolean;
  hasSamples?: boolean;
  /** Delay of every fourth response, seconds. */
  lateS?: number;
};

/** Opens the page's layer with the host's responses, in a simulated time that begins at `start`. */
function openObservations(
  start: number,
  { isAnswered = () => true, hasSamples = true, lateS = 0 }: ObservationsOptions = {},
) {
  let asked = 0;
  // Must come before the page and its preview are created, so that the timers they start follow
  // the simulated clock.
  vi.useFakeTimers({
    now: start * 1000,
    toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  openTaichungPage();
  // The built files of the airport must exist, or reading them throws.
  const context = JSON.parse(gunzipSync(readFileSync('build/static/airports/RCMQ/surroundings.json.gz')).toString());
  const group = new Group();
  const data: AirportSceneData = JSON.parse(readFileSync('build/packages/RCMQ/airport.json', 'utf8'));
  const preview = createObservationPreview({
    data,
    context,
    group,
    camera: new PerspectiveCamera(),
    tools: null,
    terrainHeight: createTaichungTerrain(context).height,
    roofCeiling: 40,
    viewport: () => ({ width: 412, height: 915 }),
    selectEntity() {},
    fetcher: async () => {
      const now = Date.now() / 1000;
      // The JSON round trip makes a copy, and a reviver that returns undefined deletes the key.
      // The response itself stays unchanged.
      const body = JSON.parse(JSON.stringify(createTaichungResponse(Math.floor(now))), (key, value) =>
        key === 'samples' && !hasSamples ? undefined : value,
      );
      const answer = { ok: isAnswered(now), json: async () => body } as Response;
      // Body and status are settled before the wait, so a late response brings old data. Requests
      // 4, 8, 12 and so on are late, and the wait passes only as simulated time advances.
      if (lateS > 0 && ++asked % 4 === 0) await new Promise((done) => setTimeout(done, lateS * 1000));
      return answer;
    },
    autoStart: true,
  });
  async function play(seconds: number, afterFrame: (time: number) => void = () => {}): Promise<void> {
    for (let time = 0; time < seconds; time += STEP_S) {
      // The asynchronous variant lets the promises of pending requests settle between timers. The
      // clock moves before the frame is drawn, so `afterFrame` gets 0 when 0.1 s have already
      // passed.
      await vi.advanceTimersByTimeAsync(STEP_S * 1000);
      preview.update();
      afterFrame(time);
    }
  }
  return { preview, group, data, play };
}

test.each([
  ['2026-03-20T09:15', 'runway 36', Number.NaN],
  ['2026-07-15T09:15', 'runway 18', Number.NaN],
  ['2026-12-27T13:40', 'silence in a turn', Number.NaN],
  ['2026-12-27T20:05', 'silence in a turn', Number.NaN],
  ['2026-12-27T20:05', 'requests that fail for 40 s', 385],
  ['2026-12-27T20:55', 'requests that fail for 40 s', 450],
])(
  'from %s (%s) the reported aircraft at Taichung land, park and depart without a jump',
  async (from, _what, failsAfterS) => {
    const start = Date.parse(`${from}:00+08:00`) / 1000;
    // With NaN both comparisons are false, so every request is answered. With 385, requests fail
    // between 385 s and 425 s after the start.
    const isAnswered = (now: number) => !(now - start > failsAfterS && now - start < failsAfterS + 40);
    const { preview, group, data, play } = openObservations(start, { isAnswered });
    const watch = createSceneWatch({
      group,
      stands: parkingPositionsOf('RCMQ'),
      flightCodeOf: ({ userData }) => preview.name(userData['flightId']),
    });
    const hits = new Set<string>();
    await play(PLAYED_S, (time) => {
      watch.check(time);
      for (const [id, model] of preview.airframes.models) {
        const hit = buildingUnder(model, data);
        if (hit) hits.add(`${preview.name(id)} in ${hit.id}`);
      }
    });
    const { faults, relocations, counts, drawnPositions } = watch.report();
    expect([...faults, ...relocations, ...hits]).toEqual([]);
    // Counts the movements expected between the first and the last drawn moment, so nothing
    // outside the drawn period is demanded.
    const happened = Object.entries(
      countExpectedMovements('RCMQ', drawnPositions[0].renderTime, drawnPositions.at(-1)!.renderTime),
    );
    // A kind is missed only if it was expected and never seen. The numbers need not agree.
    const missed = happened.filter(([kind, times]) => times > 0 && counts[kind as keyof typeof counts] === 0);
    // The second value requires at least two kinds of expected movements, so a quiet period cannot
    // pass.
    expect([missed, happened.filter(([, times]) => times > 0).length > 1]).toEqual([[], true]);
    expect(measureAccuracy('RCMQ', drawnPositions).faults).toEqual([]);
    preview.dispose();
  },
);

/**
 * In both real pauses timers go on but no frames are drawn. Only 'hidden page' also tells the page
 * that it is hidden.
 */
type Pause = 'none' | 'hidden page' | 'no frames';

/** Returns all received aircraft three seconds after each pause. */
async function sightings(pause: Pause) {
  const { preview, play } = openObservations(Date.parse('2026-12-27T09:10:00+08:00') / 1000);
  const seen: Map<string, { name: string; at: Vector3; speedMps: number }>[] = [];
  for (const awayS of AWAY_S) {
    await play(60);
    // Without a pause, the same time is played with frames, so that each visit can be compared
    // with the visit of the same index in the other runs.
    if (pause === 'none') await play(awayS);
    else {
      if (pause === 'hidden page') setPageVisible(false);
      await vi.advanceTimersByTimeAsync(awayS * 1000);
      setPageVisible(true);
    }
    await play(3);
    const heard = preview.snapshot().filter(({ row }) => Date.now() / 1000 - row.observed_at < HEARD_S);
    seen.push(
      new Map(
        heard.flatMap(({ row, position }) => {
          const speedMps = (row.speed_kmh ?? 0) / 3.6;
          return position ? [[row.id, { name: preview.name(row.id), at: new Vector3(...position), speedMps }]] : [];
        }),
      ),
    );
  }
  preview.dispose();
  return seen;
}

test("after a pause, Taichung's aircraft are where a page without a pause draws them", async () => {
  const steady = await sightings('none');
  expect(Math.max(...steady.map(({ size }) => size))).toBeGreaterThan(2);
  for (const pause of ['hidden page', 'no frames'] as const) {
    const left = await sightings(pause);
    const faults = steady.flatMap((drawn, visit) =>
      [...drawn].flatMap(([id, { name, at, speedMps }]) => {
        // An aircraft missing after the pause gives NaN, which is below no limit, and is therefore
        // a fault. The limit is one second of flight but at least 30 m: at 80 m/s it is 80 m.
        const apart = left[visit].get(id)?.at.distanceTo(at) ?? Number.NaN;
        // Each aircraft has its own clock. After a pause, this clock may take minutes to make up for the last second.
        return apart < Math.max(30, speedMps) ? [] : `${pause} for ${AWAY_S[visit]} s: ${name} ${Math.round(apart)} m`;
      }),
    );
    expect(faults).toEqual([]);
  }
});

/**
 * The first entry is the reference for all others, so `steady` must stay first.
 */
const PACES: Record<string, Omit<Pace, 'seconds'>> = {
  steady: { frameMs: 50 },
  'two or three frames per second': { frameMs: 400 },
  'one frame per second': { frameMs: 1000 },
  'long tasks': { frameMs: 50, haltsS: [0.3, 0.8, 2], everyS: 14 },
};

test.each([true, false])(
  "Taichung's aircraft are in the same places at any frame rate (with earlier reports: %s)",
  async (hasSamples) => {
    const seen: Record<string, Vector3>[][] = [];
    for (const pace of Object.values(PACES)) {
      // Each pace begins at the same simulated time, so looks with the same index show the same
      // minute.
      const start = Date.parse('2026-12-27T09:12:00+08:00') / 1000;
      const { preview } = openObservations(start, { hasSamples });
      // `performance` is simulated too, so the loop measures its frames in simulated time.
      const { loop } = openFrameLoop({ observations: preview }, { clock: () => performance.now() });
      const looks: Record<string, Vector3>[] = [];
      for (let minute = 0; minute < 4; minute++) {
        await playFrames(loop, { seconds: 60, ...pace });
        const drawn = preview.snapshot().filter(({ position }) => position);
        looks.push(Object.fromEntries(drawn.map(({ row, position }) => [row.id, new Vector3(...position!)])));
      }
      preview.dispose();
      vi.useRealTimers();
      seen.push(looks);
    }
    const [steady, ...others] = seen;
    const places = steady.flatMap((look, minute) => Object.entries(look).map(([id, place]) => ({ minute, id, place })));
    // Counts sightings over all four minutes, so one aircraft can count up to four times.
    expect(places.length).toBeGreaterThan(6);
    const apart = others.flatMap((looks, index) =>
      places.flatMap(({ minute, id, place }) => {
        const metres = looks[minute][id]?.distanceTo(place) ?? Number.NaN;
        // The index is one higher because the steady pace was taken out of the list. An aircraft
        // that is missing at another pace gives NaN and is reported.
        return metres < 20 ? [] : `${Object.keys(PACES)[index + 1]}, minute ${minute}: ${id} ${Math.round(metres)} m`;
      }),
    );
    expect(apart).toEqual([]);
  },
);

const POLL_S = 15;

/**
 * How a page differs from the steady one. `hasSamples` and `lateS` go to the simulated host, and
 * the rest decides when the page opens and draws.
 */
type Page = Pick<ObservationsOptions, 'hasSamples' | 'lateS'> & {
  /** How much later than the other page this one is opened, seconds. */
  openedS?: number;
  frameMs?: number;
  awaysS?: readonly number[];
};

async function looksOf(start: number, { openedS = 0, frameMs = 100, awaysS, ...answers }: Page): Promise<Look[]> {
  const opened = start + openedS;
  const { preview } = openObservations(opened, answers);
  const { loop } = openFrameLoop({ observations: preview }, { clock: () => performance.now() });
  // A page opened later plays less before its first look, so both pages start looking at the same
  // moment. Opened 2 s later, it plays 13 s instead of 15 s.
  await playFrames(loop, { seconds: POLL_S - openedS, frameMs });
  const heardSince = new Map<string, number>();
  // `places` has every aircraft with a position. `known` has only those in the latest response
  // that were first heard at least the display delay ago. One that the page has not seen yet
  // counts as heard just now.
  function see(): Look {
    const now = Date.now() / 1000;
    // Goes back to the page's latest request. For a page opened at 2 s, at 40 s this is 38 % 15 =
    // 8 s earlier, at 32 s.
    const { rows } = createTaichungResponse(Math.floor(now - ((now - opened) % POLL_S)));
    const seen = preview.snapshot();
    // Keeps the time of the first report. Later reports must not replace it, or an aircraft heard
    // all the time would never become known.
    for (const { row } of seen) if (!heardSince.has(row.id)) heardSince.set(row.id, row.observed_at);
    return {
      places: Object.fromEntries(
        seen.flatMap(({ row, position }) => (position ? [[row.id, new Vector3(...position)]] : [])),
      ),
      known: rows.map(({ id }) => id).filter((id) => (heardSince.get(id) ?? now) <= now - OBSERVATION_DISPLAY_DELAY),
    };
  }
  const looks = await takeLooks({ loop, frameMs, awaysS, see, count: 60 });
  preview.dispose();
  vi.useRealTimers();
  return looks;
}

test.each<[string, string, Page]>([
  ['2026-12-23T17:31', 'is opened two seconds later', { openedS: 2, frameMs: 1000 }],
  ['2026-12-25T17:31', 'is opened two seconds later', { openedS: 2, frameMs: 100 / 3, hasSamples: false }],
  ['2026-12-25T20:25', 'is opened two seconds later', { openedS: 2, frameMs: 500, hasSamples: false }],
  ['2026-12-25T20:25', 'is hidden now and then', { awaysS: [0.5, 3, 10, 40], frameMs: 500 }],
  ['2026-12-25T20:25', 'is hidden now and then', { awaysS: [0.5, 3, 10], frameMs: 100 / 3, hasSamples: false }],
  ['2026-12-25T20:25', 'gets some responses 20 s late', { lateS: 20 }],
  ['2026-12-23T17:40', 'gets some responses 29 s late', { lateS: 29, hasSamples: false }],
])("from %s: a page that %s has Taichung's aircraft in the same places (%o)", async (from, _what, page) => {
  const start = Date.parse(`${from}:00+08:00`) / 1000;
  // The steady page gets the same choice of samples, so only the opening, the pauses, the frame
  // rate or the late responses can differ. The pages run one after the other because each sets the
  // simulated clock.
  const steady = await looksOf(start, { hasSamples: page.hasSamples });
  expect(findApart(steady, await looksOf(start, page))).toEqual([]);
  // Needs more than three different known aircraft over all looks, or the comparison would prove
  // little.
  expect(new Set(steady.flatMap(({ known }) => known)).size).toBeGreaterThan(3);
});
