/*
 * Plays arrivals whose reports stop after landing, and checks that the planner taxis them to a
 * stand, parks them, and gives up when it should. Each test opens a small airport, lets `prepare`
 * match the aircraft to a schedule, and then samples poses frame by frame. `prepare` must come
 * first, because it sets the candidate from which a plan can begin. The aircraft object carries
 * the state between frames: its candidate, plan, retry time and last drawn pose. Stand claims are
 * checked separately in the occupancy registry, so a plan that ends without releasing its stand is
 * noticed.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { SchedulePayload, ScheduleRow } from '../../../flights/schedule-payload';
import { createTestAircraft } from '../../../ground/taoyuan-apron.node';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { aircraftFootprint, type Footprint } from '../../placement/footprints';
import { footprintsOverlap } from '../../placement/ground-obstacles';
import type { StandFit, StandPlacer } from '../../placement/stand-placement';
import { copyAircraftPose } from '../aircraft-pose';
import { EASTWARD_BEARING, groundReport, observed } from '../flight-reports.fixture';
import { createGroundOccupancy } from '../ground/occupancy';
import type { RouteStation } from '../ground/planner';
import { limitSpeedsForBraking, locateOnRoute } from '../ground/route-stations';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { observedMotionPose } from '../track/observed-track';
import { createArrivalContinuation } from './arrival-continuation';

/**
 * Epoch seconds of the last ground report. The times given to `play` are seconds after it.
 */
const LANDED = Date.parse('2026-03-20T10:00:00+08:00') / 1000;
const GATE: PlanPoint = [400, 0];
const OWNER = 'flight:899001';

const row = (change: Partial<ScheduleRow> = {}): ScheduleRow => ({
  service_id: 's1',
  kind: 'arrival',
  gate: 'A5R',
  scheduled: '2026-03-20T10:00:00+08:00',
  ...change,
});
const schedule = (services: ScheduleRow[], change: Partial<SchedulePayload> = {}): SchedulePayload => ({
  airport: 'RCTP',
  status: 'live',
  fetched_at: '2026-03-20T10:00:00+08:00',
  services,
  ...change,
});

/**
 * Stands and ground occupancy share this test, so both judge by the same rule whether a place is
 * free.
 */
const touchesNone = (own: Footprint, others: readonly Footprint[] = []) =>
  !others.some((other) => footprintsOverlap(own, other));
const standLayout: StandPlacer = {
  clear: touchesNone,
  // Tries only the exact centre of the stand, facing +x. If that overlaps another footprint or the
  // caller refuses it, there is no second attempt beside it.
  place(model, { center }, occupied, accept = () => true) {
    const fit: StandFit = { ...aircraftFootprint(model, center, [1, 0]), yaw: 0, adjusted: false };
    return touchesNone(fit, occupied) && accept(fit) ? fit : null;
  },
};

/**
 * The gate is called A5 here but A5R in the schedule rows, so the tests also cover finding the
 * stand for a gate with a suffix.
 */
const TAOYUAN = {
  meta: { icao: 'RCTP', bearing: EASTWARD_BEARING },
  features: [{ id: 'gate-a5', kind: 'gate', ref: 'A5', center: GATE }],
};
const SONGSHAN = {
  meta: { icao: 'RCSS', bearing: EASTWARD_BEARING },
  features: [GATE, [400, 80]].map((center, index) => {
    return { id: `stand-${index}`, kind: 'stand', ref: `${index}`, center, route_types: ['domestic'] };
  }),
};

