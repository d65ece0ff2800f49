import { expect, test } from 'vitest';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import { yawTowards } from '../vehicles/motion';
import { distanceToAircraft } from './aircraft-clearance';
import { createOrientedBox, orientedBoxesOverlap, serviceFootprint, setOrientedBox } from './boxes';
import { createDispatchRouting } from './dispatch-routing';
import { createEscapeSearch } from './escape-search';
import { createExitSearch } from './exit-search';
import { createFleetRouteSearch } from './fleet-route-search';
import type { MoveTest, PathSearch } from './search';
import { createSteeringSearch } from './steering-search';

const start = { point: [0, 0] as [number, number], yaw: 0, clock: () => 0 };
const clearance = (point: PlanPoint) => Math.hypot(...point);
const besideWall = ([x, z]: PlanPoint) => !(x > 40 && x < 50 && Math.abs(z) < 30);

function finished<Search extends PathSearch>(search: Search): Search {
  while (search.step(1000) === 'pending');
  return search;
}

/** Checks that a path has no sideways moves, and no bends that are too tight for wheels. */
function expectDrivable(path: readonly GroundPose[], radius: number): void {
  for (const [index, { point, yaw }] of path.slice(1, -8).entries()) {
    const before = path[index];
    const sideways = (point[0] - before.point[0]) * Math.sin(yaw) + (point[1] - before.point[1]) * Math.cos(yaw);
    expect(Math.abs(sideways)).toBeLessThan(0.03);
    expect(Math.abs(wrapAngle(yaw - before.yaw))).toBeLessThanOrEqual(distance(point, before.point) / radius + 0.002);
  }
}

test.each(['tug', 'fuel', 'baggage'] as const)('a %s drives around a wall to its exact pose', (kind) => {
  const target: GroundPose = { point: [120, 20], yaw: -Math.PI / 2 };
  const { path } = finished(createFleetRouteSearch({ ...start, target, kind, canMove: besideWall }));
  expect(path![0].point).toEqual([0, 0]);
  expect(path!.at(-1)).toEqual(target);
  expect(path!.every(({ point }) => besideWall(point))).toBe(true);
  expectDrivable(path!, kind === 'baggage' ? 10 : 2);
});

test('a baggage train never has to reverse around a bend, where its carts would fold', () => {
  // Blocks the area from which the vehicle would reach the target in a straight line.
  const canMove = ([x, z]: PlanPoint) => !(Math.abs(x - 60) < 10 && z > -40 && z < -20);
  const target: GroundPose = { point: [60, 0], yaw: -Math.PI / 2 };
  const { path } = finished(createFleetRouteSearch({ ...start, target, kind: 'baggage', canMove }));
  for (const [index, { point, yaw }] of path!.slice(1).entries()) {
    const { point: before } = path![index];
    const ahead = (point[0] - before[0]) * Math.cos(yaw) - (point[1] - before[1]) * Math.sin(yaw);
    expect(ahead).toBeGreaterThanOrEqual(0);
  }
});

test('a target straight ahead needs no grid, and an occupied one needs no search', () => {
  const target: GroundPose = { point: [30, 0], yaw: 0 };
  expect(finished(createFleetRouteSearch({ ...start, target, kind: 'fuel', canMove: () => true })).expanded).toBe(61);
  expect(createFleetRouteSearch({ ...start, target, canMove: () => false })).toMatchObject({
    status: 'blocked',
    targetValid: false,
  });
});

test('a tug in front of a long thin wall finds a path around it', () => {
  const besideLongWall: MoveTest = (point, yaw) => !orientedBoxesOverlap(serviceFootprint(point, yaw, 'tug'), longWall);
  const longWall = setOrientedBox(createOrientedBox(), [4, 0], 0, 1, 80);
  const target: GroundPose = { point: [110, -34], yaw: Math.PI / 2 };
  const { path } = finished(createFleetRouteSearch({ ...start, target, canMove: besideLongWall }));
  expect(path!.at(-1)).toEqual(target);
});

test('a vehicle reverses out of a dead end, in a straight line if it may not turn while reversing', () => {
  const canMove = ([x, z]: PlanPoint) => x < -20 || (x < 5 && Math.abs(z) < 1);
  const { path } = finished(createSteeringSearch({ ...start, canMove, clearance, reverseTurns: false }));
  expectDrivable(path!, 15);
  expect(clearance(path!.at(-1)!.point)).toBeGreaterThanOrEqual(103);
});

