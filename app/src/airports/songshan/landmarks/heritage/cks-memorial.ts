import { MathUtils } from 'three';
import { type PlanPoint, range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../build-tools';
import {
  addEaves,
  BODY,
  chamferedRing,
  closedRow,
  DETAIL,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  level,
  raised,
  rectRing,
  scaleRing,
  through,
  wallsOf,
} from '../kit';

const PLATFORM_M = 14.5;
const STEPS = 89;
const HALL_TOP_M = 35;
/** Rings of the two roofs: scale, height, and how much higher the corners stand than the middles of the sides. */
const ROOFS = [
  [
    [1, 38.6, 1.25],
    [0.9, 39.3, 1.1],
    [0.64, 44.3, 0],
  ],
  [
    [0.82, 48.3, 1.65],
    [0.68, 49.9, 1.3],
    [0.45, 52.6, 0.6],
    [0.19, 60.5, 0],
    [0.045, 66.4, 0],
  ],
];
const POINTS_PER_SIDE = 4;

/** The frame's size, and where the hall's middle lies along z. */
type Plan = { w: number; d: number; z: number };

export const cksMemorial: LandmarkModel = (b, { ring, width: w, depth: d }) => {
  b.prism('stone', ring, 0, 0.18);
  for (const add of [addPlatform, addStair, addHall, addRoofs]) add(b, { w, d, z: -0.08 * d });
};

function addPlatform(b: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [tierM, stairEdge] = [PLATFORM_M / 3, 0.16 * w];
  for (const k of indices(3)) {
    const [halfW, halfD, top] = [w * (0.485 - 0.047 * k), d * (0.385 - 0.044 * k), (k + 1) * tierM];
    b.block('limestone', 2 * halfW, tierM - 0.46, 2 * halfD, 0, k * tierM, z); // up to its coping
    b.block('white', 2 * halfW + 0.6, 0.46, 2 * halfD + 0.6, 0, top - 0.46, z);
    for (const side of BOTH_SIDES) {
      b.block('white', halfW - stairEdge, 0.74, 0.45, (side * (halfW + stairEdge)) / 2, top, z + halfD);
      for (const post of indices(7))
        b.block('white', 0.6, 1.15, 0.68, side * MathUtils.lerp(stairEdge, halfW, post / 6), top, z + halfD, DETAIL);
    }
  }
}

function addStair(b: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [foot, head] = [0.493 * d, z + 0.297 * d + 0.36];
  /** A line across the stair, so many steps up and so many back. */
  const across = (up: number, back: number, x = 0, width = 0.32 * w): Point[] =>
    [1, -1].map((side) => [
      x + (side * width) / 2,
      (PLATFORM_M * up) / STEPS,
      MathUtils.lerp(foot, head, back / STEPS),
    ]);
  for (const k of indices(STEPS)) {
    b.sheet('stone', [across(k, k), across(k + 1, k)]);
    b.sheet('limestone', [across(k + 1, k), across(k + 1, k + 1)]);
  }
  for (const [x, width, lift] of [
    [0, 0.044 * w, 0.27],
    [-0.16 * w, 0.8, 0.83],
    [0.16 * w, 0.8, 0.83],
  ]) {
    const strip = [0, STEPS].map((step) => raised(across(step, step, x, width), lift));
    b.sheet('white', strip);
    for (const edge of [0, 1]) b.rail('limestone', through(strip, edge), 0.32);
    // Its cheeks, or one would look under the steps from the side.
    const top = [strip[0][0], strip[0][1], strip[1][1], strip[1][0]];
    b.loft('limestone', [top.map(([px, , pz]) => [px, 0, pz]), top]);
  }
}

function addHall(b: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [width, depth, height] = [0.55 * w, 0.49 * d, HALL_TOP_M - PLATFORM_M];
  const front = z + depth / 2;
  b.block('white', width, height, depth - 2.4, 0, PLATFORM_M, z - 1.2);
  b.arch('white', width, height, 2.4, 0, PLATFORM_M, front - 1.2, 0.15 * w, 16, BODY);
  b.block('shade', 0.15 * w, 16.1, 0.18, 0, PLATFORM_M, front - 2.25);
  const shoulders = level(chamferedRing(0.97 * width, 0.97 * depth, 10, 0, z), 38.5);
  b.loft('white', [level(chamferedRing(width, depth, 0.1, 0, z), HALL_TOP_M), shoulders]);
  b.cap('white', shoulders);
  for (const side of BOTH_SIDES) {
    const head = level(rectRing(0.13 * width, 0.97 * depth, 0.435 * side * width, z), HALL_TOP_M);
    b.loft('white', [level(rectRing(0.21 * width, depth, 0.427 * side * width, z), PLATFORM_M), head]);
    b.cap('white', head);
    for (const share of [0.22, 0.32, 0.42]) {
      b.block('limestone', 1.2, 18, 0.4, side * share * width, 15, front + 0.1, DETAIL);
      b.block('white', 2, 1, 0.8, side * share * width, 32.8, front + 0.1, DETAIL);
    }
  }
  b.block('limestone', 3.05, 4.55, 0.42, 0, 32.5, front + 0.12);
  b.block('red', 2.25, 3.85, 0.25, 0, 32.85, front + 0.38);
}

function addRoofs(b: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const radius = Math.min(0.345 * w, 0.3 * d);
  const corners = indices(8)
    .map((k) => ((k + 0.5) * Math.PI) / 4)
    .map((angle): PlanPoint => [radius * Math.cos(angle), radius * Math.sin(angle)]);
  const octagon = (scale: number, y: number, droop = 0) =>
    wallsOf(scaleRing(corners, scale)).flatMap(({ at }) =>
      range(0, 1, 1 / POINTS_PER_SIDE).map((t): Point => {
        const [px, , pz] = at(t, 0);
        return [px, y + droop * (2 * t - 1) ** 2, z + pz];
      }),
    );
  for (const roof of ROOFS) {
    const rows = roof.map(([scale, y, droop]) => octagon(scale, y, droop));
    b.loft('memorialTile', rows);
    b.cap('memorialTile', rows.at(-1)!);
    addEaves(b, rows[0], 0.85, 'memorialTrim', 'memorialTrim');
    for (const k of indices(8)) b.rail('memorialTrim', through(rows, k * POINTS_PER_SIDE), 0.52);
  }
  b.loft('white', [octagon(0.68, 43.8), octagon(0.68, 49.8)]);
  for (const [scale, y] of [
    [0.91, 37.75],
    [0.74, 47.9],
  ]) {
    const course = octagon(scale, y, 1.5);
    b.loft('limestone', [raised(course, -1.55), course]);
    for (const [i, from] of course.entries()) {
      for (const share of [0.25, 0.75]) {
        const [px, py, pz] = from.map((value, axis) => MathUtils.lerp(value, closedRow(course)[i + 1][axis], share));
        b.block('memorialTrim', 0.8, 1.12, 0.8, px, py - 1.46, pz, DETAIL);
      }
    }
  }
  b.cylinder('gold', 1.9, 1.1, 0, 66.4, z, BODY, 1.2);
  b.cylinder('gold', 1.1, 2.5, 0, 67.5, z, BODY, 0.12);
}