/** An airport with one gate, and a straight route along x to it. Songshan has two stands, and no registry. */
function openAirport({ hasWay = true, data = TAOYUAN as typeof TAOYUAN | typeof SONGSHAN } = {}) {
  // The tracked source reads this array whenever it is called, so a test can put an obstacle on
  // the route later by pushing to it.
  const blocked: Footprint[] = [];
  const occupancy = createGroundOccupancy({ clear: touchesNone, clock: () => LANDED });
  occupancy.track('others', () => blocked.map((layout) => ({ owner: 'flight:other', layout })));
  const planner = createArrivalContinuation({
    data: data as unknown as AirportSceneData,
    standLayout,
    occupancy: data === SONGSHAN ? null : occupancy,
    modelFor: () => 'A320',
    standEstimated: data === SONGSHAN,
    locate: locateOnRoute,
    // A generator, like a search that is spread over frames. It pauses three times, so its result
    // comes with the fourth step, and a plan cannot begin in the frame in which the search starts.
    *routeToStand(_aircraft, { position: [x], speed }, layout) {
      for (let part = 0; part < 3; part++) yield;
      if (!hasWay) return null;
      const length = GATE[0] - x;
      // Stations are 2 m apart, and the last is placed exactly at the gate. For a length of 321 m
      // the keys give 0 to 320 m, and `length / 2` adds 321 m. For 320 m they stop at 318 m, so
      // the end is not doubled.
      const stations = [...new Array(Math.ceil(length / 2)).keys(), length / 2].map((pair): RouteStation => {
        return { point: [x + pair * 2, 0], distance: pair * 2, yaw: 0, limit: 8 };
      });
      // Changes the stations in place; the result of the call is not used.
      limitSpeedsForBraking(stations, 1.25);
      // The pose has its speed in km/h, the route needs m/s: 30 becomes 8.3.
      return { stations, length, exitDistance: 0, airLength: 0, height: 0, initialSpeed: speed / 3.6, layout };
    },
  });

  /** Draws the aircraft from one second after its landing to another, usually ten frames a second. */
  function play(aircraft: ObservedAircraft, from: number, to: number, dt = 0.1, look?: (x: number) => void) {
    // Successive calls for one aircraft should continue where the last one stopped, because the
    // drawn pose and the plan are kept on the aircraft.
    for (let time = LANDED + from; time <= LANDED + to; time += dt) {
      const pose = observedMotionPose(aircraft, time, EASTWARD_BEARING)!;
      aircraft.renderState = copyAircraftPose(planner.sample(aircraft, pose, time, dt, []));
      look?.(aircraft.renderState.position[0]);
    }
    return aircraft.renderState!;
  }
  return { planner, occupancy, blocked, play };
}

/** Reported while it rolls out, but not afterwards. */
function landed(change: Partial<ObservedAircraft> = {}, speed = 30): ObservedAircraft {
  // 80 m in 10 s is 28.8 km/h, which agrees with the default speed of 30. Another `speed` changes
  // only the reported value, not the positions.
  const reports = [groundReport(LANDED - 10, 0, speed), groundReport(LANDED, 80, speed)];
  return observed(reports, { matchedRows: [row()], matchedService: row(), ...change });
}

test('an arrival without reports taxis to the gate of its flight, parks, and gives way to a new report', () => {
  const { planner, occupancy, play } = openAirport();
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  expect(planner.retainCandidate(aircraft, LANDED + 145)).toBe(true);
  expect(play(aircraft, 0, 1.9).inferredArrival).toBeUndefined();
  expect(play(aircraft, 2.1, 15)).toMatchObject({
    inferredArrival: true,
    gate: 'A5R',
    phase: '滑行推定',
    predicted: true,
  });
  // The remaining way of at most 320 m takes about 40 s at the limit of 8 m/s, plus braking, so
  // the aircraft is parked well before 120 s.
  expect(play(aircraft, 15, 120)).toMatchObject({ phase: '停靠推定', speed: 0, position: [400, 5.2, 0] });
  expect(occupancy.claim(OWNER)?.resource).toBe('stand:gate-a5');
  const { parkedAt, expires } = aircraft.arrivalPlan!;
  expect(expires - parkedAt!).toBeCloseTo(1230);
  expect(planner.retain(aircraft, expires - 1)).toBe(true);

  // The new report is at x = 300, 100 m short of the gate where the model is parked. It must win
  // although the model then has to move back.
  const fresh = observed([groundReport(LANDED + 120, 300, 20)]);
  Object.assign(aircraft, { history: [...aircraft.history, ...fresh.history], observed_at: LANDED + 120 });
  expect(play(aircraft, 120, 120.2).inferredArrival).toBeUndefined();
  expect(aircraft).toMatchObject({ arrivalPlan: null, arrivalRetry: 0 });
  expect(occupancy.claim(OWNER)).toBeNull();
});

