/*
 * Checks the hand-over from reported to simulated ground movement: first the evaluation of a
 * single report, then the continuation frame by frame, then the queue that prepares departure
 * plans. Reports are built from short histories around the time `SEEN`, and ages are seconds after
 * it. `open` joins the real continuation to stub routes, `at` plays one frame and `play` a run of
 * them. Frames build on one another within one `open`, so independent cases need their own.
 */
import { describe, expect, test, vi } from 'vitest';
import { type AircraftPose, createAircraftPose } from '../../../aircraft/motion/aircraft-pose';
import { buildDepartureSegments } from '../../../aircraft/motion/ground/departure-segments';
import { locateOnRoute } from '../../../aircraft/motion/ground/route-stations';
import { SCENE_CAPABILITIES } from '../../../airports/facts';
import { AIRCRAFT_DATABASE } from '../../../core/sources';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDeparturePlan, KaohsiungDepartureRoutes } from '../routes/departure-routes';
import { createGroundContinuation } from './ground-continuation';
import { evaluateObservedGround, type GroundObservation, type GroundSample } from './observed-ground';
import { createPreparationQueue } from './preparation-queue';

const SEEN = 1000;
const BEARING = 90; // an aircraft that heads east faces +x

const fix = (x: number, ago: number, speed_kmh: number, on_ground = true): GroundSample => ({
  position: [x, 5.2, 0],
  observed_at: SEEN - ago,
  on_ground,
  heading: 90,
  speed_kmh,
});
/**
 * The newest sample is also spread over the report itself, so that the report and the end of its
 * history agree. The spaces and lower case in `source_model` must not keep the type from being
 * recognised.
 */
const flightOf = (...history: GroundSample[]): GroundObservation => ({
  id: 'ABC123',
  model: 'A320',
  source_model: ' a320 ',
  model_source: AIRCRAFT_DATABASE.source,
  ...history[history.length - 1],
  history,
});
/**
 * The airborne sample is what marks this as an arrival: the same kind of movement without any sign
 * of a landing is ambiguous. The last two samples cover 50 m in 10 s, or 18 km/h, which fits the
 * reported 20 km/h.
 */
const taxiing = flightOf(fix(-900, 90, 240, false), fix(-50, 10, 20), fix(0, 0, 20));
/**
 * Moves from x = 10 to x = 0 while facing +x, so it rolls backwards at 1 m/s.
 */
const pushed = flightOf(fix(10, 10, 0), fix(0, 0, 5));

test.each<[string | null, Partial<GroundObservation>, number?]>([
  [null, {}],
  ['observation-buffer-active', {}, 45.9],
  ['observation-too-old-to-start', {}, 120.1],
  ['missing-observed-identity', { id: 'ABC12G' }],
  ['invalid-observation-time', {}, -16],
  ['inferred-source', { predicted: true }],
  ['unverified-observed-model', { model: 'A359', source_model: 'A359' }],
  ['unverified-observed-model', { model_source: 'schedule' }],
  ['observed-ground-required', { position: [0, 5.8, 0] }],
  ['observed-heading-required', { heading: null }],
  ['unsupported-observed-speed', { speed_kmh: 4 }],
  ['latest-history-mismatch', { speed_kmh: 21 }],
  ['insufficient-ground-movement', flightOf(fix(-50, 61, 20), fix(0, 0, 20))],
  ['ambiguous-ground-intent', flightOf(fix(-50, 10, 0), fix(0, 0, 20))], // a taxi out
  [null, { ...flightOf(fix(-50, 10, 20), fix(0, 0, 20)), lastAirborne: SEEN - 170 }],
  ['ambiguous-ground-intent', flightOf(fix(10, 10, 0), fix(0, 0, 6.5))],
  [null, pushed],
])('the check of an observation returns %s', (reason, change, age = 46) => {
  // The spread is shallow: a change of `speed_kmh` to 21 leaves the history ending at 20, which
  // causes the mismatch, whereas a change made by `flightOf` replaces the history too.
  const flight = { ...taxiing, ...change };
  expect(evaluateObservedGround({ flight, now: SEEN + age, bearing: BEARING }).reason).toBe(reason);
});

