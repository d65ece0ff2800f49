/*
 * Checks the progress detector, the next-station estimator and the two notice senders against
 * simulated times, so no test has to wait. Helpers turn distances or places along a line into
 * fixes, and pass the timestamp of each fix as the current time too. The tested objects keep state
 * between calls, so the order of the steps matters.
 */
import { expect, test, vi } from 'vitest';
import { offlineMetroNetwork } from '../transit/offline-network';
import { fixAt, offsetGeoPoint } from '../transit/transit.fixture';
import { createNextStationEstimator } from './next-station';
import { createGuidanceNotices, createTransferReminder } from './notices';
import { createProgressDetector, type ProgressTarget } from './progress-detector';

const T = offlineMetroNetwork.fetched_at * 1000;
const target = (mode: string, more = {}): ProgressTarget => ({
  key: mode,
  mode,
  from: offsetGeoPoint(0, 0),
  to: offsetGeoPoint(2000, 0),
  ...more,
});

/** Fixes as [second, metres east, speed]. */
function play(aim: ProgressTarget, fixes: number[][], detector = createProgressDetector()) {
  return fixes.map(([second = 0, east = 0, speed]) => {
    const time = T + second * 1000;
    const { action, status } = detector.observe(fixAt(offsetGeoPoint(east, 0), { speed }, time), aim, time);
    return action ?? status;
  });
}
/**
 * Positions at constant speed: `steady([0, 4, 8], 1920, 1)` gives 1920, 1924 and 1928 m.
 */
const steady = (seconds: number[], from: number, speed: number) =>
  seconds.map((second) => [second, from + speed * (second - seconds[0]!), speed]);

// The goal is at 2000 m. In the first case, the fix at 8 s completes both the three fixes and the
// 8 s dwell. The gap of 16 s exceeds the permitted 15 s and restarts the count. Boarding needs the
// fix at 0 m, which shows the traveller near the start; the fixes at 120, 168 and 216 m then last
// 16 s and span 96 m.
test.each<[string, ProgressTarget, number[][], string]>([
  ['arrival, once', target('walk'), steady([0, 4, 8, 12], 1920, 1), 'arriving arriving arrive advanced'],
  ['two fixes are no evidence', target('walk'), steady([0, 10], 1920, 1), 'arriving arriving'],
  ['a gap drops it', target('walk'), steady([0, 4, 20], 1920, 1), 'arriving arriving arriving'],
  [
    'the last circle is small',
    target('walk', { finalDestination: true }),
    steady([0, 4, 8], 1920, 1),
    'tracking tracking tracking',
  ],
  ['a jump', target('walk'), steady([0, 1], 0, 200), 'tracking weak'],
  ['boarding', target('wait'), [[0, 0, 0], ...steady([10, 18, 26], 120, 6)], 'tracking tracking tracking board'],
  ['passing by is none', target('wait'), steady([10, 18, 26], 200, 6), 'tracking tracking tracking'],
  [
    'nor is the other way',
    target('wait'),
    [[0, 0, 0], ...steady([10, 18, 26], -120, -6).map(([s, m]) => [s!, m!, 6])],
    'tracking tracking tracking tracking',
  ],
])('detects progress: %s', (_, aim, fixes, expected) => expect(play(aim, fixes).join(' ')).toBe(expected));

test('keeps an overshoot after an interruption, and ends it back at the station', () => {
  const detector = createProgressDetector();
  expect(play(target('metro'), [[0, 2000, 0], ...steady([12, 20, 28], 2200, 10)], detector).at(-1)).toBe('overshot');
  // Clears samples and streaks but not the passed goal, so the fix at 2400 m still gives
  // `overshot`.
  detector.interrupt();
  expect(
    play(
      target('metro'),
      [
        [40, 2400, 0],
        [100, 2000, 0],
      ],
      detector,
    ),
  ).toEqual(['overshot', 'arriving']);
});

