import { MathUtils } from 'three';
import { range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../build-tools';
import {
  BODY,
  DETAIL,
  ellipseRing,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  level,
  type Ring,
  raised,
  rectRing,
  shiftRing,
  through,
  trackRing,
} from '../kit';

const TRACK = { innerM: 36.5, outerM: 47.06, halfStraightM: 42.195, laneM: 1.22, lines: 9, y: 0.18, paintY: 0.192 };
const STANDS = { innerM: 50.86, maxWidthM: 74, rows: 12, footM: 0.39, riseM: 0.46, mainRiseM: 0.34, drawnIn: 0.013 };
const CANOPIES = [
  { side: -1, length: 150, depth: 28, outerY: 14.8, innerY: 17.4, arch: 4 },
  { side: 1, length: 121, depth: 18, outerY: 10.1, innerY: 12.7, arch: 2.3 },
];

const lap = (radius: number) => trackRing(radius, TRACK.halfStraightM);

export const taipeiStadium: LandmarkModel = (b, { ring, width }) => {
  b.prism('warmConcrete', ring, 0, 0.1);
  addTrack(b);
  addPitch(b);
  const reach = Math.min(0.44 * width, STANDS.maxWidthM);
  addStands(b, reach);
  for (const canopy of CANOPIES) addCanopy(b, reach, canopy);
};

function addTrack(b: LandmarkShapeBuilder): void {
  const { innerM, outerM, laneM, y, paintY } = TRACK;
  b.loft('track', [level(lap(outerM), y), level(lap(innerM), y)]);
  b.block('track', 10.5, 0.045, 103, -41.6, y - 0.05, 2.7);
  for (const radius of indices(TRACK.lines).map((k) => innerM + k * laneM)) {
    b.loft('white', [level(lap(radius + 0.031), paintY), level(lap(radius - 0.031), paintY)], DETAIL);
    b.block('white', 0.056, 0.01, 103, -radius, paintY, 2.7, DETAIL);
  }
  for (const z of [-38, -25, 40]) b.block('white', 9.76, 0.01, 0.1, -innerM - 4.88, paintY, z, DETAIL);
}

function addPitch(b: LandmarkShapeBuilder): void {
  b.prism('turf', lap(TRACK.innerM), 0.14, 0.04);
  const mark = (outline: (width: number, depth: number) => Ring, width: number, depth: number, z = 0) =>
    b.loft(
      'white',
      [0.1, -0.1].map((wider) => level(shiftRing(outline(width + wider, depth + wider), 0, z), 0.2)),
      DETAIL,
    );
  mark(rectRing, 68, 105);
  mark(ellipseRing, 18.4, 18.4);
  for (const end of BOTH_SIDES) mark(rectRing, 40.3, 16.5, 44.25 * end);
  b.block('white', 68, 0.01, 0.1, 0, 0.19, 0, DETAIL);
}

/** The main stand, on the −x side, climbs higher. */
function addStands(b: LandmarkShapeBuilder, reach: number): void {
  const { innerM, rows, footM, riseM, mainRiseM, drawnIn } = STANDS;
  /** The front edge of one row, at the height of another. */
  const edge = (row: number, height: number) =>
    level(
      lap(MathUtils.lerp(innerM, reach, row / rows)),
      footM + riseM * height,
      1,
      1 - drawnIn * row,
      (x) => mainRiseM * Math.max(0, height) * Math.max(0, -x / reach),
    );
  for (const k of indices(rows)) {
    b.loft(k % 3 ? 'seats' : 'warmConcrete', [edge(k + 1, k), edge(k, k)]);
    b.loft('concrete', [edge(k, k), edge(k, k - 1)]);
  }
  // The outer wall stands a little inside the last row, which rests on it.
  const wall = level(lap(reach), 0, 0.97, 0.97 * (1 - drawnIn * rows));
  b.loft('concrete', [wall, raised(wall, 5.3), edge(rows, rows - 1)]);
}

function addCanopy(
  b: LandmarkShapeBuilder,
  reach: number,
  { side, length, depth, outerY, innerY, arch }: (typeof CANOPIES)[number],
): void {
  const rows = indices(9).map((row) =>
    indices(29).map((k): Point => {
      const [inward, along] = [row / 8, k / 14 - 1];
      const y = MathUtils.lerp(outerY, innerY, inward) + arch * Math.sin(Math.PI * inward) - 2 * along ** 2;
      return [side * (reach - depth * inward - 5 * along ** 2), y, (side * along * length) / 2];
    }),
  );
  b.sheet('silver', rows);
  b.sheet('darkStone', rows.map((row) => raised(row, -0.37)).reverse());
  for (const k of range(0, 29, 3)) {
    const [x, y, z] = rows[0][k];
    b.bar('silver', [x, 0, z], [x, y, z], 0.68, BODY); // from the ground: the end ones stand outside the stands
    b.rail('silver', through(rows, k), 0.2);
  }
}