/** Returns the stations of a straight route along the x axis, with an aircraft that faces +x. */
const stationsOf = (from: number, to: number, limit: number, z = 0, distance = 0) =>
  Array.from({ length: Math.abs(to - from) + 1 }, (_, metre) => ({
    point: [from + Math.sign(to - from) * metre, z] as [number, number],
    yaw: 0,
    distance: distance + metre,
    limit,
  }));

/**
 * The pushback covers x = 10 to -70 in 81 stations, with distances 0 to 80. The taxi out returns
 * to x = 30 with distances 81 to 180, hence the lengths 80 and 180. The yaw stays 0 throughout, so
 * the first part is driven in reverse.
 */
function planOf(z: number): KaohsiungDeparturePlan {
  const stations = [...stationsOf(10, -70, 1.8, z), ...stationsOf(-69, 30, 7, z, 81)];
  const route = { stations, pushLength: 80, length: 180 };
  const estimate = { model: 'A320', standRef: '1', gate: null, atcClearance: false, positionKind: 'model_estimated' };
  return {
    ...route,
    ...estimate,
    segments: buildDepartureSegments(route).segments,
  } as unknown as KaohsiungDeparturePlan;
}

/**
 * Each stand costs `steps` yields plus the final return. Only stand 1 gets a plan; stand 2 ends
 * with null.
 */
const departuresOf = (z: number, steps = 1000) =>
  ({
    availableRefs: () => ['1', '2'],
    *routeSteps(_model: string, ref: string) {
      for (let step = 0; step < steps; step++) yield { phase: 'work' };
      return { plan: ref === '1' ? planOf(z) : null, reason: null };
    },
    locate: locateOnRoute,
    clear: () => true,
    serviceClear: () => true,
  }) as unknown as KaohsiungDepartureRoutes;

function open({ pushbackZ = 0 } = {}) {
  // A mock, so that a test can make the planner throw and count its calls.
  const route = vi.fn((): unknown => ({
    stations: stationsOf(0, 100, 5),
    length: 100,
    layout: { center: [100, 0], yaw: 0 },
  }));
  const data = { meta: { icao: 'RCKH', bearing: BEARING }, capabilities: { ...SCENE_CAPABILITIES.RCKH, ready: [] } };
  const continuation = createGroundContinuation({
    data: data as unknown as AirportSceneData,
    preview: true,
    layout: { stands: [{ id: 'STAND-1', kind: 'stand', name: '1', ref: '1', center: [100, 0] }] },
    approaches: {
      route,
      availableRefs: () => ['1'],
      locate: locateOnRoute,
      clear: () => true,
    } as unknown as KaohsiungArrivalRoutes,
    departures: departuresOf(pushbackZ),
    // With a clock that stands still, no elapsed time is measured, and the step count alone limits
    // the work per frame.
    clock: () => 0,
  })!;
  const frozen = {
    ...createAircraftPose(),
    position: [0, 5.2, 0],
    yaw: 0,
    ground: true,
    lastObserved: true,
    time: SEEN,
  };
  // Plays one frame. A simulation advances by at most `dt`, however far `age` jumps, because the
  // step is the smaller of `dt` and the time since the last update.
  function at(age: number, flight = taxiing, drawn: Partial<AircraftPose> = {}, visible = true) {
    continuation.beginFrame({ visible });
    return continuation.update({
      flight,
      now: SEEN + age,
      dt: 0.1,
      renderStart: { ...frozen, ...drawn } as AircraftPose,
    });
  }
  /** The statuses that follow one another. */
  function play(from: number, to: number, flight = taxiing): string[] {
    // A set keeps the order of first appearance, so a status that comes back later is not listed
    // twice.
    const statuses = new Set<string>();
    for (let age = from; age < to; age += 0.1) statuses.add(at(age, flight).status);
    return [...statuses];
  }
  return { route, at, play };
}