test('an aircraft rolls evenly while its route is searched in steps, one in each frame', () => {
  const { planner, play } = openAirport();
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  const places: number[] = [];
  expect(play(aircraft, 1, 4, 1 / 60, (x) => places.push(x)).inferredArrival).toBe(true);
  // After `slice(1)`, `index` points to the previous place, so each difference covers one frame.
  // Times 60 it is in m/s.
  const speeds = places.slice(1).map((x, index) => (x - places[index]) * 60);
  const changes = speeds.slice(1).map((speed, index) => Math.abs(speed - speeds[index]));
  // If the model stood still for a single frame during the search, the speed would jump by about 8
  // m/s.
  expect(Math.max(...changes)).toBeLessThan(0.5);
});

test('two arrivals that search a stand at the same time get different ones, also at airports without a registry', () => {
  const { planner } = openAirport({ data: SONGSHAN });
  const arrival = row({ gate: undefined, route_type: 'domestic' });
  // Neither row names a gate, so both need a free domestic stand. Stand 0 is the nearer one for
  // both starting places, which makes them compete for it.
  const both = [0, -200].map((z) => {
    const aircraft = landed({ id: `at ${z}`, matchedRows: [arrival], matchedService: arrival });
    for (const { position } of aircraft.history) position[2] = z;
    const object = createTestAircraft('A320', [80, z]);
    planner.prepare(aircraft, schedule([arrival], { airport: 'RCSS' }), LANDED + 5);
    return Object.assign(aircraft, { object });
  });
  // The aircraft take turns within each frame, so their searches overlap. There is no registry
  // here, and `both` is what tells the planner about the other aircraft.
  for (let time = LANDED + 2.1; time < LANDED + 6; time += 0.1) {
    for (const aircraft of both) {
      const pose = observedMotionPose(aircraft, time, EASTWARD_BEARING)!;
      aircraft.renderState = copyAircraftPose(planner.sample(aircraft, pose, time, 0.1, both));
    }
  }
  expect(both.map(({ arrivalPlan }) => arrivalPlan?.resource)).toEqual(['stand:stand-0', 'stand:stand-1']);
});

test('an arrival that is blocked for 90 s stays as a last position until there is a new report', () => {
  const { planner, occupancy, blocked, play } = openAirport();
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  play(aircraft, 2, 5);
  // Lies across the straight route at x = 250, ahead of the aircraft, which has covered only a few
  // dozen metres by now.
  blocked.push(aircraftFootprint('A320', [250, 0], [1, 0]));
  // The obstacle has existed for 75 s, so the 90 s of waiting cannot be over yet. They run out
  // during the next call.
  expect(play(aircraft, 5, 80)).toMatchObject({ phase: '滑行等待推定', inferredArrival: true });
  play(aircraft, 80, 110);
  expect(aircraft.lastPositionPose).toMatchObject({ phase: '最後模型位置・等待觀測', lastObserved: true, speed: 0 });
  expect(aircraft).toMatchObject({ arrivalPlan: null, arrivalCandidate: null, arrivalEndedStamp: LANDED });
  expect(occupancy.claim(OWNER)).toBeNull();
  planner.prepare(aircraft, schedule([row()]), LANDED + 111);
  // Preparing again must not revive the arrival, since `arrivalEndedStamp` equals its latest
  // report. Time 80 is earlier than the 91 s at which a report counts as too old in a test below,
  // so age is not the reason.
  expect(play(aircraft, 80, 85).inferredArrival).toBeUndefined();
});

test('an aircraft that climbs again loses its plan at once, and its gate is released', () => {
  const { planner, occupancy, play } = openAirport();
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  play(aircraft, 2, 5);
  // The code that notices the climb first removes the plan, but knows nothing of the gate.
  Object.assign(aircraft, { goAround: { phase: 'pending' }, arrivalPlan: undefined });
  // The plan is already gone, so sampling has to release the claim without its help.
  expect(play(aircraft, 5, 5.1).inferredArrival).toBeUndefined();
  expect(occupancy.claim(OWNER)).toBeNull();
});

