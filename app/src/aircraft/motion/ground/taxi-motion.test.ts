/*
 * Drives simulated aircraft frame by frame along short straight routes with hand-checkable
 * distances, and checks where they stop, what phase they report and which inputs are refused. A
 * taxi or departure motion is built from a route, the real `locateOnRoute` and the overlap test
 * `clear`, then advanced by calling `sample` with seconds and the footprints in the way. Each
 * motion carries its progress from one `sample` to the next, so the order of calls within a test
 * matters. Departure routes first pass through `buildDepartureSegments`, whose two segments the
 * motion needs.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { aircraftFootprint, type Footprint } from '../../placement/footprints';
import { footprintsOverlap } from '../../placement/ground-obstacles';
import { simulationPhaseText } from '../phase-text';
import { createDepartureMotion, type DepartureMotionOptions } from './departure-motion';
import { buildDepartureSegments } from './departure-segments';
import type { DepartureRoute, RouteStation } from './planner';
import { createRouteBlockScanner } from './route-block-scanner';
import { locateOnRoute } from './route-stations';
import { createTaxiMotion, type TaxiMotionOptions } from './taxi-motion';

/**
 * The moving aircraft and the parked obstacles share this model, so one footprint shape decides
 * when they touch.
 */
const MODEL = 'A320';
const clear = (model: string, point: PlanPoint, yaw: number, occupants: readonly Footprint[]): boolean => {
  const own = aircraftFootprint(model, point, [Math.cos(yaw), -Math.sin(yaw)]);
  return !occupants.some((other) => footprintsOverlap(own, other));
};
/**
 * Obstacles stand on the line z = 0, which the routes also follow, so x alone decides whether they
 * are in the way.
 */
const parkedAt = (x: number) => aircraftFootprint(MODEL, [x, 0], [1, 0]);
const range = (count: number) => [...new Array(count).keys()];

// ── Forward ──

const stations = range(101).map(
  (index): RouteStation => ({ point: [index * 2, 0], distance: index * 2, yaw: 0, limit: index === 100 ? 0 : 8 }),
);
/**
 * The length, the last station and the stand's centre must agree: 101 stations, 2 m apart, end at
 * 200 m, where the limit is 0.
 */
const route = { stations, length: 200, model: MODEL, layout: { center: [200, 0] as PlanPoint, yaw: 0 } };
const radius = 30;

// Both rows must meet the same bounds, so the scanner may not change where the aircraft stops.
test.each<[string, Partial<TaxiMotionOptions>]>([
  ['metre by metre', {}],
  ['with a scanner', { blockedAt: createRouteBlockScanner(route, { locate: locateOnRoute, clear, radius }) }],
])('a taxiing aircraft stops before an obstacle, and parks when it is gone: %s', (_way, change) => {
  // The loop below finds the first whole metre at which the footprints overlap. The expected gap
  // of about 3 to 5 m is measured from there, so it doesn't depend on the aircraft's size.
  const motion = createTaxiMotion(route, { locate: locateOnRoute, clear, ...change });
  const other = parkedAt(150);
  let first = 0;
  while (clear(MODEL, [first, 0], 0, [other])) first += 1;
  for (let frame = 0; frame < 900; frame++) motion.sample(0.1, [other]);
  const waiting = { ...motion.sample(0.1, [other]) };
  expect(waiting).toMatchObject({ blocked: true, parked: false, phase: '滑行等待（模型估算）' });
  expect(waiting.speed).toBeLessThan(0.05);
  expect(waiting.distance).toBeGreaterThan(first - 5.1);
  expect(waiting.distance).toBeLessThan(first - 2.9);

  // The same motion continues from its waiting position. An obstacle at 1000 m is far beyond the
  // 200 m route, and 900 frames of 0.1 s give it 90 s to finish.
  for (let frame = 0; frame < 900; frame++) motion.sample(0.1, [parkedAt(1000)]);
  expect(motion.sample(0.1)).toMatchObject({ parked: true, distance: 200, speed: 0, phase: '停妥（模型估算）' });
});

