/*
 * Plays whole flights through the runway model, frame by frame, and checks the phases and
 * movements that are drawn. Each test builds an aircraft from a few position reports and lets
 * `play` sample the observed track, offer that pose to the lifecycle, and fall back to it where
 * the model returns nothing. `hear` adds reports between two calls of `play`, so a test decides
 * what the model knows at each moment. All times are seconds after `START`, and the aircraft and
 * the lifecycle keep their state from one call to the next, so the order of the calls is part of
 * each scenario. Smoothness is judged by the distance between successive poses.
 */
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { StandPlacer } from '../../placement/stand-placement';
import { type AircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { EASTWARD_BEARING, observed, report } from '../flight-reports.fixture';
import { createGroundGuide } from '../ground/guide';
import { createGroundOccupancy } from '../ground/occupancy';
import { createGroundPlanner } from '../ground/planner';
import { KMH_PER_MPS } from '../motion-units';
import type { ObservedAircraft, PositionReport } from '../track/observed-aircraft';
import { appendObservation, observedMotionPose } from '../track/observed-track';
import { createRunwayLifecycle, type RunwayLifecycleOptions } from './lifecycle';
import type { RunwayPhase } from './phases';

// A runway along +x, a taxiway beside it, and two ways between them.
const line = (id: string, points: Polyline) => ({ id, points, width: 23 });
/**
 * Points every 50 m, from x = 0 to x = 3500, as long as the runway.
 */
const along = (z: number): PlanPoint[] => Array.from({ length: 71 }, (_, step) => [step * 50, z]);
/**
 * Leads from the centre line at z = 0 to the taxiway at z = 200.
 */
const across = (x: number): PlanPoint[] => [0, 50, 100, 150, 200].map((z) => [x, z]);
const runway = (id: string, z: number) => ({
  id,
  name: '09/27',
  kind: 'runway',
  width: 60,
  center: [1750, z] as PlanPoint,
  points: [
    [0, z],
    [3500, z],
  ] as PlanPoint[],
});
/**
 * Landings here run towards +x and touch down near x = 820, so B at x = 100 lies behind them and C
 * at x = 2800 is the way off. There are no stands, so a simulated landing can only end on a
 * taxiway.
 */
const AIRPORT = {
  meta: { icao: 'RCMQ', bearing: EASTWARD_BEARING },
  capabilities: { ready: [] },
  features: [runway('RWY', 0)],
  taxiways: [line('A', along(200)), line('B', across(100)), line('C', across(2800))],
  stands: [],
  aprons: [],
} as unknown as AirportSceneData;

const START = 1000;
const FRAME_S = 0.1;

/**
 * `ms` is the speed in metres per second, and `y` the height above the ground. Leaving out `y`
 * marks the report as on the ground, whereas `y: 0` is a report in flight at ground height.
 */
type Report = Partial<Omit<PositionReport, 'position'>> & { x: number; y?: number; z?: number; ms: number };

/** A report at `START` plus `time`; on the ground without a height. */
const at = (time: number, { x, y, z = 0, ms, ...change }: Report): PositionReport =>
  report(START + time, {
    position: [x, POSE_GROUND_Y + (y ?? 0), z],
    on_ground: y === undefined,
    speed_kmh: ms * KMH_PER_MPS,
    ...change,
  });

/**
 * With `isGuided` false, the poses are returned as the lifecycle or the track gave them, without
 * the corrections of the ground guide.
 */
function open(options: Partial<RunwayLifecycleOptions> = {}, { isGuided = true } = {}) {
  const lifecycle = createRunwayLifecycle({ data: AIRPORT, modelFor: () => 'A321', ...options });
  const guide = createGroundGuide(AIRPORT);
  /** Plays frames like a page, and returns the drawn poses. */
  function play(aircraft: ObservedAircraft, from: number, to: number): AircraftPose[] {
    const poses: AircraftPose[] = [];
    // The end is exclusive, and the margin keeps rounding from adding a frame: 5 to 5.2 gives two
    // frames. Time that lies between two calls is skipped, but the next frame still passes
    // `FRAME_S` as its `dt`.
    for (let time = START + from; time < START + to - 1e-6; time += FRAME_S) {
      const pose = observedMotionPose(aircraft, time, EASTWARD_BEARING)!;
      const modelled = lifecycle.sample(aircraft, pose, { time, dt: FRAME_S });
      const shown = modelled ?? pose;
      // The copy keeps each returned pose as it was drawn, even if a later frame changes the
      // object it came from.
      const drawn = structuredClone(isGuided ? guide.update(aircraft, shown, { time, dt: FRAME_S }) : shown)!;
      // The drawn pose has to be stored before the next frame, because code that handles the
      // aircraft finds the last drawn state here.
      aircraft.renderState = drawn;
      poses.push(drawn);
    }
    return poses;
  }
  return { lifecycle, play };
}

/**
 * The report joins the history first, while the aircraft still has the fields of the previous one;
 * then its own fields replace them. Reports may be dated later than the frame being drawn, because
 * the display runs behind the observations.
 */
const hear = (aircraft: ObservedAircraft, ...reports: PositionReport[]) => {
  for (const next of reports) {
    appendObservation(aircraft, next);
    Object.assign(aircraft, next);
  }
};

/**
 * Lists a phase whenever it differs from that of the pose before, so align, align, roll becomes
 * align, roll. Poses without a phase add nothing, but a phase that returns after such a gap is
 * listed again.
 */
const phasesOf = (poses: readonly AircraftPose[]): RunwayPhase[] =>
  poses.flatMap(({ runwayPhase }, index) =>
    runwayPhase && runwayPhase !== poses[index - 1]?.runwayPhase ? [runwayPhase] : [],
  );

/** Metres between two frames. */
const stepsOf = (poses: readonly AircraftPose[]): number[] =>
  poses
    .slice(1)
    .map(({ position }, index) => Math.hypot(...position.map((p, axis) => p - poses[index].position[axis])));

/**
 * The aircraft covers 190 m in 5 s, which fits the mean of 34 and 42 m/s.
 */
const rolling = (change: Partial<PositionReport> = {}) => [
  at(0, { x: 500, ms: 34, ...change }),
  at(5, { x: 690, ms: 42, ...change }),
];
/**
 * Both reports lie on one straight descent: 350 m forward and 20 m down in 5 s. From 200 m up at x
 * = -3000, this line would meet the ground near x = 500.
 */
const approaching = (y = 200, vertical_rate = -790) => [
  at(0, { x: -3350, y: y + 20, ms: 70, vertical_rate }),
  at(5, { x: -3000, y, ms: 70, vertical_rate }),
];
const arrival = { matchedService: { kind: 'arrival' } } as Partial<ObservedAircraft>;
const departure = { matchedService: { kind: 'departure' } } as Partial<ObservedAircraft>;

// Two reports have to be enough to choose the first phase, or to leave the aircraft to its track.
// A known service rules out the opposite movement: the same roll starts a model for an unknown
// flight, but not for an arrival. In the entry case, z falls from 47 to 21 and so crosses the
// runway edge at z = 30.
test.each<[string, PositionReport[], Partial<ObservedAircraft>, RunwayPhase | undefined]>([
  ['a take-off roll', rolling(), {}, 'align'],
  ['a take-off roll of an arrival', rolling(), arrival, undefined],
  ['an approach', approaching(), {}, 'final'],
  ['an approach of a departure', approaching(), departure, undefined],
  ['an approach that is still high', approaching(600), {}, undefined],
  [
    'level flight over the runway',
    approaching(200, 0).map((fix) => ({ ...fix, position: [0, 200, 0] })),
    {},
    undefined,
  ],
  [
    'a climb',
    [at(0, { x: 2000, y: 40, ms: 80, vertical_rate: 1500 }), at(5, { x: 2400, y: 80, ms: 80, vertical_rate: 1500 })],
    {},
    'climb',
  ],
  [
    'a departure that enters the runway',
    [at(0, { x: 100, z: 47, ms: 6, heading: 30, track: 30 }), at(5, { x: 115, z: 21, ms: 6, heading: 30, track: 30 })],
    departure,
    'entry',
  ],
  [
    'a departure on the taxiway',
    [at(0, { x: 500, z: 200, ms: 8 }), at(5, { x: 540, z: 200, ms: 8 })],
    departure,
    undefined,
  ],
  ['a report from another receiver', [rolling()[0], at(5, { x: 690, ms: 42, source: 'MLAT' })], {}, undefined],
])('%s', (_case, reports, identity, phase) => {
  const { play } = open();
  // Playback starts at the time of the second report, and only the first frame counts.
  expect(play(observed(reports, identity), 5, 5.2)[0]?.runwayPhase).toBe(phase);
});

test('a departure with a single late report enters the runway at taxi speed', () => {
  const { play } = open({}, { isGuided: false });
  // The aircraft follows taxiway B towards the runway, 32 m in 8 s.
  const taxiing = { x: 100, ms: 4, heading: 0, track: 0 };
  const aircraft = observed([at(0, { ...taxiing, z: 110 }), at(8, { ...taxiing, z: 78 })]);
  play(aircraft, 8, 24.5);
  hear(aircraft, at(23, { ...taxiing, z: 12 }), at(30, { ...taxiing, z: -16 }));
  // The flight is known as a departure only from here on, when its latest reports are already on
  // the runway.
  const poses = play(Object.assign(aircraft, departure), 24.5, 28);
  expect(phasesOf(poses)).toEqual(['entry']);
  // 1.5 m per frame is 15 m/s. Taxiing at 4 m/s takes 0.4 m, so there is room to catch up, but not
  // for a jump onto the runway.
  expect(Math.max(...stepsOf(poses))).toBeLessThan(1.5);
});

test('a take-off without further reports rolls, rotates and climbs, and returns to its track without a jump', () => {
  const { play } = open();
  // The speed is steady at 10 m/s. That matters, because a departure that slows down before its
  // reports end is expected to wait instead.
  const aircraft = observed([at(0, { x: 500, ms: 10 }), at(5, { x: 550, ms: 10 })], departure);
  const silent = play(aircraft, 5, 60);
  expect(phasesOf(silent)).toEqual(['align', 'roll', 'rotation', 'climb']);
  const { position, speed, phase } = silent.at(-1)!;
  expect(position[1]).toBeGreaterThan(POSE_GROUND_Y + 20);
  expect(phase).toBe('離地爬升（模型推估）');

  // Reported again, a little ahead of the model
  const ms = speed / KMH_PER_MPS;
  for (let time = 61; time < 110; time += 5) {
    const since = time - 60;
    // The reports run 120 m ahead of the model at the same speed, so the drawn aircraft has to
    // close this gap while it returns to its track.
    hear(aircraft, at(time, { x: position[0] + 120 + since * ms, y: 60 + since * 6, ms, vertical_rate: 1200 }));
  }
  // The last silent pose is put in front, so that the step across the join is checked too.
  const poses = [silent.at(-1)!, ...play(aircraft, 60, 100)];
  const handedBack = poses.findIndex(({ departureHandoff }) => departureHandoff);
  expect(poses[handedBack]).toMatchObject({ runwayControlled: false, phase: '觀測軌跡銜接' });
  expect(poses.at(-1)!.runwayControlled).toBeFalsy();
  // The limit is twice the normal distance per frame, which allows catching up at no more than
  // double speed.
  expect(Math.max(...stepsOf(poses))).toBeLessThan(2 * ms * FRAME_S);
});

test('a take-off whose model starts behind its reports accelerates, and does not jump', () => {
  const { play } = open();
  // The reports are 345 m apart after 7 s, about 49 m/s, although both give a speed of 38 m/s. `y:
  // 0` makes the second one a report in flight.
  const aircraft = observed([at(-7, { x: 0, ms: 38 }), at(0, { x: 345, y: 0, ms: 38 })]);
  const poses = play(aircraft, 0, 2);
  hear(
    aircraft,
    at(18, { x: 1695, y: 31, ms: 87, vertical_rate: 2000 }),
    at(24, { x: 2215, y: 130, ms: 84, vertical_rate: 3300 }),
  );
  poses.push(...play(aircraft, 2, 6));
  expect(phasesOf(poses)).toContain('roll');
  const steps = stepsOf(poses);
  // Dividing the difference of two steps by the frame time gives the change in speed: steps of 5.0
  // m and 5.1 m differ by 1 m/s.
  const changes = steps.slice(1).map((step, index) => Math.abs(step - steps[index]!) / FRAME_S);
  expect(Math.max(...changes)).toBeLessThan(2); // m/s from one frame to the next
});

test('an aircraft whose model starts during its climb continues to climb at the same rate', () => {
  const { play } = open();
  const climbing = { ms: 80, vertical_rate: 3400 };
  // The reports climb 170 m in 10 s. Playback begins between them, so the model has to take over a
  // climb of 17 m/s and not build one up from zero.
  const aircraft = observed([at(0, { x: 1500, y: 20, ...climbing }), at(10, { x: 2300, y: 190, ...climbing })]);
  const poses = play(aircraft, 5, 12);
  expect(phasesOf(poses)).toEqual(['climb']);
  const climbs = poses.slice(1).map(({ position }, index) => (position[1] - poses[index].position[1]) / FRAME_S);
  expect(Math.min(...climbs)).toBeGreaterThan(15);
});

test('a take-off behind its steeply climbing reports catches up without an unnatural climb', () => {
  const { play } = open();
  const aircraft = observed(rolling());
  // The model is left alone for 20 s, while the reports added afterwards are already 100 m up at
  // 20 s.
  const poses = play(aircraft, 5, 25);
  const climbing = (time: number) =>
    at(time, { x: 690 + (time - 5) * 75, y: (time - 15) * 20, ms: 80, vertical_rate: 3937 });
  hear(aircraft, ...[20, 30, 40, 50, 60].map(climbing));
  poses.push(...play(aircraft, 25, 60));
  const rates = poses.slice(1).map(({ position }, index) => (position[1] - poses[index].position[1]) / FRAME_S);
  // The reports climb at 20 m/s, so at most 3 m/s are left for making up the height.
  expect(Math.max(...rates)).toBeLessThan(23);
});

test('an aligned departure waits as long as its reports do, and rolls when they do', () => {
  const { play } = open();
  const aircraft = observed([at(0, { x: 500, ms: 5 }), at(5, { x: 525, ms: 5 })], departure);
  const waiting: AircraftPose[] = play(aircraft, 5, 10);
  // For four minutes there is a report every 5 s that the aircraft stands at x = 540. Such reports
  // have to keep the model from starting the roll by itself.
  for (let time = 10; time < 250; time += 5) {
    hear(aircraft, at(time, { x: 540, ms: 0 }));
    waiting.push(...play(aircraft, time, time + 5));
  }
  expect(phasesOf(waiting).at(-1)).toBe('align');
  expect(waiting.at(-1)!.position[0]).toBeLessThan(620);

  // These reports describe a steady acceleration of 2 m/s² from x = 540, beginning at 245 s: 10
  // m/s after 5 s, and 70 m/s at x = 1765 after 35 s.
  hear(
    aircraft,
    ...[5, 10, 15, 20, 25, 30, 35].map((since) => at(245 + since, { x: 540 + since ** 2, ms: 2 * since })),
  );
  const rolls = [waiting.at(-1)!, ...play(aircraft, 250, 280)];
  expect(phasesOf(rolls)).toContain('roll');
  // 10 m per frame is 100 m/s, above the highest reported speed of 70 m/s.
  expect(Math.max(...stepsOf(rolls))).toBeLessThan(10);
  expect(rolls.at(-1)!.position[0]).toBeGreaterThan(1500);
});

test('a departure whose reports end as it stops on the runway waits there', () => {
  const { play } = open();
  // The speed falls from 6.5 to 3 m/s before the reports end at 15 s. The 30 s of silence that
  // follow must not be taken for a take-off.
  const slowsDown = [at(0, { x: 130, ms: 6.5 }), at(8, { x: 178, ms: 5.5 }), at(15, { x: 208, ms: 3 })];
  const aircraft = observed(slowsDown, departure);
  const { position, speed } = play(aircraft, 8, 45).at(-1)!;
  expect([position[0] < 220, speed]).toEqual([true, 0]);
});

test('a departure without reports between its stop on the runway and its climb takes off late, from where it stands', () => {
  const { play } = open();
  const aircraft = observed([at(0, { x: 130, ms: 5 }), at(5, { x: 150, ms: 5 })], departure);
  const poses = play(aircraft, 5, 10);
  for (const time of [10, 15, 20]) {
    hear(aircraft, at(time, { x: 160, ms: 0 }));
    poses.push(...play(aircraft, time, time + 5));
  }
  poses.push(...play(aircraft, 25, 43));
  // At 60 s the reports are already at x = 1990 and 113 m up, while the model still stands near x
  // = 160.
  const climbing = (since: number) =>
    at(60 + since, { x: 1990 + 83 * since, y: 113 + 13 * since, ms: 83, vertical_rate: 2560 });
  hear(aircraft, ...[0, 8, 16, 24, 32, 40].map(climbing));
  poses.push(...play(aircraft, 43, 95));
  expect(phasesOf(poses).slice(-3)).toEqual(['roll', 'rotation', 'climb']);
  // 13 m per frame is 130 m/s: faster than the reported 83 m/s, so that the model can catch up,
  // but without leaping to the reports.
  expect(Math.max(...stepsOf(poses))).toBeLessThan(13);
});

test('a departure whose reports end in a wide bend onto the runway still takes off', () => {
  // The surface ends at z = -30, the far edge of the runway, and the bend comes within 3 m of it.
  const { play } = open({ surface: ([, z]) => z > -30 }, { isGuided: false });
  const bends = [
    [47, 100],
    [21, 115],
    [-10, 133],
    [-27, 143],
  ].map(([z, x], index) => at(index * 5, { x, z, ms: 6, heading: 30, track: 30 }));
  const aircraft = observed(bends.slice(0, 2));
  const linesUp = play(aircraft, 5, 6);
  hear(aircraft, ...bends.slice(2));
  linesUp.push(...play(aircraft, 6, 40));
  expect(phasesOf(linesUp)).toEqual(['entry']);
  // The entry is given up after the bend, and the aircraft follows its track again. This must not
  // prevent a new model when the next reports show a roll.
  expect(linesUp.at(-1)!.runwayControlled).toBeFalsy();

  hear(aircraft, ...[0, 5, 10, 15, 20, 25, 30].map((since) => at(40 + since, { x: 180 + since ** 2, ms: 2 * since })));
  expect(phasesOf(play(aircraft, 40, 65))).toContain('roll');
});

test('a take-off that slows down in two reports is aborted', () => {
  const aircraft = observed(rolling());
  const { play } = open();
  const poses = play(aircraft, 5, 10);
  // One slower report, 36 m/s after 42, only makes the abort a candidate. The second, at 28 m/s,
  // confirms it.
  hear(aircraft, at(10, { x: 880, ms: 36 }));
  poses.push(...play(aircraft, 10, 15));
  hear(aircraft, at(15, { x: 1030, ms: 28 }));
  poses.push(...play(aircraft, 15, 60));
  expect(phasesOf(poses).slice(-3)).toEqual(['rtoCandidate', 'rto', 'wait']);
});

test('a landing comes down on the centre line, brakes, leaves the runway, and stops clear of it', () => {
  // No place on a stand is ever offered, so the planner can only find a way off the runway.
  const standLayout: StandPlacer = { clear: () => true, place: () => null };
  const occupancy = createGroundOccupancy({ clear: () => true, clock: () => START });
  const routing = createGroundPlanner({ data: AIRPORT, standLayout, modelFor: () => 'A321' });
  const { play, lifecycle } = open({ routing, occupancy });
  // The approach is reported 40 m beside the centre line, so the model has to close this offset
  // before the touchdown.
  const beside = approaching().map(
    (fix): PositionReport => ({ ...fix, position: [fix.position[0], fix.position[1], 40] }),
  );
  const aircraft = observed(beside);
  const poses = play(aircraft, 5, 200);
  expect(phasesOf(poses)).toEqual(['final', 'flare', 'touchdown', 'rollout', 'exit', 'taxi', 'wait']);
  const touch = poses.find(({ ground }) => ground)!;
  // A precision of -1 allows 5 m either way along the runway. Across it, the default allows only 5
  // mm.
  expect(touch.position).toEqual([expect.closeTo(820, -1), POSE_GROUND_Y, expect.closeTo(0)]);
  expect(touch.yaw).toBeCloseTo(0);
  // The approach at 70 m/s takes 7 m per frame, so hardly anything is left for a sideways
  // correction in one step.
  expect(Math.max(...stepsOf(poses))).toBeLessThan(8);
  expect(poses.at(-1)).toMatchObject({ speed: 0, runwayClear: true, phase: '地面等待（模型推估）' });

  const [x, , z] = poses.at(-1)!.position;
  // The reservation is named after the end of the route, rounded to 0.1 m, so this also proves
  // that the aircraft stopped exactly where its place was reserved.
  const resource = `taxi-end:${x.toFixed(1)},${z.toFixed(1)}`;
  expect(occupancy.snapshot()).toMatchObject([{ owner: `flight:${aircraft.id}`, kind: 'taxi-end', resource }]);
  expect(lifecycle.retain(aircraft, START + 200)).toBe(true);
  // Ending the model returns its last pose, keeps that position on the aircraft, and releases the
  // reservation. Otherwise the place would stay taken until its time ran out.
  const last = lifecycle.end(aircraft, START + 200);
  expect(last).toMatchObject({ lastObserved: true, phase: '最後模型位置・等待觀測', modelLanding: false });
  expect(aircraft.lastPositionPose!.position).toEqual(last!.position);
  expect(occupancy.snapshot()).toEqual([]);
});

/** Brakes harder than the model, from its touchdown at 58 s on. */
const braking = (time: number) => {
  // After 33 s the speed has fallen to 4 m/s at x = 2041. The cap stops the braking there, and the
  // aircraft crawls on at 4 m/s.
  const since = Math.min(33, time - 58);
  const crawled = 4 * Math.max(0, time - 58 - since);
  return at(time, { x: 820 + 70 * since - since ** 2 + crawled, ms: 70 - 2 * since });
};

test('reports after the touchdown set the speed of the model without a jump', () => {
  const { play } = open();
  const aircraft = observed(approaching());
  const poses = play(aircraft, 5, 60);
  for (let time = 60; time < 85; time += 5) {
    // Each round after the first repeats four reports from the round before and adds one new
    // report, so the model also has to cope with reports that it has already heard.
    for (let ahead = 0; ahead <= 20; ahead += 5) hear(aircraft, braking(time + ahead));
    poses.push(...play(aircraft, time, time + 5));
  }
  expect(phasesOf(poses)).toEqual(['final', 'flare', 'touchdown', 'rollout']);
  // A precision of -1.3 allows about 10 m either way.
  expect(poses.at(-1)!.position[0]).toBeCloseTo(braking(85).position[0], -1.3);
  const steps = stepsOf(poses);
  const changes = steps.slice(1).map((step, index) => Math.abs(step - steps[index]!) / FRAME_S);
  expect(Math.max(...changes)).toBeLessThan(1); // m/s from one frame to the next
});

test('a landing whose touchdown is reported at the last moment descends gently', () => {
  const { play } = open();
  // The last of these reports, at 49 s, is about 9 m above the ground, sinking at 3.9 m/s.
  const sinking = [0, 10, 20, 30, 40, 49].map((time) =>
    at(time, { x: -3000 + 70 * time, y: 200 - 3.9 * time, ms: 70, vertical_rate: -790 }),
  );
  const aircraft = observed(sinking);
  const poses = play(aircraft, 10, 48);
  // The next report is already on the ground, 750 m further on. The touchdown lies somewhere in
  // between, and the model must not drop to reach it.
  hear(aircraft, at(64, { x: 1180, ms: 37 }));
  poses.push(...play(aircraft, 48, 55));
  expect(phasesOf(poses)).toContain('touchdown');
  const rates = poses.slice(1).map(({ position }, index) => (position[1] - poses[index].position[1]) / FRAME_S);
  // The sink rate may rise from the reported 3.9 m/s to 7 m/s at most.
  expect(Math.min(...rates)).toBeGreaterThan(-7);
});

test('a landing whose reports end beside the runway keeps its direction', () => {
  const standLayout: StandPlacer = { clear: () => true, place: () => null };
  const routing = createGroundPlanner({ data: AIRPORT, standLayout, modelFor: () => 'A321' });
  const { play } = open({ routing });
  const aircraft = observed(approaching());
  play(aircraft, 5, 60);
  const north = { track: 0, heading: 0 };
  // The aircraft turns off at x = 2000 towards negative z, where the airport has no taxiway, so no
  // planned route can match these reports.
  const turned = [at(95, { x: 2000, z: -10, ms: 6, ...north }), at(107, { x: 2000, z: -82, ms: 6, ...north })];
  hear(aircraft, at(60, { x: 958, ms: 66 }), at(75, { x: 1700, ms: 30 }), at(85, { x: 1950, ms: 10 }), ...turned);
  const poses = play(aircraft, 60, 110);
  const handedBack = poses.findIndex(({ landingHandoff }) => landingHandoff);
  // At the frame where the track takes over, the direction may change by no more than 0.05 rad, or
  // about 3 degrees.
  expect(poses[handedBack].yaw).toBeCloseTo(poses[handedBack - 1].yaw!, 1);
});

test('an aircraft follows its reports again if its model has moved far away from them', () => {
  const { play } = open();
  const aircraft = observed(approaching());
  const silent = play(aircraft, 5, 95);
  const fixes = [95, 100, 105, 110, 115].map(braking);
  // The real aircraft braked harder and crawls near x = 2057. A gap of this size is too large to
  // be closed smoothly.
  expect(silent.at(-1)!.position[0] - fixes[0]!.position[0]).toBeGreaterThan(250);
  hear(aircraft, ...fixes);
  const heard = play(aircraft, 100, 101).at(-1)!;
  expect(heard.runwayControlled).toBeFalsy();
  // The second report is the one for 100 s. During the second that is played, the aircraft crawls
  // less than 4 m, which is within the 5 m allowed.
  expect(heard.position[0]).toBeCloseTo(fixes[1]!.position[0], -1);
});

test('without a route off the runway an aircraft stops at least 80 m before the end', () => {
  // At 78 m/s, the usual braking of 1.5 m/s² would need 2028 m, but only 1520 m are left before
  // the stopping point at x = 3420. The model has to brake harder, within its limit of 4 m/s².
  const late = [at(0, { x: 1500, y: 20, ms: 80, vertical_rate: -700 }), at(5, { x: 1900, ms: 78 })];
  const poses = open().play(observed(late), 5, 90);
  expect(phasesOf(poses)).toEqual(['rollout', 'wait']);
  expect(poses.at(-1)!.position[0]).toBeLessThanOrEqual(3420.5);
});

test('a landing whose reports end close to the end of the runway brakes, and does not stop at once', () => {
  const { play } = open();
  // The last report is at x = 3372 with 14 m/s, 48 m before the stopping point. Braking evenly
  // over that distance takes about 2 m/s².
  const rollsOut = [0, 8, 16, 24, 32].map((since) =>
    at(5 + since, { x: 1900 + 78 * since - since ** 2, ms: 78 - 2 * since }),
  );
  const aircraft = observed([at(0, { x: 1500, y: 20, ms: 80, vertical_rate: -700 }), ...rollsOut]);
  const steps = stepsOf(play(aircraft, 5, 60));
  expect(steps.at(-1)).toBeCloseTo(0);
  const changes = steps.slice(1).map((step, index) => Math.abs(step - steps[index]!) / FRAME_S);
  expect(Math.max(...changes)).toBeLessThan(1); // m/s from one frame to the next
});

test('an approach that is given up climbs away, and lands again after a new descent', () => {
  const { play } = open();
  const aircraft = observed(approaching());
  const poses: AircraftPose[] = [];
  // The aircraft sinks to 140 m and then climbs. The rate of climb changes sign with the fourth
  // report, together with the height.
  const heights = [180, 160, 140, 160, 190, 230, 270, 310];
  for (const [index, y] of heights.entries()) {
    const time = 10 + index * 5;
    const vertical_rate = index < 3 ? -790 : 1400;
    hear(aircraft, at(time, { x: -3000 + (index + 1) * 350, y, ms: 70, vertical_rate }));
    poses.push(...play(aircraft, time, time + 5));
  }
  expect(phasesOf(poses)).toEqual(['final', 'goCandidate', 'goAround']);
  expect(poses.at(-1)!.runwayControlled).toBeFalsy();
  // 14 m per frame is 140 m/s, twice the reported speed.
  expect(Math.max(...stepsOf(poses))).toBeLessThan(14);

  const [x, y] = [-3300, 200];
  const again = (time: number, sinks: number) =>
    at(time, { x: x + sinks * 350, y: y - sinks * 20, ms: 70, vertical_rate: -790 });
  // Without the old reports, the second approach is judged by its three new ones alone.
  aircraft.history = [];
  hear(aircraft, again(90, 0), again(95, 1), again(100, 2));
  expect(play(aircraft, 100, 101).at(-1)!.runwayPhase).toBe('final');
});

test('movements from while the page was hidden are not shown later, and start no model', () => {
  const { lifecycle, play } = open();
  const aircraft = observed(approaching());
  const before = play(aircraft, 5, 20).at(-1)!;
  const waiting = observed(rolling(), { id: '899002' });
  // The time given to `resume` is 30 s ahead of the frame drawn next: 150 s against 120 s.
  lifecycle.resume([aircraft, waiting], START + 30 + 120);
  const [after] = play(aircraft, 120, 120.05);
  // At 70 m/s the aircraft would have covered 7 km in these 100 s. The model goes on from where it
  // was last drawn.
  expect(after.position[0] - before.position[0]).toBeLessThan(15);
  expect(after.runwayPhase).toBe('final');
  // The same reports start a take-off model in the first case of the table above, but not after
  // `resume` has passed over them.
  expect(play(waiting, 5, 6).some(({ runwayControlled }) => runwayControlled)).toBe(false);
});

test('an aircraft that has landed since its last report continues to brake after a frame that took seconds', () => {
  const { play } = open();
  const low = { ms: 70, vertical_rate: -790 };
  // Sinking at 4 m/s from 18 m, the aircraft reaches the ground between 9 and 10 s, well before
  // the pause.
  const aircraft = observed([at(0, { x: 100, y: 38, ...low }), at(5, { x: 450, y: 18, ...low })]);
  const before = play(aircraft, 5, 14).at(-1)!;
  // Three seconds are missing before this frame. The rollout has to go on, without a second flare
  // or touchdown and without gaining speed.
  const after = play(aircraft, 17, 20);
  expect(phasesOf(after)).toEqual(['rollout']);
  expect(after.every(({ ground, speed }) => ground && speed <= before.speed)).toBe(true);
});

test('an aircraft that rolls out when the page becomes visible is drawn rolling, although it is reported as flying', () => {
  const { lifecycle, play } = open();
  const sinking = [0, 10, 20, 30, 40, 48].map((time) =>
    at(time, { x: -3000 + 70 * time, y: 200 - 3.9 * time, ms: 70, vertical_rate: -790 }),
  );
  // These two reports still count as in flight, 2.5 m up and without sinking, although the
  // aircraft is already slowing down on the runway.
  const level = { y: 2.5, vertical_rate: 0 };
  const late = [at(56, { x: 900, ms: 60, ...level }), at(62, { x: 1230, ms: 50, ...level })];
  const aircraft = observed([...sinking, ...late, at(70, { x: 1590, ms: 40 })], arrival);
  play(aircraft, 10, 52);
  lifecycle.resume([aircraft], START + 57 + 30);
  const after = play(aircraft, 57, 68);
  // Of the 110 frames, fewer than 10 may show the aircraft in the air.
  expect(after.filter(({ ground }) => !ground).length * FRAME_S).toBeLessThan(1);
});

test('a landing from before the page was hidden is not shown minutes later', () => {
  const { lifecycle, play } = open();
  const aircraft = observed(approaching());
  expect(play(aircraft, 5, 6)[0]?.runwayControlled).toBe(true);
  // Only this one report arrives after the approach: the aircraft has long been standing on the
  // runway, so a landing must not be played now.
  hear(aircraft, at(300, { x: 1500, ms: 0 }));
  lifecycle.resume([aircraft], START + 306 + 30);
  expect(play(aircraft, 306, 307).some((pose) => pose?.runwayControlled)).toBe(false);
});

test('a new flight, unknown ground and an invalid time neither end nor start a model by mistake', () => {
  // The callback reads this variable in each call, so the test can make the ground unknown and
  // known again while the model runs.
  let groundY = POSE_GROUND_Y;
  const { lifecycle, play } = open({ groundHeight: () => groundY });
  const aircraft = observed(approaching());
  play(aircraft, 5, 6);
  expect(lifecycle.sample(aircraft, null, { time: Number.NaN })).toBeNull();
  groundY = Number.NaN;
  // Without a ground height the model cannot go on. The aircraft is held at its last position and
  // marked as estimated, and no invalid height is drawn.
  expect(play(aircraft, 6, 6.05)[0]).toMatchObject({ lastObserved: true, positionEstimated: true, speed: 0 });
  groundY = POSE_GROUND_Y;
  expect(play(aircraft, 7, 30).some(({ runwayControlled }) => runwayControlled)).toBe(false); // there was no new report
});
