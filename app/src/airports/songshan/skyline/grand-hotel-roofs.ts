import { range } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../build-tools';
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
    unitSquareRing(32).map(([p, q]): Point => {
      const sweep = (2.6 * Math.abs(p * q) ** 12 * (wider + 2)) / 23;
      return [(p * (width + wider)) / 2, y + sweep, (q * (depth + deeper)) / 2];
    }),
  );
  addQuadRows(shapes, rows.map(closedRow), tiles);
}

/** Returns half the width, half the depth and the height of the upper roof in each row, from the eaves to the ridge. */
export function upperRoofSection({ width, depth }: Pick<Hotel, 'width' | 'depth'>) {
  return indices(ROWS + 1).map((row) => {
    const t = row / ROWS;
    return {
      x: (width + 14) / 2 - 7 * Math.min(row / GABLE_ROW, 1),
      z: ((depth + 14) / 2) * (1 - t),
      y: UPPER.eaveM + UPPER.riseM * t ** UPPER.power + 1.2 * (1 - t) ** 24,
    };
  });
}

export function addUpperRoof(hotel: Hotel): void {
  const { shapes, tiles, courses } = hotel;
  const section = upperRoofSection(hotel);
  /** Returns a point of the roof. (p, q) lies on the square from −1 to 1, whose corners sweep up at the eaves. */
  const pointOnRoof = (row: number, p: number, q: number, lift = 0): Point => {
    const { x, y, z } = section[row];
    return [p * x, y + lift + 3.1 * Math.abs(p * q) ** 12 * (1 - row / ROWS) ** 8, q * z];
  };
  for (const side of BOTH_SIDES) {
    const slope = (places: number[], lift?: number) =>
      indices(ROWS + 1).map((row) => places.map((u) => pointOnRoof(row, -side * u, side, lift)));
    addQuadRows(shapes, slope(spreadEvenly(40)), tiles);
    for (const u of spreadEvenly(48).slice(1, -1)) addQuadRows(shapes, slope([u - 8e-4, u + 8e-4], 0.07), courses);
    addQuadRows(
      shapes,
      indices(GABLE_ROW + 1).map((row) => spreadEvenly(24).map((v) => pointOnRoof(row, side, side * v))),
      tiles,
    );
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
  const lattice = end * (x + 0.12);
  for (const y of range(sill + 2, 77, 2.4)) {
    const t = ((y - UPPER.eaveM) / UPPER.riseM) ** (1 / UPPER.power);
    const halfSpan = 0.72 * ((depth + 14) / 2) * (1 - t);
    for (const z of range(-halfSpan, halfSpan, 3.2)) {
      shapes.rail(
        closedRow([
          [lattice, y - 0.6, z],
          [lattice, y, z + 0.7],
          [lattice, y + 0.6, z],
          [lattice, y, z - 0.7],
        ]),
        0.1,
        tiles,
      );
    }
  }
}
