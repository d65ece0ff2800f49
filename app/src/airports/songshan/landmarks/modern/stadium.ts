/*
 * Draws a stadium from the ground up: base, running track, pitch, stepped stands and two curved
 * canopies. Track, turf and stands all take their outlines from one function that varies only the
 * radius, so they nest without further alignment. The outer radius of the stands is worked out
 * once from the site's width and passed to both the stands and the canopies, which keeps the roofs
 * above the seats. Flat markings sit a few millimetres to centimetres above the surface they are
 * painted on, so that they don't coincide with it.
 */
import { MathUtils } from 'three';
import { range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  AS_DETAIL,
  columnOfPoints,
  ellipseRing,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  raiseRow,
  rectRing,
  ringAtHeight,
  shiftRing,
  trackRing,
} from '../kit';

/**
 * Nine lines bound eight lanes, the last line at 36.5 + 8 × 1.22 = 46.26, which must stay inside
 * `outerM`.
 */
const TRACK = { innerM: 36.5, outerM: 47.06, halfStraightM: 42.195, laneM: 1.22, lines: 9, y: 0.18, paintY: 0.192 };
const START_LINES_Z = [-38, -25, 40];
const STANDS = {
  innerM: 50.86,
  maxOuterM: 74,
  rows: 12,
  footM: 0.39,
  riseM: 0.46,
  mainRiseM: 0.34,
  depthShrinkPerRow: 0.013,
};
const CANOPIES = [
  { side: -1, length: 150, depth: 28, outerY: 14.8, innerY: 17.4, arch: 4 },
  { side: 1, length: 121, depth: 18, outerY: 10.1, innerY: 12.7, arch: 2.3 },
];

const trackOutline = (radius: number) => trackRing(radius, TRACK.halfStraightM);

export const taipeiStadium: LandmarkModel = (builder, { ring, width }) => {
  builder.prism('warmConcrete', ring, 0, 0.1);
  addRunningTrack(builder);
  addPitch(builder);
  // The limit of 74 applies from a width of about 168. Below a width of about 116 the radius would
  // fall under `innerM`, and the rows would run inward.
  const outerRadius = Math.min(0.44 * width, STANDS.maxOuterM);
  addStands(builder, outerRadius);
  for (const canopy of CANOPIES) addCanopy(builder, outerRadius, canopy);
};

function addRunningTrack(builder: LandmarkShapeBuilder): void {
  const { innerM, outerM, laneM, y, paintY } = TRACK;
  const sprintStraight = { length: 103, z: 2.7 }; // on the −x side; it runs on past the start of the bend
  builder.loft('track', [ringAtHeight(trackOutline(outerM), y), ringAtHeight(trackOutline(innerM), y)]);
  // The top is at 0.13 + 0.045 = 0.175, just under the oval track at 0.18, so the two surfaces
  // don't coincide where they overlap.
  builder.block('track', 10.5, 0.045, sprintStraight.length, -41.6, y - 0.05, sprintStraight.z);
  for (const distanceFromAxis of indices(TRACK.lines).map((k) => innerM + k * laneM)) {
    const [outerEdge, innerEdge] = [distanceFromAxis + 0.031, distanceFromAxis - 0.031];
    const lineEdges = [outerEdge, innerEdge].map((edge) => ringAtHeight(trackOutline(edge), paintY));
    builder.loft('white', lineEdges, AS_DETAIL);
    builder.block('white', 0.056, 0.01, sprintStraight.length, -distanceFromAxis, paintY, sprintStraight.z, AS_DETAIL);
  }
  // The length is eight lanes of 1.22, and the middle lies half of that beyond `innerM`, so each
  // line runs exactly from the first lane line to the ninth.
  for (const z of START_LINES_Z) builder.block('white', 9.76, 0.01, 0.1, -innerM - 4.88, paintY, z, AS_DETAIL);
}

