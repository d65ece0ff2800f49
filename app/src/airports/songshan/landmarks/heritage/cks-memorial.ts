import { MathUtils } from 'three';
import { edgesOf, type PlanPoint, range } from '../../../../core/plan';
import { lerpPoint, type Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  AS_DETAIL,
  addEaves,
  chamferedRing,
  columnOfPoints,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Row,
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
  const [tierM, copingM] = [PLATFORM_M / 3, 0.46];
  for (const tier of indices(3)) {
    const [halfWidth, halfDepth] = [w * (0.485 - 0.047 * tier), d * (0.385 - 0.044 * tier)];
    const [footY, topY] = [tier * tierM, (tier + 1) * tierM];
    builder.block('limestone', 2 * halfWidth, tierM - copingM, 2 * halfDepth, 0, footY, z);
    builder.block('white', 2 * halfWidth + 0.6, copingM, 2 * halfDepth + 0.6, 0, topY - copingM, z);
    for (const side of BOTH_SIDES) addParapet(builder, side, [0.16 * w, halfWidth], topY, z + halfDepth);
  }
}

/** Adds the parapet on one side of the stair. It reaches from the stair's edge to the corner of the platform. */
function addParapet(
  builder: LandmarkShapeBuilder,
  side: number,
  [stairEdge, corner]: readonly [number, number],
  y: number,
  z: number,
): void {
  builder.block('white', corner - stairEdge, 0.74, 0.45, (side * (corner + stairEdge)) / 2, y, z);
  for (const post of indices(7)) {
    const postX = side * MathUtils.lerp(stairEdge, corner, post / 6);
    builder.block('white', 0.6, 1.15, 0.68, postX, y, z, AS_DETAIL);
  }
}

function addStair(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const [stairFootZ, stairHeadZ] = [0.493 * d, z + 0.297 * d + 0.36];
  /** Returns a line across the stair, `stepsUp` steps above its foot and `stepsBack` steps behind it. */
  const lineAcross = ({ x, width }: { x: number; width: number }, stepsUp: number, stepsBack: number): Point[] =>
    [1, -1].map((side) => [
      x + (side * width) / 2,
      (PLATFORM_M * stepsUp) / STEPS,
      MathUtils.lerp(stairFootZ, stairHeadZ, stepsBack / STEPS),
    ]);

  const steps = { x: 0, width: 0.32 * w };
  for (const step of indices(STEPS)) {
    const riserFoot = lineAcross(steps, step, step);
    const riserTop = lineAcross(steps, step + 1, step);
    const treadBack = lineAcross(steps, step + 1, step + 1);
    builder.sheet('stone', [riserFoot, riserTop]);
    builder.sheet('limestone', [riserTop, treadBack]);
  }

  const centralRamp = { x: 0, width: 0.044 * w, lift: 0.27 };
  const sideWalls = BOTH_SIDES.map((side) => ({ x: side * 0.16 * w, width: 0.8, lift: 0.83 }));
  for (const slope of [centralRamp, ...sideWalls]) {
    const lowerEnd = raiseRow(lineAcross(slope, 0, 0), slope.lift);
    const upperEnd = raiseRow(lineAcross(slope, STEPS, STEPS), slope.lift);
    addWallWithSlopingTop(builder, lowerEnd, upperEnd);
  }
}

/** Adds a wall with a sloping top, and a coping along both long edges of that top. */
function addWallWithSlopingTop(builder: LandmarkShapeBuilder, lowerEnd: Row, upperEnd: Row): void {
  const [lowerRight, lowerLeft] = lowerEnd;
  const [upperRight, upperLeft] = upperEnd;
  builder.sheet('white', [lowerEnd, upperEnd]);
  builder.bar('limestone', lowerRight, upperRight, 0.32);
  builder.bar('limestone', lowerLeft, upperLeft, 0.32);
  const top = [lowerRight, lowerLeft, upperLeft, upperRight];
  const foot = top.map(([x, , z]): Point => [x, 0, z]);
  builder.loft('limestone', [foot, top]);
}

function addHall(builder: LandmarkShapeBuilder, { w, d, z }: Plan): void {
  const hall = { width: 0.55 * w, depth: 0.49 * d, z };
  const gateWidth = 0.15 * w;
  addHallBody(builder, hall, gateWidth);
  addSlopedHallTop(builder, hall);
  for (const side of BOTH_SIDES) {
    addCornerPier(builder, hall, side);
    addFrontPilasters(builder, hall, side);
  }
  addNamePlaque(builder, frontOf(hall));
}