test('a tug between a pier and an aircraft finds the only way off the apron, past the aircraft, and tries no gap for people', () => {
  const canMove = ([x, z]: PlanPoint) => x < -2 && x > -110 && ((z > -75 && z < 100) || x < -95);
  const aircraft: GroundPose = { point: [-45, 0], yaw: 0 };
  const fromAircraft = (point: PlanPoint) => distanceToAircraft(point, aircraft, { length: 44, span: 36 });
  const canPoint = ([x, z]: PlanPoint) => canMove([x, z]) || (x > -12 && x < -2 && z > 0);
  const options = { ...start, point: [-8, 0] as const, canMove, canPoint, clearance: fromAircraft };
  const { path, expanded } = finished(createExitSearch(options));
  expectDrivable(path!, 15);
  expect(path!.every(({ point }) => canMove(point))).toBe(true);
  expect(fromAircraft(path!.at(-1)!.point)).toBeGreaterThanOrEqual(103);
  expect(expanded).toBeLessThan(1000);
});

test("a person's path leads through no wall, however thin", () => {
  const canMove = ([x, z]: PlanPoint) => !(Math.abs(x - 1.25) < 0.06 && Math.abs(z) < 5);
  const { path } = finished(createEscapeSearch({ ...start, canMove, clearance: ([x]) => x }));
  for (const [index, { point }] of path!.slice(1).entries()) {
    const { point: before } = path![index];
    for (let share = 0; share < 1; share += 0.02) {
      const passed: PlanPoint = [0, 1].map((axis) => before[axis] + share * (point[axis] - before[axis])) as never;
      expect(canMove(passed)).toBe(true);
    }
  }
});

test('a person can leave a place beside the tip of a wing, which only the first short steps would touch', () => {
  const canMove = ([x, z]: PlanPoint) => !(x > 0.005 && x < 0.06 && Math.abs(z) < 0.003);
  const { path } = finished(createEscapeSearch({ ...start, canMove, clearance: ([x]) => x }));
  expect(path![1].point[1]).not.toBe(0);
});

test.each([
  ['steering', createSteeringSearch],
  ['escape', createEscapeSearch],
])('a %s search that is walled in ends, and every step makes an iteration even without time', (_, create) => {
  let now = 0;
  const search = create({ ...start, canMove: (point) => clearance(point) < 6, clearance, clock: () => now++ });
  search.step(24, 0);
  expect(search.expanded).toBe(1);
  while (search.step(24, 0) === 'pending');
  expect(search).toMatchObject({ status: 'blocked', path: null });
});

test('a search for a path away from an aircraft keeps to its time in each call, also in places that are new to it', () => {
  let now = 0;
  const isFree = (point: PlanPoint) => {
    now += 0.01; // ms
    return besideWall(point);
  };
  const search = createExitSearch({ ...start, canMove: isFree, canPoint: isFree, clearance, clock: () => now });
  let longest = 0;
  while (search.status === 'pending') {
    const before = now;
    search.step();
    longest = Math.max(longest, now - before);
  }
  expect(search.status).toBe('ready');
  expect(longest).toBeLessThan(2);
});

test('after a pushback, all three leave the lane on which the aircraft will taxi, and the search ends if one of them is stuck', () => {
  const at = (x: number, z: number): GroundPose => ({ point: [x, z], yaw: 0 });
  const options = {
    starts: { tug: at(23, 0), marshal: at(31, 0), wing: at(-5, -21) },
    reference: at(0, 0),
    profile: { length: 44, span: 36 },
    clock: () => 0,
  };
  const routing = createDispatchRouting({ ...options, pointBesideLane: [0, -100], canMove: () => true });
  while (routing.step());
  for (const [role, { stations, exitRoute }] of Object.entries(routing.routes)) {
    expect(stations.at(-1)!.point[1]).toBeLessThan(-10);
    expect(exitRoute[0]).toBe(stations.at(-1));
    const [first, second] = stations;
    // people face the direction in which they walk
    if (role !== 'tug') expect(first.yaw).toBeCloseTo(yawTowards(first.point, second.point));
  }
  const waiting = routing.routes.marshal!.stations.at(-1)!.point;
  // the marshaller's last station is on the wing walker's shortest path
  const behind = { ...options.starts, wing: at(27, 4) };
  const around = createDispatchRouting({ ...options, starts: behind, pointBesideLane: [0, -100], canMove: () => true });
  while (around.step());
  const passes = around.routes.wing!.stations.map(({ point }) => distance(point, waiting));
  expect(Math.min(...passes)).toBeGreaterThan(1);
  const wing = at(0, -160); // stayed behind during the pushback, far enough away
  const released = createDispatchRouting({ ...options, starts: { ...options.starts, wing }, canMove: () => true });
  while (released.step());
  expect([released.status, released.routes.wing?.stations]).toEqual(['ready', [wing]]);
  const stuck = createDispatchRouting({ ...options, canMove: (_point, _yaw, kind) => kind !== 'tug' });
  while (stuck.step());
  expect([stuck.status, stuck.progress.jobs.length]).toEqual(['blocked', 1]);
});