describe('the continuation', () => {
  test('parks a taxiing aircraft, until a new report arrives or the estimate is ten minutes old', () => {
    const { at, play } = open();
    expect(play(40, 120)).toEqual(['observed', 'estimated', 'parked']);
    expect(at(599).pose?.position).toEqual([100, 5.2, 0]);
    expect(at(600).reason).toBe('estimate-expired');
    const again = open();
    again.at(46);
    expect(again.at(47, { ...taxiing, observed_at: SEEN + 40 })).toMatchObject({
      reason: 'new-observation',
      override: false,
    });
  });

  test.each([
    ['on the planned path', 0, ['preparing', 'estimated', 'holding']],
    ['beside it', 3, ['preparing', 'estimated', 'holding']],
    ['too far from it', 12.5, ['preparing', 'last-observed']],
  ])('joins a pushback %s when its plan is ready', (_case, pushbackZ, statuses) => {
    // At 12.5 m neither way of joining succeeds for any stand, so the aircraft falls back to its
    // report.
    expect(open({ pushbackZ }).play(46, 300, pushed)).toEqual(statuses);
  });

  test('prepares plans while the report is still drawn, but not while the page is hidden', () => {
    // Both stands need 2 × 1001 = 2002 steps, about 16 frames of 128. The 60 frames before age 46
    // suffice, so `preparing` never shows.
    expect(open().play(40, 47, pushed)).toEqual(['observed', 'estimated']);
    expect(open().at(46, pushed, {}, false).reason).toBe('preparation-suspended');
  });

  test('starts only if the last report explains where the aircraft is drawn', () => {
    const predicted = { lastObserved: false, waiting: true, predicted: true };
    expect(open().at(46, taxiing, { ...predicted, position: [5, 5.2, 0.03] }).reason).toBe('unsafe-render-handoff');
    // This pose passes the hand-over, but the stub route still begins at x = 0, 5 m from where the
    // aircraft is drawn.
    expect(open().at(46, taxiing, { ...predicted, position: [5, 5.2, 0] }).reason).toBe('route-start-mismatch');
    expect(open().at(46, taxiing, { groundGuided: true, position: [200, 5.2, 0] }).reason).toBe(
      'unsafe-render-handoff',
    );
  });

  test('tries three times if the planner throws, and catches the errors', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { route, at, play } = open();
    route.mockImplementation(() => {
      throw new Error('broken');
    });
    play(46, 110);
    // After the third attempt the planner is not called again, and the last failure remains the
    // reason.
    expect([at(110).reason, route.mock.calls.length]).toEqual(['planner-error', 3]);
  });

  // The clock goes back by 1.5 s, more than the 1 s tolerated. In the last case the report lies 49
  // s in the future.
  test.each<[string, number, Partial<GroundObservation>]>([
    ['clock-rollback', 48.5, {}],
    ['model-provenance-changed', 51, { model_source: 'schedule' }],
    ['invalid-observation-time', 51, { observed_at: SEEN + 100 }],
  ])('ends an estimate for good after %s', (reason, age, change) => {
    const { at } = open();
    expect(at(50).override).toBe(true);
    expect(at(age, { ...taxiing, ...change }).reason).toBe(reason);
    // The original report is back, but ending an estimate uses up all attempts for it.
    expect(at(80).override).toBe(false);
  });
});

test('all jobs of the queue take turns, and finished plans are kept', () => {
  const departures = departuresOf(0, 100);
  expect(() => createPreparationQueue({ departures, maxSteps: 129 })).toThrow('Invalid preparation budget');
  const queue = createPreparationQueue({ departures, maxSteps: 128, clock: () => 0 });
  expect(queue.request('A320', ['1', '9', '2'])).toEqual(['1', '2']);
  // Each job takes 100 yields and a return, 202 steps in all: 128, then 74. Two jobs are still
  // pending after the first call because they alternate; one after the other, the first would have
  // finished at step 101.
  expect([queue.advance(), queue.advance()]).toMatchObject([
    { steps: 128, pending: 2 },
    { steps: 74, pending: 0 },
  ]);
  queue.request('A320', ['1', '2']);
  expect([queue.take('A320', '1')?.standRef, queue.state('A320', '2')?.reason]).toEqual(['1', 'invalid-prepared-plan']);
});