const departs = row({ kind: 'departure', service_id: 's2' });
// All cases are prepared at 10:00:05. The estimated time is then exactly three hours ahead and
// outweighs the scheduled one, and the old schedule was fetched 605 s before.
test.each<[string, Partial<ObservedAircraft>, SchedulePayload, boolean]>([
  ['its one arrival', {}, schedule([row()]), true],
  [
    'two arrivals',
    { matchedRows: [row(), row({ service_id: 's3' })] },
    schedule([row(), row({ service_id: 's3' })]),
    false,
  ],
  [
    'rows of both kinds',
    { matchedRows: [row(), departs], matchedService: undefined },
    schedule([row(), departs]),
    false,
  ],
  ['a departure', { matchedService: departs }, schedule([row(), departs]), false],
  ['a cancelled arrival', {}, schedule([row({ cancelled: true })]), false],
  ['an arrival in three hours', {}, schedule([row({ estimated: '2026-03-20T13:00:05+08:00' })]), false],
  ['an old schedule', {}, schedule([row()], { fetched_at: '2026-03-20T09:50:00+08:00' }), false],
  ['a schedule that identifies no aircraft', {}, schedule([row()], { identity_eligible: false }), false],
])('matched to %s', (_case, change, board, isCandidate) => {
  const aircraft = landed(change);
  openAirport().planner.prepare(aircraft, board, LANDED + 5);
  expect(Boolean(aircraft.arrivalCandidate)).toBe(isCandidate);
});

// Each aircraft is made by a function, because playing changes it. The half second played is
// enough for the four steps of a route search. The last case plays at 91 s for a report age of 121
// s, so the drawn moment is 30 s behind the clock.
test.each<[string, () => ObservedAircraft, number, boolean]>([
  ['rolls at 12 km/h', () => landed({}, 12), 5, true],
  ['rolls at 10 km/h and never flew', () => landed({}, 10), 5, false],
  ['rolls at 10 km/h and flew lately', () => landed({ lastAirborne: LANDED - 60 }, 10), 5, true],
  ['was reported 121 s ago', () => landed(), 91, false],
])('an arrival that %s', (_case, create, time, begins) => {
  const { planner, play } = openAirport();
  const aircraft = create();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  expect(play(aircraft, time, time + 0.5).inferredArrival === true).toBe(begins);
});

test('without a route an arrival stays at its reported position, says so, and tries again after 30 s', () => {
  const { planner, play } = openAirport({ hasWay: false });
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  play(aircraft, 3, 4);
  expect(aircraft.arrivalNote).toBe('尚無可安全銜接的滑行路徑或機位空間；保留最後觀測位置');
  // The same 30 s lag is included: drawn at 3.4 s, plus 30 s of lag, plus 30 s until the next
  // attempt.
  expect(aircraft.arrivalRetry).toBeCloseTo(LANDED + 63.4); // the search took half a second

  // Once the aircraft is matched to a departure, the note about a missing route to a stand no
  // longer applies and must be cleared.
  aircraft.matchedService = departs;
  planner.prepare(aircraft, schedule([row(), departs]), LANDED + 3000);
  expect(aircraft.arrivalNote).toBe('');
});

test('a landing model gets the route to the gate if the gate can be reserved', () => {
  const { planner } = openAirport();
  const aircraft = landed();
  planner.prepare(aircraft, schedule([row()]), LANDED + 5);
  const pose = observedMotionPose(aircraft, LANDED, EASTWARD_BEARING)!;
  // `accepts` is the caller's verdict on the stand's footprint. A refusal gives no route, even
  // though the gate itself is free.
  const ask = (now: number, accepts = true) =>
    planner.matchedArrivalRoute(aircraft, pose, 'A320', () => accepts, LANDED + now);
  expect(ask(10)).toMatchObject({ resource: 'stand:gate-a5', destinationKind: 'stand', gate: 'A5R', model: 'A320' });
  expect(ask(10, false)).toBeNull();
  expect(ask(606)).toBeNull();
});
