import { MathUtils } from 'three';
import { type PlanPoint, range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  addEaves,
  BODY,
  chamferedRing,
  closedRow,
  columnOfPoints,
  DETAIL,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  raiseRow,
  rectRing,
  ringAtHeight,
  scaleRing,
  wallsOf,
} from '../kit';

const PLATFORM_M = 14.5;
const STEPS = 89;
const HALL_TOP_M = 35;
/**
 * Cross-sections of the two roofs, from the eaves up: scale, height, and how much higher the corners are than the
 * middles of the sides.
 */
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

/** Width and depth of the site, and the z of the hall's middle. */
type Plan = { w: number; d: number; z: number };

export const cksMemorial: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  builder.prism('stone', ring, 0, 0.18);
  for (const add of [addPlatform, addStair, addHall, addRoofs]) add(builder, { w, d, z: -0.08 * d });
};

function addPlatform(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [tierM, stairEdge] = [PLATFORM_M / 3, 0.16 * w];
  for (const k of indices(3)) {
    const [halfW, halfD, top] = [w * (0.485 - 0.047 * k), d * (0.385 - 0.044 * k), (k + 1) * tierM];
    // its coping fills the rest of the tier
    builder.block('limestone', 2 * halfW, tierM - 0.46, 2 * halfD, 0, k * tierM, z);
    builder.block('white', 2 * halfW + 0.6, 0.46, 2 * halfD + 0.6, 0, top - 0.46, z);
    for (const side of BOTH_SIDES) {
      builder.block('white', halfW - stairEdge, 0.74, 0.45, (side * (halfW + stairEdge)) / 2, top, z + halfD);
      for (const post of indices(7))
        builder.block(
          'white',
          0.6,
          1.15,
          0.68,
          side * MathUtils.lerp(stairEdge, halfW, post / 6),
          top,
          z + halfD,
          DETAIL,
        );
    }
  }
}

function addStair(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [stairFootZ, stairHeadZ] = [0.493 * d, z + 0.297 * d + 0.36];
  /** Returns a line across the stair: `stepsUp` steps high, and `stepsBack` steps behind its foot. */
  const lineAcrossStair = (stepsUp: number, stepsBack: number, x = 0, width = 0.32 * w): Point[] =>
    [1, -1].map((side) => [
      x + (side * width) / 2,
      (PLATFORM_M * stepsUp) / STEPS,
      MathUtils.lerp(stairFootZ, stairHeadZ, stepsBack / STEPS),
    ]);
  for (const k of indices(STEPS)) {
    builder.sheet('stone', [lineAcrossStair(k, k), lineAcrossStair(k + 1, k)]);
    builder.sheet('limestone', [lineAcrossStair(k + 1, k), lineAcrossStair(k + 1, k + 1)]);
  }
  const centralRamp = { x: 0, width: 0.044 * w, lift: 0.27 };
  const sideWalls = BOTH_SIDES.map((side) => ({ x: side * 0.16 * w, width: 0.8, lift: 0.83 }));
  for (const { x, width, lift } of [centralRamp, ...sideWalls]) {
    const strip = [0, STEPS].map((step) => raiseRow(lineAcrossStair(step, step, x, width), lift));
    builder.sheet('white', strip);
    for (const edge of [0, 1]) builder.rail('limestone', columnOfPoints(strip, edge), 0.32);
    // Closes the sides of the strip. Otherwise one could see below the steps from the side.
    const top = [strip[0][0], strip[0][1], strip[1][1], strip[1][0]];
    builder.loft('limestone', [top.map(([px, , pz]) => [px, 0, pz]), top]);
  }
}

function addHall(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const hall = { width: 0.55 * w, depth: 0.49 * d, z };
  addHallBody(builder, hall, 0.15 * w);
  addHallShoulders(builder, hall);
  for (const side of BOTH_SIDES) {
    addCornerPier(builder, hall, side);
    addFrontPilasters(builder, hall, side);
  }
  addNamePlaque(builder, frontOf(hall));
}

type MemorialHall = { width: number; depth: number; z: number };
const frontOf = ({ z, depth }: MemorialHall): number => z + depth / 2;

