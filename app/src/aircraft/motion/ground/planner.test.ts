/*
 * Plans taxi routes on one small made-up airport and checks them as numbers: stations, distances,
 * speed limits and the points where routes end. Each test builds its own planner, so whatever a
 * planner stores cannot leak from one test to another. Departures are followed from the stand to
 * the holding point. Arrivals start from a pose on or above the ground, and end either on the
 * stand or off the runway. Buildings exist only as the `clear` callback, which by default finds no
 * obstacle. Most expected distances follow from the coordinates of the airport below, so moving a
 * line there changes them.
 */
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { aircraftFootprint, type Footprint } from '../../placement/footprints';
import type { StandFit } from '../../placement/stand-placement';
import { type AircraftPose, createAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { KMH_PER_MPS } from '../motion-units';
import type { RunwayApproachMatch } from '../runway/approach-alignment';
import { createGroundPlanner, type TaxiRoute } from './planner';
import { runToEnd } from './route-search';

// A runway along +x, a taxiway beside it, a rapid exit, a way on at either end, and one stand behind the taxiway.
const RUNWAY = { id: 'RWY', kind: 'runway', name: '09/27', width: 60, center: [1500, 0] as PlanPoint };
/**
 * Gives a point every 50 m at z = 200. The span must be a multiple of 50, or the last point falls
 * short of `to`. From 0 to 3000 that is 61 points, which include the ends of the exits at 50, 2350
 * and 2950.
 */
const row = (from: number, to: number): PlanPoint[] =>
  Array.from({ length: (to - from) / 50 + 1 }, (_, step) => [from + step * 50, 200]);
const lines = (points: Polyline[]) => points.map((line, index) => ({ id: String(index), points: line, width: 23 }));
/**
 * The curve from the stand's line to the taxiway: −1 ends at x = 1450 and 1 at x = 1550, both of
 * them points of the taxiway.
 */
const bend = (side: number): PlanPoint[] => [
  [1500, 245],
  [1500 + side * 3, 228],
  [1500 + side * 12, 213],
  [1500 + side * 28, 203],
  [1500 + side * 50, 200],
];
/**
 * As `ready` is empty and the code is not RCKH, the planner treats this neither as an airport with
 * ground data nor as the legacy map.
 */
const AIRPORT = {
  meta: { icao: 'RCMQ', bearing: 90 },
  capabilities: { ready: [] },
  features: [
    {
      ...RUNWAY,
      points: [
        [0, 0],
        [3000, 0],
      ],
    },
  ],
  taxiways: lines([
    row(0, 3000),
    [
      [50, 0],
      [50, 100],
      [50, 200],
    ],
    [
      [2950, 0],
      [2950, 100],
      [2950, 200],
    ],
    [
      [2000, 0],
      [2060, 30],
      [2120, 60],
      [2180, 95],
      [2240, 135],
      [2290, 170],
      [2350, 200],
    ],
  ]),
  stands: lines([
    [
      [1500, 315],
      [1500, 245],
    ],
    bend(-1),
    bend(1),
  ]),
  aprons: [],
} as unknown as AirportSceneData;

/**
 * The nose points along +z, away from the taxiway. `yaw` is not derived from the direction vector
 * [0, 1], so the two must be changed together: [cos yaw, −sin yaw] gives the vector.
 */
const standFit = (x = 1500, z = 300): StandFit => ({
  ...aircraftFootprint('A321', [x, z], [0, 1]),
  yaw: -Math.PI / 2,
  adjusted: false,
});

function createPlanner(clear: (footprint: Footprint) => boolean = () => true) {
  const standLayout = { clear, place: () => null };
  return createGroundPlanner({ data: AIRPORT, standLayout, modelFor: () => 'A321' });
}

/**
 * Takes the speed in m/s and converts it for the pose. `change` is spread last, so it can replace
 * any field, including the whole position.
 */
const poseAt = (x: number, z: number, speedMps: number, change: Partial<AircraftPose> = {}): AircraftPose => ({
  ...createAircraftPose(),
  position: [x, POSE_GROUND_Y, z],
  yaw: 0,
  speed: speedMps * KMH_PER_MPS,
  ground: true,
  ...change,
});
/**
 * The same match serves each landing, wherever its pose is. Touchdown is expected at x = 300, 300
 * m after the threshold.
 */
const onApproach: RunwayApproachMatch = {
  runway: AIRPORT.features[0] as RunwayApproachMatch['runway'],
  threshold: [0, 0],
  u: [1, 0],
  length: 3000,
  along: 0,
  lateral: 0,
  displaced: 0,
  touchdownDistance: 300,
  weight: 1,
};

/** The route ends with a stop, and no speed limit requires harder braking than `ms2`. */
function expectDrivable({ stations, length }: TaxiRoute, ms2: number): void {
  expect(stations[0].distance).toBe(0);
  expect(stations.at(-1)).toMatchObject({ distance: length, limit: 0 });
  for (const [index, { limit, distance }] of stations.entries()) {
    const next = stations[index + 1];
    // Braking from v to w takes (v² − w²) / 2a metres. At 0.8 m/s², for example, the limit 10 m
    // before the stop may be at most 4 m/s. The small term absorbs rounding.
    if (next) expect(limit ** 2 - next.limit ** 2).toBeLessThanOrEqual(2 * ms2 * (next.distance - distance) + 1e-6);
  }
}

test('a departure is pushed onto the taxiway with its nose towards the runway, and holds before it', () => {
  const planner = createPlanner();
  const route = planner.departureRoute(standFit(), 'A321')!;
  expectDrivable(route, 0.8);
  const pushed = route.stations.filter(({ reverse }) => reverse);
  expect(pushed.at(-1)!.distance).toBeCloseTo(route.pushLength);
  expect(Math.max(...pushed.map(({ limit }) => limit))).toBe(1.8);
  // The pushback may follow a lead-in line, but it ends on a taxiway.
  expect(pushed.at(-1)!.point[1]).toBe(200);
  // `length` already contains the pushback, so a pushed metre costs five times as much as a taxied
  // one.
  expect(route.score).toBeCloseTo(route.length + 4 * route.pushLength);
  const hold = route.stations.at(-1)!.point;
  // Either end of the runway is accepted here, because no take-off direction was given: the hold
  // is 350 m from the nearer one.
  expect([hold[1], Math.min(hold[0], 3000 - hold[0])]).toEqual([200, expect.closeTo(350)]);
  expect(route.runway).toBe('09/27');

  for (const [takeOffYaw, start] of [
    [0, 350],
    [Math.PI, 2650],
  ]) {
    // A take-off along +x starts at the low end and one along −x at the high end, so the hold
    // moves from 350 to 3000 − 350 = 2650.
    const there = runToEnd(planner.departureRouteSteps(standFit(), 'A321', takeOffYaw))!;
    expect(there.stations.at(-1)!.point[0]).toBeCloseTo(start);
  }

  const steps = planner.departureRouteSteps(standFit(), 'A321');
  const phases = new Set<string>();
  let step = steps.next();
  // The generator is stepped by hand because `for...of` would discard its return value, which is
  // the route compared below.
  for (; !step.done; step = steps.next()) phases.add(step.value.phase);
  expect(step.value).toEqual(route);
  expect([...phases].sort()).toEqual([
    'shared-candidate',
    'shared-hold-node',
    'shared-holds',
    'shared-line-clearance',
    'shared-route-clearance',
    'shared-search-edge',
    'shared-search-node',
    'shared-start-links',
  ]);
});

test('a departure taxis to the runway in use, or to another one if no route leads there', () => {
  const ends: Polyline = [
    [600, 400],
    [2400, 400],
  ];
  const features = [...AIRPORT.features, { ...RUNWAY, id: 'NEAR', name: '10/28', points: ends }];
  const standLayout = { clear: () => true, place: () => null };
  const planner = createGroundPlanner({ data: { ...AIRPORT, features }, standLayout, modelFor: () => 'A321' });
  const runwayFor = (takeOffRunway: string) =>
    runToEnd(planner.departureRouteSteps(standFit(), 'A321', null, takeOffRunway))!.runway;
  // 27 and 28 each occur in one runway's name. No name contains 36, and still a route is found.
  expect(['27', '28', '36'].map(runwayFor)).toEqual(['09/27', '10/28', '10/28']);
});

test("a landed aircraft leaves the runway where a route leads to its stand, and parks in the stand's direction", () => {
  const planner = createPlanner();
  const layout = standFit();
  // From x = 600 the aircraft leaves at the exit at 2950, hence the exit distance of 2350 expected
  // below.
  const route = planner.estimatedRoute('A321', poseAt(600, 0, 60), layout)!;
  expectDrivable(route, 1.25);
  expect(route).toMatchObject({
    runway: '09/27',
    gate: null,
    positionKind: 'model_estimated',
    initialSpeed: 60,
    layout,
  });
  // the rapid exit leads the other way, and aircraft do not turn round on it
  expect(route.exitDistance).toBeCloseTo(2350, 0);
  expect(route.stations.at(-1)).toMatchObject({ point: [1500, 300], yaw: -Math.PI / 2 });
  // Distances beyond either end of the route are held at its last or first point.
  expect(planner.locate(route, route.length + 50)).toMatchObject({ point: [1500, 300], limit: 0 });
  expect(planner.locate(route, -5).point).toEqual([600, 0]);

  // Already beside the taxiway, 3 m off its line, so there is no runway to leave. Straight along
  // and up to the stand would be 490 + 100 m, which the limit of 650 leaves little room to exceed
  // by a detour.
  const taxiing = planner.estimatedRoute('A321', poseAt(1010, 203, 5), layout)!;
  expect(taxiing).toMatchObject({ exitDistance: 0, runway: undefined });
  expect(taxiing.length).toBeLessThan(650);
});

test('no edge is tested twice in one search, and routes lead round buildings', () => {
  const tested = new Map<string, number>();
  const planner = createPlanner(({ center: [x, z], u }) => {
    // Only the centres of edges lie here, because the points of routes are multiples of other steps.
    const key = [x, z, ...u].map((value) => value.toFixed(3)).join();
    // Neighbouring taxiway points are 50 m apart, so the middle of an edge lies at 25, 75 and so
    // on. The key includes the direction, so the same edge tested the other way round counts
    // separately.
    if (z === 200 && x % 50 === 25) tested.set(key, (tested.get(key) ?? 0) + 1);
    return !(x > 1700 && x < 1800 && z > 190);
  });
  const before = planner.estimatedRoute('A321', poseAt(600, 0, 60), standFit());
  expect(before).toBeNull(); // the only taxiway that leads there
  // Ensures that the search really reached the taxiway edges, as the next check would say little
  // about one or two.
  expect(tested.size).toBeGreaterThan(5);
  expect(Math.max(...tested.values())).toBe(1);
});

// The first five poses aim at the checks that `estimatedRoute` makes before it searches. The
// others pass these and fail in the search. The last has 50 m left before the exit at 2950, while
// stopping from 60 m/s at 1.25 m/s² takes 1440 m.
test.each<{ name: string; pose: AircraftPose }>([
  { name: 'in the air', pose: poseAt(600, 0, 60, { ground: false }) },
  { name: 'without a course', pose: poseAt(600, 0, 60, { yaw: null }) },
  { name: 'nowhere', pose: poseAt(Number.NaN, 0, 60) },
  { name: 'at no speed', pose: poseAt(600, 0, Number.NaN) },
  { name: 'backwards', pose: poseAt(600, 0, -1) },
  { name: 'far from every taxiway', pose: poseAt(600, 900, 5) },
  { name: 'across the taxiway', pose: poseAt(1010, 200, 5, { yaw: Math.PI / 2 }) },
  { name: 'too fast for the last exit', pose: poseAt(2900, 0, 60) },
])('no route to a stand: $name', ({ pose }) => {
  expect(createPlanner().estimatedRoute('A321', pose, standFit())).toBeNull();
});

test('a landing leaves the runway where it is slow enough, or later if `accept` refuses an exit', () => {
  const planner = createPlanner();
  // Starts 45 m up and 600 m before the threshold, so 900 m are flown to the touchdown at x = 300.
  // The exit at 2950 is then 3550 m from the start.
  const landing = poseAt(-600, 0, 70, { ground: false, position: [-600, POSE_GROUND_Y + 45, 0] });
  const route = planner.landingExitRoute(landing, onApproach, 'A321')!;
  expectDrivable(route, 1.25);
  expect(route).toMatchObject({ airLength: expect.closeTo(900, 0), initialSpeed: 70, model: 'A321' });
  expect(route.exitDistance).toBeCloseTo(3550, 0); // at 70 m/s the rapid exit comes too early
  const exits: number[] = [];
  planner.landingExitRoute(poseAt(400, 0, 60), onApproach, 'A321', {
    accept: (exit) => exits.push(Math.round((exit as TaxiRoute).exitDistance!)) > 99,
  });
  // `push` returns the new length of the list, so `accept` refuses the first 99 exits while
  // recording them. From x = 400, 1600 is the rapid exit at 2000 and 2550 the exit at 2950.
  expect(exits[0]).toBe(1600);
  expect(exits.at(-1)).toBe(2550);
});

// At 2701 only 299 m of runway remain. The steep case is 3000 m up, just 50 m before the touchdown
// point.
test.each<{ name: string; pose: AircraftPose }>([
  { name: 'already slow', pose: poseAt(1000, 0, 19.9) },
  { name: 'down in the last 300 m', pose: poseAt(2701, 0, 30) },
  {
    name: 'too steep',
    pose: poseAt(250, 0, 60, { ground: false, position: [250, POSE_GROUND_Y + 3000, 0] }),
  },
])('no exit for a landing: $name', ({ pose }) => {
  expect(createPlanner().landingExitRoute(pose, onApproach, 'A321')).toBeNull();
});