test('estimates by running and dwell times, ends the estimate in time and corrects it at a station', () => {
  const { stations, edges } = offlineMetroNetwork.patterns.find(({ id }) => id.startsWith('TRTC:BL'))!;
  const leg = { mode: 'rail', system: 'TRTC', stations: stations.slice(0, 4) };
  const [first, second, third] = edges.map((edge) => (edge![0] + edge![1]) * 1000) as [number, number, number];
  const estimator = createNextStationEstimator();
  // Index 4 is outside a ride of four stops. The refused call also forgets any earlier position,
  // so the valid one must come second.
  expect([estimator.anchor(leg, { now: T, index: 4 }), estimator.anchor(leg, { now: T })]).toEqual([false, true]);
  expect(estimator.transferReminderAt(leg, T)?.at).toBe(T + first + second);
  expect([T + first - 1, T + first].map((now) => estimator.view(leg, now)?.nextId)).toEqual(stations.slice(1, 3));
  // One millisecond after the three sections plus 300 s of overtime. The estimator then repeats
  // its last estimate, index 1 from `T + first`, as stale.
  const lapsed = T + first + second + third + 300_001;
  expect(estimator.view(leg, lapsed)).toMatchObject({ index: 1, stale: true });

  const stop = offlineMetroNetwork.stations[stations[2]!]!;
  // A stay must last 5 s, so the fix at 4000 ms is too early and the one at 6000 ms moves the
  // train to stop 2.
  const stay = [0, 2000, 4000, 6000].map((ms) =>
    estimator.observePosition(leg, fixAt(stop, {}, lapsed + ms), lapsed + ms),
  );
  expect([stay, estimator.view(leg, lapsed + 6000)]).toMatchObject([
    [false, false, false, true],
    { index: 2, stale: false },
  ]);
});

test('finds the next station from positions for a delayed train and for one that turns back', () => {
  const { stations, edges } = offlineMetroNetwork.patterns.find(({ id }) => id.startsWith('TRTC:BL'))!;
  const leg = { mode: 'rail', system: 'TRTC', stations: stations.slice(0, 5) };
  const stops = stations.map((id) => offlineMetroNetwork.stations[id]!);
  const late = T + 2 * (edges[0]![0] + edges[0]![1]) * 1000;
  const estimator = createNextStationEstimator();
  estimator.anchor(leg, { now: T });
  expect(estimator.view(leg, late)?.nextId).not.toBe(stations[1]);

  /** Positions in stops, so that 0.5 is half-way to the second one. */
  function nextAt(place: number, at: number): string | undefined {
    const [here, next, share] = [stops[Math.floor(place)]!, stops[Math.floor(place) + 1]!, place % 1];
    const latitude = here.latitude + (next.latitude - here.latitude) * share;
    const longitude = here.longitude + (next.longitude - here.longitude) * share;
    estimator.followPosition(leg, fixAt({ latitude, longitude }, {}, at), at);
    return estimator.view(leg, at)?.nextId;
  }
  // From 2.5 to 2.4 is less than the threshold of 0.2, so the direction stays. At 2.2 the train is
  // 0.3 behind and turns back, so stop 2 is next instead of 3. At 0.9, after 0.6, it turns forward
  // again.
  const named = [0.5, 1.5, 2.5, 2.4, 2.2, 1.8, 0.8, 0.6, 0.9, 1.2].map((place, index) =>
    stations.indexOf(nextAt(place, late + 1000 * index)!),
  );
  expect(named).toEqual([1, 2, 3, 3, 2, 1, 0, 0, 1, 2]);

  const remindedAt = (place: number, at: number) => nextAt(place, at) && estimator.transferReminderAt(leg, at)?.at;
  expect(remindedAt(0.8, late + 11_000)).toBeUndefined(); // The train goes back.
  expect(remindedAt(1.5, late + 12_000)).toBeGreaterThan(late);
});

test('updates the reminder until it is due, even if the handler fails', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const sink = vi.fn(() => {
    throw new Error('no native side');
  });
  const reminder = createTransferReminder(sink);
  const update = (at: number, now: number) => reminder.update({ key: 'k', station: '西門', at, estimated: true }, now);
  // Both times round down to step 10 of 3000 ms, so the handler is called once. 33,000 begins step
  // 11 and is sent.
  expect([update(30_000, 0), update(32_999, 0), sink.mock.calls.length]).toEqual([null, null, 1]);
  expect(update(33_000, 33_000)?.text).toBe('推估下一站 西門，請準備下車轉乘。');
  // The key was already due, so this time is not sent. The second `clear` finds nothing left to
  // withdraw.
  update(90_000, 34_000);
  reminder.clear();
  reminder.clear();
  expect(sink.mock.calls).toMatchObject([[{ at: 30_000 }], [{ at: 33_000 }], [null]]);
});

test('reports a weak signal after 15 s, once per period and once in five minutes', () => {
  const told: number[] = [];
  let second = 0;
  const notices = createGuidanceNotices(() => told.push(second));
  // The first spell is too short. The second is reported at 20 + 15 = 35, which blocks the third
  // at 125 because the cooldown lasts until 335. The last is reported at 330 + 15 = 345.
  const spells = [
    [0, 14],
    [20, 100],
    [110, 200],
    [330, 900],
  ] as const;
  for (; second < 900; second += 1)
    notices.weak(
      spells.some(([from, to]) => second >= from && second <= to),
      'k',
      second * 1000,
    );
  expect(told).toEqual([35, 345]);
});
