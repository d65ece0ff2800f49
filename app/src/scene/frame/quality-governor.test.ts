/*
 * Drives the quality governor on a simulated clock, with no real frames, canvas or timers. `setUp`
 * builds a governor from fakes and returns handles to feed it frame times, a device load, a
 * display mode or a changed view. Each status it reports lands in `history`, whose first entry
 * comes from the subscription during creation, so a length of 1 means that nothing has changed
 * since. The durations in the tests follow from the governor's one-second windows, its pauses
 * after a change and its trial length, and must be adapted together with those constants.
 */
import { Group, PCFShadowMap, Scene } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import type { DisplayMode, DisplayState } from '../../runtime/settings/display-settings';
import { createQualityGovernor, type QualityStatus } from './quality-governor';

const STRONG = { hardwareConcurrency: 16, deviceMemory: 16 };

function setUp({ native = false, hardware = STRONG, pixelRatio = 2 } = {}) {
  const document = Object.assign(new EventTarget(), { hidden: false });
  const events = new EventTarget();
  const history: QualityStatus[] = [];
  const timers: { callback: () => void; ms: number }[] = [];
  // Must remember the ratio that was set, since the governor calls `setPixelRatio` only if the new
  // ratio differs from the current one.
  let shownRatio = 0;
  const setPixelRatio = vi.fn((ratio: number) => void (shownRatio = ratio));
  const scheduler = { setFPS: vi.fn(), forceNextFrame: vi.fn() };
  let setMode: (mode: DisplayMode) => void = () => undefined;
  let key = '';
  const governor = createQualityGovernor({
    renderer: {
      getPixelRatio: () => shownRatio,
      setPixelRatio,
      shadowMap: { enabled: true, type: PCFShadowMap },
    } as never,
    scene: new Scene(),
    aircraftGroup: new Group(),
    settings: {
      // Calls the listener before returning, because the governor needs its first profile by the
      // time `bindFrameBudget` reads it.
      subscribe(listener: (state: DisplayState) => void) {
        setMode = (mode) => listener({ mode, persistent: true });
        setMode('auto');
        return () => undefined;
      },
    },
    pixelRatio,
    coarse: false,
    viewport: () => ({ width: 400, height: 800 }),
    measurementKey: () => key,
    hardware,
    document: document as never,
    events,
    runtime: () => ({ native }),
    schedule: (callback, ms) => timers.push({ callback, ms }),
    // Ignores the handle and drops the newest timer, which is enough while at most one is pending.
    cancel: () => timers.pop(),
    onChange: (status) => history.push(status),
  });
  governor.bindFrameBudget(scheduler);

  // Shared by all calls of `run`, so consecutive runs form one uninterrupted timeline.
  let now = 0;
  /** Frames of one length for so many seconds. */
  const run = (intervalMs: number, seconds: number, cpuMs = 3) => {
    const end = now + seconds * 1000;
    while (now < end) governor.observe(cpuMs, (now += intervalMs));
  };
  const setLoad = (level: number, lowPower = false) => {
    globalThis.airportDeviceLoad = { level, lowPower };
    events.dispatchEvent(new Event('airport-device-load'));
  };
  return {
    governor,
    history,
    scheduler,
    setPixelRatio,
    timers,
    run,
    setLoad,
    setMode: (mode: DisplayMode) => setMode(mode),
    // The key only grows, so it never equals an earlier one.
    moveView: () => (key += 'x'),
    last: () => history.at(-1)!,
  };
}

// The load is a global and would otherwise leak into the next test.
afterEach(() => {
  globalThis.airportDeviceLoad = undefined;
});

test('detail is reduced after 2 s of slow frames or 1 s of very slow ones, and then stays for 2.5 s', () => {
  const slow = setUp();
  // The first frame has no interval, so 1.9 s of 20 ms frames complete just one window of 1000 ms.
  // The second ends at 2.02 s.
  slow.run(20, 1.9);
  expect(slow.last().level).toBe(2);
  slow.run(20, 0.3);
  expect(slow.last()).toMatchObject({ level: 3, resolutionLevel: 2 });

  const severe = setUp();
  severe.run(40, 1.2);
  expect(severe.last().level).toBe(3);
});

test("detail increases after a minute of fast frames, up to the device's limit", () => {
  const { history, run } = setUp();
  run(16.6, 59);
  expect(history).toHaveLength(1);
  run(16.6, 200);
  expect(history.map(({ level }) => level)).toEqual([2, 1, 0]);

  const weak = setUp({ hardware: { hardwareConcurrency: 4, deviceMemory: 2 } });
  weak.run(16.6, 200);
  expect(weak.history).toHaveLength(1);
});