type MemorialHall = { width: number; depth: number; z: number };
const frontOf = ({ z, depth }: MemorialHall): number => z + depth / 2;

/** Adds a solid body, and in front of it a wall 2.4 m thick with the arched gate. */
function addHallBody(builder: LandmarkShapeBuilder, hall: MemorialHall, gateWidth: number): void {
  const { width, depth, z } = hall;
  const [height, frontWallM, gateHeight] = [HALL_TOP_M - PLATFORM_M, 2.4, 16];
  const front = frontOf(hall);
  builder.block('white', width, height, depth - frontWallM, 0, PLATFORM_M, z - frontWallM / 2);
  const frontWallZ = front - frontWallM / 2;
  builder.arch('white', width, height, frontWallM, 0, PLATFORM_M, frontWallZ, gateWidth, gateHeight, AS_BODY);
  builder.block('shade', gateWidth, 16.1, 0.18, 0, PLATFORM_M, front - 2.25); // the dark interior
}

/** Adds the top of the hall, which slopes from the four walls to the octagonal roof. */
function addSlopedHallTop(builder: LandmarkShapeBuilder, { width, depth, z }: MemorialHall): void {
  const cutCorners = { atWalls: 0.1, atRoof: 10 }; // almost a rectangle below, an octagon above
  const foot = ringAtHeight(chamferedRing(width, depth, cutCorners.atWalls, 0, z), HALL_TOP_M);
  const top = ringAtHeight(chamferedRing(0.97 * width, 0.97 * depth, cutCorners.atRoof, 0, z), 38.5);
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
    builder.block('limestone', 1.2, 18, 0.4, x, 15, faceZ, AS_DETAIL);
    builder.block('white', 2, 1, 0.8, x, 32.8, faceZ, AS_DETAIL); // the pilaster's capital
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
  /** Returns an octagon at the height `y`. Its corners are `cornerRise` higher than the middles of its sides. */
  const createOctagon = (scale: number, y: number, cornerRise = 0) =>
    wallsOf(scaleRing(corners, scale)).flatMap(({ atShare: pointOnSide }) =>
      range(0, 1, 1 / POINTS_PER_SIDE).map((shareOfSide): Point => {
        const [px, , pz] = pointOnSide(shareOfSide, 0);
        const nearnessToCorner = (2 * shareOfSide - 1) ** 2;
        return [px, y + cornerRise * nearnessToCorner, z + pz];
      }),
    );
  for (const sections of ROOFS) {
    const octagons = sections.map(([scale, y, cornerRise]) => createOctagon(scale, y, cornerRise));
    addRoof(builder, octagons);
  }
  const wallBetweenRoofs = [createOctagon(0.68, 43.8), createOctagon(0.68, 49.8)];
  builder.loft('white', wallBetweenRoofs);
  addBracketCourse(builder, createOctagon(0.91, 37.75, 1.5));
  addBracketCourse(builder, createOctagon(0.74, 47.9, 1.5));
  addFinial(builder, z);
}

/** Adds an eight-sided roof with a rib along each corner. `octagons` are its cross-sections, from the eaves up. */
function addRoof(builder: LandmarkShapeBuilder, octagons: readonly Row[]): void {
  builder.loft('memorialTile', octagons);
  builder.cap('memorialTile', octagons.at(-1)!);
  addEaves(builder, octagons[0], 0.85, 'memorialTrim', 'memorialTrim');
  for (const corner of indices(8))
    builder.rail('memorialTrim', columnOfPoints(octagons, corner * POINTS_PER_SIDE), 0.52);
}

/** Adds the golden ornament on top of the upper roof. */
function addFinial(builder: LandmarkShapeBuilder, z: number): void {
  builder.cylinder('gold', 1.9, 1.1, 0, 66.4, z, AS_BODY, 1.2);
  builder.cylinder('gold', 1.1, 2.5, 0, 67.5, z, AS_BODY, 0.12);
}

/** Adds a band of stone below a roof, with the brackets that carry the eaves. */
function addBracketCourse(builder: LandmarkShapeBuilder, topEdge: Row): void {
  builder.loft('limestone', [raiseRow(topEdge, -1.55), topEdge]);
  for (const [from, to] of edgesOf(topEdge)) {
    for (const share of [0.25, 0.75]) {
      const [x, y, z] = lerpPoint(from, to, share);
      builder.block('memorialTrim', 0.8, 1.12, 0.8, x, y - 1.46, z, AS_DETAIL);
    }
  }
}