/** Adds the hall with its arched gate. The front wall stands 2.4 m before the solid body. */
function addHallBody(builder: LandmarkShapeBuilder, hall: MemorialHall, gateWidth: number): void {
  const { width, depth, z } = hall;
  const [height, frontWallM] = [HALL_TOP_M - PLATFORM_M, 2.4];
  const front = frontOf(hall);
  builder.block('white', width, height, depth - frontWallM, 0, PLATFORM_M, z - frontWallM / 2);
  builder.arch('white', width, height, frontWallM, 0, PLATFORM_M, front - frontWallM / 2, gateWidth, 16, BODY);
  builder.block('shade', gateWidth, 16.1, 0.18, 0, PLATFORM_M, front - 2.25); // the dark interior
}

/** Adds the slopes between the square walls and the octagonal roof. */
function addHallShoulders(builder: LandmarkShapeBuilder, { width, depth, z }: MemorialHall): void {
  const foot = ringAtHeight(chamferedRing(width, depth, 0.1, 0, z), HALL_TOP_M);
  const top = ringAtHeight(chamferedRing(0.97 * width, 0.97 * depth, 10, 0, z), 38.5);
  builder.loft('white', [foot, top]);
  builder.cap('white', top);
}

function addCornerPier(builder: LandmarkShapeBuilder, { width, depth, z }: MemorialHall, side: number): void {
  const foot = ringAtHeight(rectRing(0.21 * width, depth, 0.427 * side * width, z), PLATFORM_M);
  const top = ringAtHeight(rectRing(0.13 * width, 0.97 * depth, 0.435 * side * width, z), HALL_TOP_M);
  builder.loft('white', [foot, top]);
  builder.cap('white', top);
}

function addFrontPilasters(builder: LandmarkShapeBuilder, hall: MemorialHall, side: number): void {
  const faceZ = frontOf(hall) + 0.1;
  for (const share of [0.22, 0.32, 0.42]) {
    const x = side * share * hall.width;
    builder.block('limestone', 1.2, 18, 0.4, x, 15, faceZ, DETAIL);
    builder.block('white', 2, 1, 0.8, x, 32.8, faceZ, DETAIL); // its capital
  }
}

function addNamePlaque(builder: LandmarkShapeBuilder, front: number): void {
  builder.block('limestone', 3.05, 4.55, 0.42, 0, 32.5, front + 0.12);
  builder.block('red', 2.25, 3.85, 0.25, 0, 32.85, front + 0.38);
}

function addRoofs(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const radius = Math.min(0.345 * w, 0.3 * d);
  const corners = indices(8)
    .map((k) => ((k + 0.5) * Math.PI) / 4)
    .map((angle): PlanPoint => [radius * Math.cos(angle), radius * Math.sin(angle)]);
  const createOctagon = (scale: number, y: number, droop = 0) =>
    wallsOf(scaleRing(corners, scale)).flatMap(({ atShare }) =>
      range(0, 1, 1 / POINTS_PER_SIDE).map((t): Point => {
        const [px, , pz] = atShare(t, 0);
        return [px, y + droop * (2 * t - 1) ** 2, z + pz];
      }),
    );
  for (const roof of ROOFS) {
    const rows = roof.map(([scale, y, droop]) => createOctagon(scale, y, droop));
    builder.loft('memorialTile', rows);
    builder.cap('memorialTile', rows.at(-1)!);
    addEaves(builder, rows[0], 0.85, 'memorialTrim', 'memorialTrim');
    for (const k of indices(8)) builder.rail('memorialTrim', columnOfPoints(rows, k * POINTS_PER_SIDE), 0.52);
  }
  builder.loft('white', [createOctagon(0.68, 43.8), createOctagon(0.68, 49.8)]);
  for (const [scale, y] of [
    [0.91, 37.75],
    [0.74, 47.9],
  ]) {
    const course = createOctagon(scale, y, 1.5);
    builder.loft('limestone', [raiseRow(course, -1.55), course]);
    for (const [i, from] of course.entries()) {
      for (const share of [0.25, 0.75]) {
        const [px, py, pz] = from.map((value, axis) => MathUtils.lerp(value, closedRow(course)[i + 1][axis], share));
        builder.block('memorialTrim', 0.8, 1.12, 0.8, px, py - 1.46, pz, DETAIL);
      }
    }
  }
  builder.cylinder('gold', 1.9, 1.1, 0, 66.4, z, BODY, 1.2);
  builder.cylinder('gold', 1.1, 2.5, 0, 67.5, z, BODY, 0.12);
}
