import { Vector3 } from 'three';
import { range } from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  addColonnade,
  addEaves,
  addStepFlight,
  BODY,
  closedRow,
  columnOfPoints,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Row,
  ringAtHeight,
  type Surface,
  unitSquareRing,
} from '../kit';

const PER_SIDE = 8;
const FLOOR_M = 2;

type Hall = {
  bodyM: number;
  columns: number;
  /**
   * Widths of the upper roof as shares of the building's width: where its hips or gables begin, halfway up, and at the
   * ridge.
   */
  ridge: readonly [number, number, number];
  ends: Surface;
};

/** The theatre has a hip roof, the concert hall a gable roof. */
export const nationalTheater = palaceHall({ bodyM: 17, columns: 10, ridge: [0.56, 0.51, 0.44], ends: 'amber' });
export const concertHall = palaceHall({ bodyM: 14, columns: 12, ridge: [0.69, 0.69, 0.69], ends: 'vermilion' });

function palaceHall(hall: Hall): LandmarkModel {
  return (builder, frame) => {
    const { ring, width: w, depth: d } = frame;
    builder.prism('stone', ring, 0, FLOOR_M);
    addStepFlight(builder, 0.8 * w, 0.12 * d, FLOOR_M, 7, 0.43 * d);
    builder.block('brick', 0.83 * w, hall.bodyM, 0.73 * d, 0, FLOOR_M, 0);
    const colonnade = { height: 12, y: FLOOR_M, count: hall.columns };
    addColonnade(builder, { ...colonnade, width: 0.95 * w, z: 0.42 * d, depth: 0.1 * d });
    addColonnade(builder, { ...colonnade, width: 0.87 * w, z: -0.39 * d, depth: 0.035 * d });
    for (const x of [-0.456 * w, 0.456 * w]) {
      for (const k of indices(8)) builder.cylinder('red', 0.62, 12.4, x, FLOOR_M, 0.77 * d * (k / 7 - 0.5), BODY);
      builder.block('red', 1.7, 1.2, 0.82 * d, x, 14.35, 0);
    }
    addRoofs(builder, frame, hall);
  };
}

function addRoofs(
  builder: LandmarkShapeBuilder,
  { width: w, depth: d }: FootprintFrame,
  { bodyM, ridge, ends }: Hall,
): void {
  const createRoofRow = (scaleX: number, scaleZ: number, y: number, cornerRise = 0) => {
    const riseAtCorners = (x: number, z: number) => cornerRise * Math.abs(x * z) ** 5;
    return ringAtHeight(unitSquareRing(PER_SIDE), y, 0.5 * w * scaleX, 0.5 * d * scaleZ, riseAtCorners);
  };
  const [low, high] = [FLOOR_M + bodyM, FLOOR_M + bodyM + 8];
  const lower = [
    createRoofRow(0.99, 0.91, low, 2.2),
    createRoofRow(0.9, 0.81, low + 0.9, 1.1),
    createRoofRow(0.77, 0.66, low + 4.5),
  ];
  builder.loft('amber', lower);
  builder.cap('amber', lower[2]);
  builder.block('red', 0.76 * w, 4.2, 0.65 * d, 0, low + 4.4, 0);

  const upper = [
    createRoofRow(0.9, 0.78, high, 2.1),
    createRoofRow(0.81, 0.64, high + 1, 1.3),
    createRoofRow(ridge[0], 0.45, high + 3.6, 0.45),
    createRoofRow(ridge[1], 0.22, high + 7.4),
    createRoofRow(ridge[2], 0.009, high + 12),
  ];
  builder.loft('amber', upper.slice(0, 3));
  for (const side of indices(4))
    builder.sheet(
      side % 2 ? ends : 'amber',
      upper.slice(2).map((points) => selectRoofSide(points, side)),
    );
  for (const rows of [lower, upper]) addRoofTrim(builder, rows);

  const [half, top] = [0.5 * w * ridge[2], high + 12];
  builder.block('gold', 2 * half, 0.75, 1.1, 0, top, 0);
  for (const end of BOTH_SIDES) builder.bar('gold', [end * half, top, 0], [end * (half + 2), top + 2, 0], 0.75, BODY);
}

const selectRoofSide = (row: Row, side: number) => closedRow(row).slice(side * PER_SIDE, (side + 1) * PER_SIDE + 1);

function addRoofTrim(builder: LandmarkShapeBuilder, rows: readonly Row[]): void {
  addEaves(builder, rows[0], 0.65, 'gold', 'brick');
  for (const corner of indices(4)) builder.rail('gold', columnOfPoints(rows, corner * PER_SIDE), 0.46);
  for (const side of [0, 2]) {
    const slope = rows.map((row) => selectRoofSide(row, side));
    for (const position of range(0.25, PER_SIDE, 0.25)) {
      const [before, after] = [Math.floor(position), Math.ceil(position)];
      const rib = slope.map((points) =>
        new Vector3(...points[before]).lerp(new Vector3(...points[after]), position - before).toArray(),
      );
      builder.rail('gold', rib, 0.14);
    }
  }
}
