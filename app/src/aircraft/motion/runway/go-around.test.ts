/*
 * Replays made-up arrivals report by report through `updateGoAround` and compares the label after
 * each one, then checks the evidence and the runway projection on which the go-around state rests.
 * The state lives on the aircraft object, so reports must be replayed in order of time.
 */
import { expect, test } from 'vitest';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { EASTWARD_BEARING, observed, report } from '../flight-reports.fixture';
import type { ObservedAircraft, PositionReport } from '../track/observed-aircraft';
import { runwayEvidence, runwayProjection } from './evidence';
import { goAroundLabel, updateGoAround } from './go-around';

const runway = {
  id: 'RUNWAY',
  kind: 'runway',
  name: '09/27',
  center: [1500, 0],
  points: [
    [0, 0],
    [3000, 0],
  ],
  width: 60,
};
const airport = { meta: { bearing: EASTWARD_BEARING }, features: [runway] } as unknown as AirportSceneData;

/** An arrival towards the runway's start: one report every 5 s, each with its height above the one before. */
function approach(
  steps: readonly number[],
  change: Partial<ObservedAircraft> = {},
  edit = (next: PositionReport) => next,
) {
  let height = 300;
  const reports = steps.map((step, index) => {
    height += step;
    // 350 m in 5 s is 70 m/s, which matches the 252 km/h. The factor 196.85 converts m/s to feet
    // per minute, so measured and reported climb agree.
    return edit(
      report(index * 5, {
        position: [-3500 + index * 350, height, 0],
        speed_kmh: 252,
        vertical_rate: (step / 5) * 196.85,
      }),
    );
  });
  // The retry count and the empty plan are there only to show whether a climb clears them.
  const aircraft = observed(reports, { arrivalRetry: 9, arrivalPlan: {} as never, ...change });
  const labels = reports.map(({ observed_at }) => {
    updateGoAround(aircraft, airport, observed_at);
    return goAroundLabel(aircraft);
  });
  return { aircraft, labels };
}
const PENDING = '進場轉爬升待確認';
const CLIMBING = '疑似復飛';

// Two climbs of 15 m gain 30 m and pass the limit of 20 m; two of 5 m gain only 10 m and stay
// pending. A level report resets the count of climbs but not the phase, so the next climb starts
// again as pending. One descent does not end a climb; the second in a row does.
test.each([
  ['two climbs of more than 20 m', [0, -20, -20, 15, 15], ['', '', '', PENDING, CLIMBING]],
  ['two small climbs', [0, -20, -20, 5, 5], ['', '', '', PENDING, PENDING]],
  ['a pause in the climb', [0, -20, -20, 15, 15, 0, 15], ['', '', '', PENDING, CLIMBING, CLIMBING, PENDING]],
  ['a new approach', [0, -20, -20, 15, 15, -20, -20], ['', '', '', PENDING, CLIMBING, CLIMBING, '']],
  ['a climb without a descent before', [0, 15, 15, 15], ['', '', '', '']],
])('%s', (_name, steps, expected) => {
  expect(approach(steps).labels).toEqual(expected);
});

test('an aircraft that climbs away has no stand to taxi to', () => {
  // The first climbing report is enough to clear the plan, although the go-around is still
  // pending.
  expect(approach([0, -20, -20, 15]).aircraft).toMatchObject({ arrivalPlan: undefined, arrivalRetry: 0 });
  expect(approach([0, -20, -20, -20]).aircraft.arrivalPlan).toBeDefined();
});

test('departures never go around, and the first report of another receiver resets the state', () => {
  const departure = approach([0, -20, -20, 15, 15], { matchedService: { kind: 'departure' } });
  expect(departure.labels.join('')).toBe('');
  // The source changes at 20 s. The reset also forgets the earlier descent, so the climb at 25 s
  // has nothing to follow and gets no label.
  const elsewhere = approach([0, -20, -20, 15, 15, 15], {}, (next) =>
    next.observed_at < 20 ? next : { ...next, source: 'MLAT' },
  );
  expect(elsewhere.labels.slice(3)).toEqual([PENDING, '', '']);
});

test('the evidence summarises the newest reports, and is calculated again only for a new one', () => {
  const { aircraft } = approach([0, -20, -20]);
  const evidence = runwayEvidence(aircraft, airport, 10);
  expect(evidence).toMatchObject({ connected: true, descending: true, rising: false, rise: -4, fresh: true });
  // At 46 s the newest report is 36 s old, just over the limit of 35 s. The same object is
  // returned with `fresh` changed in place.
  expect(runwayEvidence(aircraft, airport, 46)).toBe(evidence);
  expect(evidence.fresh).toBe(false);
  // The report at 10 s lies in the future at 9 s, so the summary is made anew from two reports.
  expect(runwayEvidence(aircraft, airport, 9).fixes).toHaveLength(2);
});

test('a runway is described in the direction of travel', () => {
  const west = runwayProjection(runway as never, [2900, 5.2, 10], Math.PI)!;
  expect(west).toMatchObject({ start: [3000, 0], along: 100, length: 3000 });
  expect(Math.abs(west.cross)).toBe(10);
  expect(west.point(100)).toEqual([2900, 0]);
  // Travel at right angles to the runway favours neither end, and the order of its points is kept.
  expect(runwayProjection(runway as never, [0, 0, 0], Math.PI / 2)?.start).toEqual([0, 0]);
});
