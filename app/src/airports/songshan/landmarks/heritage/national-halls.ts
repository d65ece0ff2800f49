import { range } from '../../../../core/plan';
import { lerpPoint, type Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  addColonnade,
  addEaves,
  addStepFlight,
  closedRow,
  columnOfPoints,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Row,
  ringAtHeight,
  type Surface,
  squareRing,
} from '../kit';

const POINTS_PER_SIDE = 8;
// The sides of a roof's outline, in the order of its points.
const SIDES = { back: 0, right: 1, front: 2, left: 3 };
const FLOOR_M = 2;

type Hall = {
  bodyHeightM: number;
  columns: number;
  /**
   * Widths of the upper roof as shares of the building's width: where its hips or gables begin, halfway up, and at the
   * ridge.
   */
  upperWidths: { gableFoot: number; halfwayUp: number; ridge: number };
  /** Surface of the upper roof's hips or gables. */
  ends: Surface;
};

/** The theatre has a hip roof, the concert hall a gable roof. */
export const nationalTheater = palaceHall({
  bodyHeightM: 17,
  columns: 10,
  upperWidths: { gableFoot: 0.56, halfwayUp: 0.51, ridge: 0.44 },
  ends: 'amber',
});
export const concertHall = palaceHall({
  bodyHeightM: 14,
  columns: 12,
  upperWidths: { gableFoot: 0.69, halfwayUp: 0.69, ridge: 0.69 },
  ends: 'vermilion',
});

function palaceHall(hall: Hall): LandmarkModel {
  return (builder, frame) => {
    const { ring, width: w, depth: d } = frame;
    builder.prism('stone', ring, 0, FLOOR_M);
    addStepFlight(builder, 0.8 * w, 0.12 * d, FLOOR_M, 7, 0.43 * d);
    builder.block('brick', 0.83 * w, hall.bodyHeightM, 0.73 * d, 0, FLOOR_M, 0);
    const colonnade = { height: 12, y: FLOOR_M, count: hall.columns };
    addColonnade(builder, { ...colonnade, width: 0.95 * w, z: 0.42 * d, depth: 0.1 * d });
    addColonnade(builder, { ...colonnade, width: 0.87 * w, z: -0.39 * d, depth: 0.035 * d });
    for (const x of [-0.456 * w, 0.456 * w]) addSideColonnade(builder, x, d);
    addRoofs(builder, frame, hall);
  };
}

/** Adds a row of columns with a beam on top, along one of the short sides. */
function addSideColonnade(builder: LandmarkShapeBuilder, x: number, buildingDepth: number): void {
  for (const column of indices(8)) {
    const z = 0.77 * buildingDepth * (column / 7 - 0.5);
    builder.cylinder('red', 0.62, 12.4, x, FLOOR_M, z, AS_BODY);
  }
  builder.block('red', 1.7, 1.2, 0.82 * buildingDepth, x, 14.35, 0);
}

function addRoofs(builder: LandmarkShapeBuilder, frame: FootprintFrame, hall: Hall): void {
  const { width: w, depth: d } = frame;
  const lowerEaves = FLOOR_M + hall.bodyHeightM;
  const upperEaves = lowerEaves + 8;
  const lowerRoof = addLowerRoof(builder, frame, lowerEaves);
  builder.block('red', 0.76 * w, 4.2, 0.65 * d, 0, lowerEaves + 4.4, 0);
  const upperRoof = addUpperRoof(builder, frame, upperEaves, hall);
  for (const rows of [lowerRoof, upperRoof]) addRoofTrim(builder, rows);

  const [halfRidge, ridgeY] = [0.5 * w * hall.upperWidths.ridge, upperEaves + 12];
  builder.block('gold', 2 * halfRidge, 0.75, 1.1, 0, ridgeY, 0);
  for (const end of BOTH_SIDES)
    builder.bar('gold', [end * halfRidge, ridgeY, 0], [end * (halfRidge + 2), ridgeY + 2, 0], 0.75, AS_BODY);
}

/** Returns a roof's outline at the height `y`, sized in shares of the building. Its corners are `cornerRise` higher. */
function createRoofOutline(
  { width, depth }: FootprintFrame,
  [widthShare, depthShare]: readonly [number, number],
  y: number,
  { cornerRise = 0 } = {},
): Row {
  const riseAtCorners = (x: number, z: number) => cornerRise * Math.abs(x * z) ** 5;
  const [halfWidth, halfDepth] = [0.5 * width * widthShare, 0.5 * depth * depthShare];
  return ringAtHeight(squareRing(POINTS_PER_SIDE), y, halfWidth, halfDepth, riseAtCorners);
}

/** Adds the lower roof, and returns its cross-sections from the eaves up. */
function addLowerRoof(builder: LandmarkShapeBuilder, frame: FootprintFrame, eaves: number): Row[] {
  const rows = [
    createRoofOutline(frame, [0.99, 0.91], eaves, { cornerRise: 2.2 }),
    createRoofOutline(frame, [0.9, 0.81], eaves + 0.9, { cornerRise: 1.1 }),
    createRoofOutline(frame, [0.77, 0.66], eaves + 4.5),
  ];
  builder.loft('amber', rows);
  builder.cap('amber', rows[2]);
  return rows;
}

/** Adds the upper roof, and returns its cross-sections from the eaves up. */
function addUpperRoof(
  builder: LandmarkShapeBuilder,
  frame: FootprintFrame,
  eaves: number,
  { upperWidths: { gableFoot, halfwayUp, ridge }, ends }: Hall,
): Row[] {
  const rows = [
    createRoofOutline(frame, [0.9, 0.78], eaves, { cornerRise: 2.1 }),
    createRoofOutline(frame, [0.81, 0.64], eaves + 1, { cornerRise: 1.3 }),
    createRoofOutline(frame, [gableFoot, 0.45], eaves + 3.6, { cornerRise: 0.45 }),
    createRoofOutline(frame, [halfwayUp, 0.22], eaves + 7.4),
    createRoofOutline(frame, [ridge, 0.009], eaves + 12),
  ];
  builder.loft('amber', rows.slice(0, 3));
  for (const side of Object.values(SIDES)) {
    const isEnd = side === SIDES.right || side === SIDES.left;
    const slope = rows.slice(2).map((row) => selectRoofSide(row, side));
    builder.sheet(isEnd ? ends : 'amber', slope);
  }
  return rows;
}

/** Returns the points of a cross-section along one of its four sides. */
const selectRoofSide = (row: Row, side: number) =>
  closedRow(row).slice(side * POINTS_PER_SIDE, (side + 1) * POINTS_PER_SIDE + 1);

function addRoofTrim(builder: LandmarkShapeBuilder, rows: readonly Row[]): void {
  addEaves(builder, rows[0], 0.65, 'gold', 'brick');
  for (const corner of indices(4)) builder.rail('gold', columnOfPoints(rows, corner * POINTS_PER_SIDE), 0.46);
  for (const side of [SIDES.back, SIDES.front]) {
    const slope = rows.map((row) => selectRoofSide(row, side));
    for (const fractionalIndex of range(0.25, POINTS_PER_SIDE, 0.25)) {
      const rib = slope.map((row) => interpolatePoint(row, fractionalIndex));
      builder.rail('gold', rib, 0.14);
    }
  }
}

/** Returns the point of a row at an index such as 2.5, which lies halfway between points 2 and 3. */
function interpolatePoint(row: Row, fractionalIndex: number): Point {
  const before = Math.floor(fractionalIndex);
  return lerpPoint(row[before], row[Math.ceil(fractionalIndex)], fractionalIndex - before);
}
