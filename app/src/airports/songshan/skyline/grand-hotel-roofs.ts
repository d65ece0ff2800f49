import { range } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { closedRow, indices, raiseRow, unitSquareRing } from '../landmarks/kit';
import type { Hotel } from './grand-hotel-materials';
import { addQuadRows } from './solids';

const ROWS = 30;
/** In this row the hips end and the gables begin. */
const GABLE_ROW = 9;
const UPPER = { eaveM: 58.5, riseM: 22, power: 1.8, ridgeM: 80.8 };
/**
 * Cross-sections of the lower roof from its edge inward: how much wider and deeper they are than the walls, and their
 * height.
 */
const LOWER_SECTIONS = [
  [21, 22, 50.9],
  [15, 15, 50.45],
  [5, 5, 52],
  [-2, -2, 53.4],
];

/** Returns evenly spaced numbers from −1 to 1. */
const spreadEvenly = (steps: number) => indices(steps + 1).map((k) => (2 * k) / steps - 1);

export function addLowerRoof({ shapes, tiles, width, depth }: Hotel): void {
  const rows = LOWER_SECTIONS.map(([wider, deeper, y]) =>
    unitSquareRing(32).map(([xShare, zShare]): Point => {
      const cornerRise = (2.6 * Math.abs(xShare * zShare) ** 12 * (wider + 2)) / 23;
      return [(xShare * (width + wider)) / 2, y + cornerRise, (zShare * (depth + deeper)) / 2];
    }),
  );
  addQuadRows(shapes, rows.map(closedRow), tiles);
}

/** Returns half the width, half the depth and the height of the upper roof in each row, from the eaves to the ridge. */
export function upperRoofSection({ width, depth }: Pick<Hotel, 'width' | 'depth'>) {
  return indices(ROWS + 1).map((row) => {
    const share = row / ROWS;
    return {
      x: (width + 14) / 2 - 7 * Math.min(row / GABLE_ROW, 1),
      z: ((depth + 14) / 2) * (1 - share),
      y: UPPER.eaveM + UPPER.riseM * share ** UPPER.power + 1.2 * (1 - share) ** 24,
    };
  });
}

export function addUpperRoof(hotel: Hotel): void {
  const { shapes, tiles, courses } = hotel;
  const section = upperRoofSection(hotel);
  /**
   * Returns a point of the roof, by its shares of the row's half-width and half-depth. The corners rise at the eaves.
   */
  const pointOnRoof = (row: number, xShare: number, zShare: number, lift = 0): Point => {
    const { x, y, z } = section[row];
    const cornerRise = 3.1 * Math.abs(xShare * zShare) ** 12 * (1 - row / ROWS) ** 8;
    return [xShare * x, y + lift + cornerRise, zShare * z];
  };
  for (const side of BOTH_SIDES) {
    const longSlope = (xShares: number[], lift?: number) =>
      indices(ROWS + 1).map((row) => xShares.map((xShare) => pointOnRoof(row, -side * xShare, side, lift)));
    addQuadRows(shapes, longSlope(spreadEvenly(40)), tiles);
    for (const course of spreadEvenly(48).slice(1, -1))
      addQuadRows(shapes, longSlope([course - 8e-4, course + 8e-4], 0.07), courses);
    const hipSlope = indices(GABLE_ROW + 1).map((row) =>
      spreadEvenly(24).map((zShare) => pointOnRoof(row, side, side * zShare)),
    );
    addQuadRows(shapes, hipSlope, tiles);
    addGable(hotel, side);
  }
  const { x } = section[ROWS];
  shapes.rail(
    [
      [-x - 2, 83.3, 0],
      [-x, UPPER.ridgeM, 0],
      [x, UPPER.ridgeM, 0],
      [x + 2, 83.3, 0],
    ],
    0.45,
    tiles,
  );
}

function addGable(hotel: Hotel, end: number): void {
  const { shapes, gables, vermilion, tiles, depth } = hotel;
  const section = upperRoofSection(hotel).slice(GABLE_ROW);
  const [{ x, y: sill }] = section;
  for (const side of BOTH_SIDES) {
    const verge = section.map(({ y, z }): Point => [end * x, y, side * z]);
    addQuadRows(shapes, [verge.map(([, , z]) => [end * x, sill, z]), verge], gables);
    shapes.rail(raiseRow(verge, 0.12), 0.4, vermilion);
  }
  const latticeX = end * (x + 0.12);
  for (const y of range(sill + 2, 77, 2.4)) {
    const roofShare = ((y - UPPER.eaveM) / UPPER.riseM) ** (1 / UPPER.power);
    const halfSpan = 0.72 * ((depth + 14) / 2) * (1 - roofShare);
    for (const z of range(-halfSpan, halfSpan, 3.2)) {
      shapes.rail(
        closedRow([
          [latticeX, y - 0.6, z],
          [latticeX, y, z + 0.7],
          [latticeX, y + 0.6, z],
          [latticeX, y, z - 0.7],
        ]),
        0.1,
        tiles,
      );
    }
  }
}