test('detail does not increase if frames are fast but need 7 ms of script time', () => {
  const { history, run } = setUp();
  // 7 ms is no longer below the limit for good frames, but not slow either at 60 FPS (0.65 × 16.7
  // = 10.8 ms).
  run(16.6, 100, 7);
  expect(history).toHaveLength(1);
});

test('detail stays the same while the view moves', () => {
  const { history, run, moveView } = setUp();
  for (let step = 0; step < 40; step += 1) {
    // 0.4 s never fills a window of 1 s, and each new key discards what was measured so far.
    run(40, 0.4);
    moveView();
  }
  expect(history).toHaveLength(1);
});

test.each([
  { name: 'stays when frames get 10 % shorter', during: 34, level: 3 },
  { name: 'is undone when they hardly do', during: 37, level: 2 },
])('a trial with fewer pixels $name', ({ during, level }) => {
  const { history, last, run, moveView } = setUp();
  run(40, 1.2); // least detail
  // A pause of 2.5 s, then 3 s of slow windows as the baseline for the trial.
  run(40, 2.5 + 3);
  expect(last()).toMatchObject({ level: 3, resolutionLevel: 3 });
  run(during, 2.5 + 3.2);
  expect(last().resolutionLevel).toBe(level);
  // 34 ms gives 1 - 34 / 40 = 0.15, above the required 0.1; 37 ms gives only 0.075.
  expect(last().resolutionGain).toBeCloseTo(1 - during / 40);
  const changes = history.length;
  run(40, 110);
  // A new view lifts the verdict that fewer pixels are useless; the two-minute wait still applies.
  moveView();
  expect(history).toHaveLength(changes); // no other trial for two minutes
  run(40, 20);
  // If the trial was kept, the resolution is already at its lowest, so no other can follow.
  expect(history.length > changes).toBe(level === 2);
});

test('a trial with fewer pixels ends when the view moves', () => {
  const { last, run, moveView } = setUp();
  run(40, 1.2);
  run(40, 5.5);
  expect(last().resolutionLevel).toBe(3);
  moveView();
  // The governor notices the new key only when it observes the next frame.
  run(40, 0.1);
  expect(last().resolutionLevel).toBe(2);
});

test('in the app, a higher device load counts at once, and a lower one after a minute', () => {
  const { governor, last, scheduler, setLoad, setPixelRatio, timers } = setUp({ native: true });
  expect(governor.profile).toMatchObject({ pixelRatio: 1.5, fps: null });

  setLoad(3);
  expect(last()).toMatchObject({ pixelRatio: 0.75, fps: 15, shadows: false, powerProtection: '溫度保護' });
  expect(last()).toMatchObject({ detailScale: 0.22, detailCulling: true, contextDistance: 2000, effects: 'low' });
  expect(scheduler.setFPS).toHaveBeenLastCalledWith(15);
  expect(setPixelRatio).toHaveBeenLastCalledWith(0.75);

  setLoad(0);
  expect(last().fps).toBe(15);
  expect(timers).toMatchObject([{ ms: 60_000 }]);
  // Fake timers don't follow the clock of `run`, so the minute is ended by hand.
  timers.pop()!.callback();
  expect(last()).toMatchObject({ pixelRatio: 1.5, fps: null, shadows: true, powerProtection: undefined });
});

test.each([
  { mode: 'auto', level: 1, lowPower: false, pixelRatio: 1, fps: null, powerProtection: '溫度保護' },
  { mode: 'auto', level: 0, lowPower: true, pixelRatio: 1, fps: null, powerProtection: '低耗電保護' },
  { mode: 'auto', level: 2, lowPower: true, pixelRatio: 0.75, fps: 30, powerProtection: '溫度與低耗電保護' },
  { mode: 'quality', level: 0, lowPower: false, pixelRatio: 2, fps: null, powerProtection: undefined },
  { mode: 'quality', level: 1, lowPower: false, pixelRatio: 2, fps: 30, powerProtection: '溫度保護' },
] as const)(
  'load $level, saving power $lowPower, mode $mode: $pixelRatio, $fps FPS',
  ({ level, lowPower, ...status }) => {
    const { last, setLoad, setMode } = setUp({ native: true });
    setMode(status.mode);
    setLoad(level, lowPower);
    expect(last()).toMatchObject(status);
  },
);

test('the mode for high quality is never reduced, however slow the frames are', () => {
  const { last, history, run, setMode } = setUp();
  setMode('quality');
  run(60, 20);
  // One entry for the initial `auto`, one for the switch to `quality`.
  expect(history).toHaveLength(2);
  expect(last()).toMatchObject({ mode: 'quality', pixelRatio: 2, detailCulling: false });
});
