import { evenlySpaced, range } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { closedRow, indices, raiseRow, squareRing } from '../landmarks/kit';
import type { Hotel } from './grand-hotel-materials';
import { addQuadRows } from './solids';

const ROWS = 30;
/** The upper roof has rows of points, from the eaves to the ridge. In this row the hips end and the gables begin. */
const GABLE_ROW = 9;
const LOWER_CORNER_RISE_M = 2.6;
const UPPER_CORNER_RISE_M = 3.1;
const OVERHANG_M = 7; // of the upper roof's eaves beyond the walls
/** The eaves curve up by `riseM`. The greater `sharpness` is, the nearer to the eaves this curve begins. */
const EAVE_UPTURN = { riseM: 1.2, sharpness: 24 };
const UPPER = { eaveM: 58.5, riseM: 22, power: 1.8, ridgeM: 80.8 };
/** Half the width of the thin tile ribs on the long slopes, as a share of half the roof's length. */
const TILE_RIB_HALF_WIDTH = 8e-4;
/** Outlines of the lower roof, from its eaves inward: height, and how much larger than the walls, in metres. */
const LOWER_SECTIONS = [
  { extraWidth: 21, extraDepth: 22, y: 50.9 },
  { extraWidth: 15, extraDepth: 15, y: 50.45 },
  { extraWidth: 5, extraDepth: 5, y: 52 },
  { extraWidth: -2, extraDepth: -2, y: 53.4 },
];

/** Returns 1 at the corners of a roof and almost 0 elsewhere. The shares run from −1 to 1 across the roof. */
const nearnessToCorner = (xShare: number, zShare: number): number => Math.abs(xShare * zShare) ** 12;

export function addLowerRoof({ shapes, tiles, width, depth }: Hotel): void {
  const [outermost, innermost] = [LOWER_SECTIONS[0].extraWidth, LOWER_SECTIONS.at(-1)!.extraWidth];
  const rows = LOWER_SECTIONS.map(({ extraWidth, extraDepth, y }) => {
    const nearnessToEdge = (extraWidth - innermost) / (outermost - innermost);
    return squareRing(32).map(([xShare, zShare]): Point => {
      const cornerRise = LOWER_CORNER_RISE_M * nearnessToCorner(xShare, zShare) * nearnessToEdge;
      return [(xShare * (width + extraWidth)) / 2, y + cornerRise, (zShare * (depth + extraDepth)) / 2];
    });
  });
  addQuadRows(shapes, rows.map(closedRow), tiles);
}

/** Returns half the width, half the depth and the height of the upper roof in each row, from the eaves to the ridge. */
export function upperRoofProfile({ width, depth }: Pick<Hotel, 'width' | 'depth'>) {
  return indices(ROWS + 1).map((row) => {
    const shareToRidge = row / ROWS;
    const overhangAtEnds = OVERHANG_M * (1 - Math.min(row / GABLE_ROW, 1)); // none from the gables up
    const upturn = EAVE_UPTURN.riseM * (1 - shareToRidge) ** EAVE_UPTURN.sharpness;
    return {
      x: width / 2 + overhangAtEnds,
      z: (depth / 2 + OVERHANG_M) * (1 - shareToRidge),
      y: UPPER.eaveM + UPPER.riseM * shareToRidge ** UPPER.power + upturn,
    };
  });
}

export function addUpperRoof(hotel: Hotel): void {
  const { shapes, tiles, tileRibs } = hotel;
  const profile = upperRoofProfile(hotel);
  /** Returns a point of the roof. The shares run from −1 to 1 across the row's width and depth. */
  const pointOnRoof = (row: number, xShare: number, zShare: number, lift = 0): Point => {
    const { x, y, z } = profile[row];
    const nearnessToEaves = (1 - row / ROWS) ** 8;
    const cornerRise = UPPER_CORNER_RISE_M * nearnessToCorner(xShare, zShare) * nearnessToEaves;
    return [xShare * x, y + lift + cornerRise, zShare * z];
  };
  for (const side of BOTH_SIDES) {
    // x runs in opposite directions on the two slopes, so that the faces of both look outward.
    const rowsOnLongSlope = (xShares: number[], lift?: number) =>
      indices(ROWS + 1).map((row) => xShares.map((xShare) => pointOnRoof(row, -side * xShare, side, lift)));
    addQuadRows(shapes, rowsOnLongSlope(evenlySpaced(-1, 1, 40)), tiles);
    for (const middle of evenlySpaced(-1, 1, 48).slice(1, -1)) {
      const ribEdges = [middle - TILE_RIB_HALF_WIDTH, middle + TILE_RIB_HALF_WIDTH];
      addQuadRows(shapes, rowsOnLongSlope(ribEdges, 0.07), tileRibs);
    }
    const rowsOnHip = indices(GABLE_ROW + 1).map((row) =>
      evenlySpaced(-1, 1, 24).map((zShare) => pointOnRoof(row, side, side * zShare)),
    );
    addQuadRows(shapes, rowsOnHip, tiles);
    addGable(hotel, side);
  }
  const { x } = profile[ROWS];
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
  const gableProfile = upperRoofProfile(hotel).slice(GABLE_ROW);
  const [{ x, y: sill }] = gableProfile;
  for (const side of BOTH_SIDES) {
    const verge = gableProfile.map(({ y, z }): Point => [end * x, y, side * z]);
    addQuadRows(shapes, [verge.map(([, , z]) => [end * x, sill, z]), verge], gables);
    shapes.rail(raiseRow(verge, 0.12), 0.4, vermilion);
  }
  const latticeX = end * (x + 0.12);
  for (const y of range(sill + 2, 77, 2.4)) {
    const roofShare = ((y - UPPER.eaveM) / UPPER.riseM) ** (1 / UPPER.power);
    const halfSpan = 0.72 * (depth / 2 + OVERHANG_M) * (1 - roofShare);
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