function addPitch(builder: LandmarkShapeBuilder): void {
  builder.prism('turf', trackOutline(TRACK.innerM), 0.14, 0.04);
  type CreateOutline = (width: number, depth: number) => Ring;
  const addPitchLine = (createOutline: CreateOutline, width: number, depth: number, z = 0) => {
    const edgeOfLine = (extraWidth: number) =>
      ringAtHeight(shiftRing(createOutline(width + extraWidth, depth + extraWidth), 0, z), 0.2);
    builder.loft('white', [edgeOfLine(0.1), edgeOfLine(-0.1)], AS_DETAIL);
  };
  addPitchLine(rectRing, 68, 105);
  addPitchLine(ellipseRing, 18.4, 18.4);
  for (const end of BOTH_SIDES) addPitchLine(rectRing, 40.3, 16.5, 44.25 * end);
  builder.block('white', 68, 0.01, 0.1, 0, 0.19, 0, AS_DETAIL);
}

/** Adds the stands. The main stand, on the −x side, is higher than the others. */
function addStands(builder: LandmarkShapeBuilder, outerRadius: number): void {
  const { innerM, rows, footM, riseM, mainRiseM, depthShrinkPerRow } = STANDS;
  /** Returns a line around the pitch, this many rows outward and upward from the foot of the seats. */
  const lineAlongSeats = (rowsOutward: number, rowsUpward: number) => {
    const outline = trackOutline(MathUtils.lerp(innerM, outerRadius, rowsOutward / rows));
    const extraRiseOfMainStand = (x: number) => {
      const nearnessToMainStand = Math.max(0, -x / outerRadius);
      // The rise grows towards −x and is 0 on the +x half. At x = −outerRadius, row 11 gains 0.34
      // × 11 = 3.74. The clamp on `rowsUpward` matters for the first riser, whose foot is at row
      // −1.
      return mainRiseM * Math.max(0, rowsUpward) * nearnessToMainStand;
    };
    const y = footM + riseM * rowsUpward;
    const depthScale = 1 - depthShrinkPerRow * rowsOutward;
    return outline.map(([x, z]): Point => [x, y + extraRiseOfMainStand(x), z * depthScale]);
  };
  for (const row of indices(rows)) {
    const [seatFront, seatBack] = [lineAlongSeats(row, row), lineAlongSeats(row + 1, row)];
    // This is the same line as the back edge of the row before, so steps and risers meet without a
    // gap. For row 0 it lies at 0.39 − 0.46 = −0.07, below the ground.
    const riserFoot = lineAlongSeats(row, row - 1);
    builder.loft(row % 3 === 0 ? 'warmConcrete' : 'seats', [seatBack, seatFront]);
    builder.loft('concrete', [seatFront, riserFoot]);
  }
  // The outer wall stands a little inside the last row, which rests on it.
  const wall = ringAtHeight(trackOutline(outerRadius), 0, 0.97, 0.97 * (1 - depthShrinkPerRow * rows));
  // The last line equals the back edge of the top row, so the wall closes against it even where
  // the main stand is higher.
  builder.loft('concrete', [wall, raiseRow(wall, 5.3), lineAlongSeats(rows, rows - 1)]);
}

function addCanopy(
  builder: LandmarkShapeBuilder,
  outerRadius: number,
  { side, length, depth, outerY, innerY, arch }: (typeof CANOPIES)[number],
): void {
  const rows = indices(9).map((row) =>
    indices(29).map((k): Point => {
      const inward = row / 8; // from 0 at the outer edge to 1 above the seats
      const along = k / 14 - 1; // from −1 at one end to 1 at the other
      const [pullInAtEnds, dropAtEnds] = [5 * along ** 2, 2 * along ** 2];
      const y = MathUtils.lerp(outerY, innerY, inward) + arch * Math.sin(Math.PI * inward) - dropAtEnds;
      // `side` flips both x and z. That turns the canopy half a circle instead of mirroring it,
      // which keeps the order of the points, and so the facing of the sheet, the same on both
      // sides.
      return [side * (outerRadius - depth * inward - pullInAtEnds), y, (side * along * length) / 2];
    }),
  );
  builder.sheet('silver', rows);
  // The underside is the same grid 0.37 lower. Its rows are reversed so that it faces down.
  builder.sheet('darkStone', rows.map((row) => raiseRow(row, -0.37)).reverse());
  for (const k of range(0, 29, 3)) {
    const [x, y, z] = rows[0][k];
    // The posts stand on the ground and not on the seats, because there are no seats under the outermost posts.
    builder.bar('silver', [x, 0, z], [x, y, z], 0.68, AS_BODY);
    builder.rail('silver', columnOfPoints(rows, k), 0.2);
  }
}
