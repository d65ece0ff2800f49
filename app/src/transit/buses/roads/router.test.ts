/*
 * Runs the router on small made-up road scenes and checks where routes and single positions end
 * up. Each test builds its roads through `routerOf`, then either matches a route and looks at the
 * resulting pieces, or places one position. The sliced generators are run to their end at once, so
 * results can be compared directly.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { finishNow, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { addRoad } from './roads.fixture';
import { createCoachRoadRouterInSlices } from './router';

const createCoachRoadRouter = withoutPauses(createCoachRoadRouterInSlices);

const EAST: PlanPoint[] = [
  [0, 0],
  [300, 0],
];

/**
 * Every call needs a new group, because building a router deletes the list of driving surfaces
 * from the group's `userData`. A second router on the same group would find no roads.
 */
function routerOf(...roads: [PlanPoint[], Parameters<typeof addRoad>[2]?][]) {
  const group = new Group();
  for (const [points, options] of roads) addRoad(group, points, options);
  const router = createCoachRoadRouter(group, { anchors: [[0, 0]] });
  /** Returns the x at which each matched piece starts and ends, rounded to ten metres. */
  const match = (points: Polyline) =>
    finishNow(router.matchRouteToRoadsInSlices({ points })).map((piece) =>
      [piece.points[0], piece.points.at(-1)!].map(([x]) => Math.round(x / 10) * 10),
    );
  return { router, match };
}

test('a route beside a road is moved onto it, unless the road is one-way in the other direction or too narrow', () => {
  const beside: PlanPoint[] = [
    [20, 15],
    [280, 15],
  ];
  // Poses lie 1.2 m apart, so the last one on this 260 m stretch is at 259.2 m, or x = 279.2.
  // Rounding to tens makes that 280.
  expect(routerOf([EAST, { oneway: 'yes' }]).match(beside)).toEqual([[20, 280]]);
  expect(routerOf([EAST, { oneway: 'yes' }]).match(beside.toReversed())).toEqual([]);
  expect(routerOf([EAST, { width: 2 }]).match(beside)).toEqual([]);
});

test('a route is interrupted by a gap between roads, and continues over a junction', () => {
  const first: PlanPoint[] = [
    [0, 0],
    [150, 0],
  ];
  const route: PlanPoint[] = [
    [20, 0],
    [280, 0],
  ];
  expect(
    routerOf(
      [first],
      [
        [
          [150, 0],
          [300, 0],
        ],
      ],
    ).match(route),
  ).toEqual([[20, 280]]);
  // The second road now starts 10 m after the first one ends, so no path connects them and the
  // route splits.
  expect(
    routerOf(
      [first],
      [
        [
          [160, 0],
          [300, 0],
        ],
      ],
    ).match(route),
  ).toHaveLength(2);
});

test('a route follows a side road and back only if the detour is long', () => {
  const drivenInto = (sideM: number) => {
    const side = [0, sideM / 2, sideM].map((z): PlanPoint => [150, z]);
    // The main road has a vertex at [150, 0], the point at which the side road starts, so the two
    // meet there.
    const { router } = routerOf([[EAST[0], side[0], EAST[1]]], [side]);
    const shape: PlanPoint[] = [[20, 0], ...side, side[0], [280, 0]];
    return Math.max(
      ...finishNow(router.matchRouteToRoadsInSlices({ points: shape })).flatMap(({ points }) =>
        points.map(([, z]) => z),
      ),
    );
  };
  // The length of a spur is measured one way: 20 m is below the limit of 24 m and is removed, 60 m
  // is kept. Rounding the tip between two 30 m legs still leaves z at about 56.5.
  expect(drivenInto(20)).toBeLessThan(1);
  expect(drivenInto(60)).toBeGreaterThan(40);
});

test('a single position is placed on its nearest road, unless another road lies above it', () => {
  const { router } = routerOf(
    [EAST],
    [
      [
        [100, -100],
        [100, 100],
      ],
      { y: 8 },
    ],
  );
  // The direction points mostly west, so the pose faces along -x. The small z part has no effect
  // on a road that runs along x.
  expect(router.place([50, 9], [-1, 0.2])).toMatchObject({ x: 50, z: 0, y: 0, dx: -1 });
  expect(router.place([101, 60])).toMatchObject({ x: 100, y: 8 });
  // Close to the crossing, roads at heights 0 and 8 are both near, so the level is ambiguous.
  expect(router.place([101, 1])).toBeUndefined();
});