// At 8 m/s, an unlimited frame of 5 s would cover about 40 m and could jump over an obstacle.
test('a long frame does not move an aircraft farther than a tenth of a second does', () => {
  const [slow, quick] = [5, 0.1].map((dt) => {
    const motion = createTaxiMotion({ ...route, initialSpeed: 8 }, { locate: locateOnRoute, clear });
    return motion.sample(dt).distance;
  });
  // Exact equality shows that both frames use the same time step. The lower bound rules out two
  // aircraft that stand still: 8 m/s for 0.1 s is about 0.8 m.
  expect(slow).toBe(quick);
  expect(slow).toBeGreaterThan(0.7);
});

// With `airLength` 60, the aircraft touches down 60 m along the route. An obstacle centred at 50 m
// overlaps its footprint there, while one at 150 m leaves that point free.
test('a landing is given up if something blocks its touchdown point, but not if it is farther along', () => {
  const land = (x: number) =>
    createTaxiMotion(
      { ...route, airLength: 60, initialSpeed: 8 },
      { locate: locateOnRoute, clear, abortAirborne: true },
    ).sample(0.1, [parkedAt(x)]);
  // Distance 0 and speed 8 are the starting values, so the landing is given up before the first
  // frame moves the aircraft.
  expect(land(50)).toMatchObject({ aborted: true, reason: 'runway-obstructed', distance: 0, speed: 8 });
  expect(land(150)).toMatchObject({ aborted: false, blocked: false });
});

// ── Back, and away ──

/** Pushed 40 m back along −x, then 60 m forward along +x, without the turn that a real route has in between. */
function departure(change: (stations: RouteStation[]) => void = () => {}): DepartureRoute {
  // Distance grows throughout while x turns round: 40 m is x = −40, 42 m is x = −38 and 100 m is x
  // = 20. The yaw stays 0, so the nose points along +x and the first part is travelled backwards.
  const all = range(51).map((index): RouteStation => {
    const distance = index * 2;
    return {
      point: [distance <= 40 ? -distance : distance - 80, 0],
      distance,
      yaw: 0,
      limit: distance <= 40 ? 1.8 : 8,
    };
  });
  change(all);
  return { stations: all, length: 100, pushLength: 40, runway: '05', score: 0, distance: 0, speed: 0 };
}

// The second part counts its distances from 0 again, so its length is 100 − 40 = 60. Both ends
// need a limit of 0, although the stations there start with 1.8 and 8.
test('a valid route is split where the pushback ends, and each part ends with a stop', () => {
  const { segments } = buildDepartureSegments(departure());
  const [pushback, taxi] = segments!;
  expect([pushback.length, taxi.length, taxi.stations[0]!.distance]).toEqual([40, 60, 0]);
  for (const { stations: part } of segments!) expect(part[part.length - 1]!.limit).toBe(0);
});

// Each row spoils one property of a valid route. The number is the station at which the fault is
// noticed, or null if it concerns the whole route. Turning station 0 round is reported at station
// 1, where the first step ends. Station 5 lies at 10 m, so a distance of 1 falls behind station 4
// at 8 m. A push length of 41 fails because stations lie only at even metres.
test.each<[string, number | null, (route: DepartureRoute) => void]>([
  ['invalid-route-envelope', null, (bad) => (bad.pushLength = 100)],
  ['nonfinite-or-negative-station', 5, ({ stations: [, , , , , bad] }) => (bad!.limit = -1)],
  ['nonmonotone-station-distance', 5, ({ stations: [, , , , , bad] }) => (bad!.distance = 1)],
  ['zero-distance-heading-flip', 5, ({ stations: all }) => (all[5] = { ...all[4]!, yaw: 0.1 })],
  ['inconsistent-station-distance', 5, ({ stations: [, , , , , bad] }) => (bad!.distance += 0.1)],
  ['sideways-station-heading', 1, ({ stations: all }) => (all[0]!.yaw = Math.PI)],
  ['abrupt-station-curvature', 5, ({ stations: [, , , , , bad] }) => (bad!.yaw = 0.7)],
  ['incomplete-route-distance', null, (bad) => (bad.length = 101)],
  ['missing-pushback-transition', null, (bad) => (bad.pushLength = 41)],
])('%s', (reason, station, spoil) => {
  // `spoil` changes the route in place, so each row needs a new one.
  const bad = departure();
  spoil(bad);
  expect(buildDepartureSegments(bad)).toEqual({ segments: null, reason, station });
});

