/*
 * Checks how the tug and crew leave an aircraft after its pushback, mostly with an aircraft at the
 * origin that faces +x. The first tests sample a fixed plan at chosen times, which needs no order
 * of calls. The test with obstacles steps a dispatch instead, whose time carries over from one
 * call to the next, so its lines depend on their order.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import {
  createGroundDispatch,
  type GroundPose,
  planGroundDispatch,
  sampleGroundDispatch,
  serviceActorFootprint,
} from './pushback-crew';

/**
 * Here ahead is +x and right is +z. With the profile below, the nose is at x = 20 and the wing
 * tips at z = ±18.
 */
const ORIGIN: GroundPose = { point: [0, 0], yaw: 0 };
const PROFILE = { length: 40, span: 36 };
const near = (point: readonly number[]) => point.map((value) => expect.closeTo(value, 6));

// The points follow from the default options. The tug starts at 0.34 × 40 + 5.8 = 19.4 and ends at
// 20 + 19 = 39 ahead and 18 + 20 = 38 to the left.
test('the crew withdraws in front of the aircraft, whatever its direction', () => {
  const ways = {
    tug: [
      [19.4, 0],
      [39, -38],
    ],
    marshal: [
      [29, 0],
      [29, -30],
    ],
    wing: [
      [-4.8, -21],
      [23, -30],
    ],
    rightWing: [
      [-4.8, 21],
      [23, 30],
    ],
  };
  // [ahead, right] of an aircraft that faces −z
  const turned: GroundPose = { point: [100, 50], yaw: Math.PI / 2 };
  for (const [origin, place] of [
    [ORIGIN, ([ahead, right]: number[]) => [ahead, right]],
    [turned, ([ahead, right]: number[]) => [100 + right, 50 - ahead]],
  ] as const) {
    // Both sides are requested because by default only the exit side gets a wing walker, and
    // `rightWing` would be missing.
    const { actors } = planGroundDispatch(origin, PROFILE, { crewSides: [-1, 1] });
    for (const [key, [from, to]] of Object.entries(ways)) {
      const { stations } = actors[key as keyof typeof ways]!;
      expect([stations[0].point, stations.at(-1)!.point]).toEqual([near(place(from)), near(place(to))]);
    }
  }
});

test('the phases follow each other, and the marshaller salutes the cockpit', () => {
  const plan = planGroundDispatch(ORIGIN, PROFILE);
  const { withdraw } = plan;
  // A negative time counts as 0. At 3.9 the tow bar is already off, since it is released after 2
  // s, though the phase lasts 4 s.
  const phases = [-1, 3.9, 4, 4 + withdraw, 6 + withdraw, 9 + withdraw].map((t) => {
    const { phase, coupled, cleared, actors } = sampleGroundDispatch(plan, t);
    return [phase, coupled, cleared, actors.marshal!.signal];
  });
  expect(phases).toEqual([
    ['detach', true, false, 'hold'],
    ['detach', false, false, 'hold'],
    ['withdraw', false, false, 'hold'],
    ['confirm', false, false, 'hold'],
    ['salute', false, false, 'salute'],
    ['released', false, true, 'salute'],
  ]);
  const { point, yaw } = sampleGroundDispatch(plan, plan.duration).actors.marshal!;
  const toCockpit = Math.atan2(point[1], 17 - point[0]);
  // The cosine ignores whole turns between the two angles.
  expect(Math.cos(yaw - toCockpit)).toBeCloseTo(1);
});

test('on routes that were checked before, the actors leave one after the other', () => {
  const way = (length: number) => ({
    stations: [
      { point: [20, 0] as PlanPoint, yaw: 3 },
      { point: [20, length] as PlanPoint, yaw: -3 },
    ],
    exitRoute: 'to the depot',
  });
  const plan = planGroundDispatch(ORIGIN, PROFILE, { actorRoutes: { tug: way(12), marshal: way(16), wing: way(1) } });
  const { tug, marshal, wing } = plan.actors;
  // The tug needs 12 × 1.5 / 1.8 = 10 s and the marshaller 16 × 1.5 / 1.6 = 15 s, each followed by
  // a gap of 1 s. The wing walker's single metre is raised to the minimum of 2 s, so all have left
  // after 29 s.
  expect([tug!.delay, marshal!.delay, wing!.delay]).toEqual([0, 11, 27]);
  expect(plan.withdraw).toBeCloseTo(29);
  const halfway = sampleGroundDispatch(plan, 4 + 5).actors;
  // Half of the tug's time is half of its way. Its yaw turns from 3 to −3 the short way, through
  // π, not through 0.
  expect(halfway.tug).toMatchObject({ point: [20, 6], yaw: expect.closeTo(Math.PI), exitRoute: 'to the depot' });
  expect(halfway.marshal).toMatchObject({ point: [20, 0], speed: 0 });
  // A tug on a checked route may be removed on arrival, here at 4 + 10 s. Others stay until 8 s
  // after the plan's end.
  expect(sampleGroundDispatch(plan, 14).actors.tug!.retiring).toBe(true);
});

test('a tug that faces away from its route still gets a plan', () => {
  // The tug first drives straight on to 25, then has to reach 33, so its path doubles back on
  // itself.
  const tugStart: GroundPose = { point: [30, 0], yaw: Math.PI };
  const plan = planGroundDispatch(ORIGIN, PROFILE, { tugStart });
  const { stations } = plan.actors.tug!;
  expect(stations.flatMap(({ point, distance }) => [...point, distance]).every(Number.isFinite)).toBe(true);
  expect(sampleGroundDispatch(plan, plan.duration).cleared).toBe(true);
});

test('an obstacle delays the crew, and a crew that has withdrawn repeats its final check', () => {
  const dispatch = createGroundDispatch(ORIGIN, PROFILE);
  const { detach, withdraw, duration } = dispatch.plan;
  // A step of a whole second advances the time by only 0.1 s.
  expect(dispatch.sample(1).time).toBeCloseTo(0.1);
  expect(dispatch.sample(0.1, { clear: false })).toMatchObject({ time: expect.closeTo(0.1), blocked: true });
  expect(dispatch.sample(0.1, { actorClear: ({ kind }) => kind !== 'tug' }).time).toBeCloseTo(0.1);

  while (dispatch.sample(0.1).phase !== 'salute');
  // The blocked call sets the time back to the end of the withdrawal, so confirmation and salute
  // run again in full.
  expect(dispatch.sample(0.1, { clear: false })).toMatchObject({ phase: 'confirm', time: detach + withdraw });
  while (!dispatch.sample(0.1).cleared);
  expect(dispatch.sample(0.1, { clear: false })).toMatchObject({ cleared: true, blocked: false });
  // Once cleared, the clock runs on despite the obstacle.
  expect(dispatch.sample(0.1, { clear: false }).time).toBeGreaterThan(duration);
});

test('a tug covers its length along its nose', () => {
  // The nose points along −z, so the half length of 2.4 m lies along z and the half width of 1.3 m
  // along x.
  const { bounds } = serviceActorFootprint({ kind: 'tug', point: [10, 20], yaw: Math.PI / 2 });
  expect(bounds).toEqual({
    minX: expect.closeTo(8.7),
    maxX: expect.closeTo(11.3),
    minZ: expect.closeTo(17.6),
    maxZ: expect.closeTo(22.4),
  });
});