/**
 * `options` come last and can replace the defaults. Without `start`, the motion begins at the
 * start of the pushback.
 */
function depart(options: Partial<DepartureMotionOptions> = {}, start?: { distance: number; speed: number }) {
  const way = departure();
  const plan = { ...way, model: MODEL, segments: buildDepartureSegments(way).segments! };
  return createDepartureMotion(plan, { locate: locateOnRoute, clear, ...options }, start);
}

// A phase is recorded only when it changes, and `!frame` records the first one even if it is
// undefined. Frame 700 is checked before `pending` is cleared, so the crew can leave from the next
// frame at the earliest.
test('an aircraft is pushed back, waits until its crew has left, and taxis to the holding point', () => {
  let pending = true;
  const motion = depart({ dispatchOptions: () => ({ pending }) });
  const phases: (string | undefined)[] = [];
  for (let frame = 0; frame < 3000; frame++) {
    const { phase, pushStopped, groundDispatch, distance } = motion.sample(0.1);
    if (phases[phases.length - 1] !== phase || !frame) phases.push(phase);
    if (pushStopped) expect(distance).toBe(40);
    if (frame === 700) {
      expect(groundDispatch).toMatchObject({ phase: 'planning', label: '地勤撤離路徑準備中（推估）' });
      pending = false;
    }
  }
  // The whole list is compared, so a phase that is skipped, repeated later or out of order fails
  // the test. The undefined entry stands for frames without a phase.
  expect(phases).toEqual([
    '推出（模型估算）',
    '推出完成，停穩（模型估算）',
    undefined,
    '拖桿脫離・煞車確認（模型推估）',
    '人車撤離中（模型推估）',
    '地勤確認・原地等待（模型推估）',
    '地勤敬禮放行（模型推估）',
    '前向滑行（模型估算）',
    '等待點停止（模型估算）',
  ]);
  // The distance counts both directions, 40 m back and 60 m forward, although the aircraft ends
  // only 20 m from its start.
  expect(motion.sample(0.1)).toMatchObject({ finished: true, distance: 100, speed: 0, reverse: false });
});

// These 300 s are as long as the complete departure above is given, yet the aircraft must still be
// at 40 m, where the pushback ends.
test('the crew stays while the services are not ready', () => {
  const motion = depart({ serviceReady: () => false });
  for (let frame = 0; frame < 3000; frame++) motion.sample(0.1);
  expect(motion.sample(0.1)).toMatchObject({ pushStopped: true, blocked: true, distance: 40 });
});

// The pushback's limit is 1.8 m/s, so 1.5 is accepted and 2 is refused. At 40 m no pushback is
// left to continue.
test.each([
  [{ distance: 10, speed: 1.5 }, true],
  [{ distance: 10, speed: 2 }, false],
  [{ distance: 40, speed: 0 }, false],
  [{ distance: Number.NaN, speed: 0 }, false],
])('a pushback that continues from %o: %s', (start, isSafe) => {
  // Creation is wrapped in a function because an unsafe start throws there, before any `sample`.
  const begin = () => depart({}, start);
  if (isSafe) expect(begin().sample(0.1).distance).toBeGreaterThan(10);
  else expect(begin).toThrow('Unsafe departure start');
});

// A note in full-width or ordinary brackets is dropped, along with spaces around it. Text that
// already begins with 模擬 gets no second prefix, and empty text gets a general label.
test.each([
  ['滑行（模型估算）', '模擬 · 滑行'],
  ['滑行 (模型銜接) ', '模擬 · 滑行'],
  ['模擬中', '模擬中'],
  ['', '模擬 · 模型動作'],
])('the phase %o is shown as %o', (text, shown) => {
  expect(simulationPhaseText(text)).toBe(shown);
});
