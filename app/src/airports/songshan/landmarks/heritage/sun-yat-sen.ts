import { MathUtils } from 'three';
import { range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  addStepFlight,
  columnOfPoints,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  raiseRow,
  squareRing,
} from '../kit';

const MAX_SIZE_M = 100;
const FLOOR_M = 1.52;
/** Cross-sections of the roof from the eaves to the ridge: scale along x, scale along z, height. */
const ROOF = [
  [1, 1, 16.3],
  [0.92, 0.81, 16.9],
  [0.79, 0.58, 18.6],
  [0.65, 0.36, 21.4],
  [0.52, 0.17, 25.4],
  [0.44, 0.014, 29.8],
];
const SOFFIT_ROWS = 4; // from the eaves up to this row, the roof is closed from below

// How far the eaves bend up and outward at the corners, and above the entrance. `riseM` is in metres, all other numbers
// are shares of half the roof's size.
const CORNER = { riseM: 4.8, outwardX: 0.052, outwardZ: 0.06 };
const ENTRANCE = { riseM: 9.3, outwardZ: 0.1, halfWidth: 0.34, flank: 0.085 };

export const sunYatSen: LandmarkModel = (builder, { ring, width, depth }) => {
  const size = Math.min(MAX_SIZE_M, width, depth);
  const wall = 0.395 * size;
  builder.prism('stone', ring, 0, 0.32);
  builder.block('stone', 0.96 * size, 1.2, 0.96 * size, 0, 0.32, 0);
  addStepFlight(builder, 0.36 * size, 6, FLOOR_M, 8, 0.47 * size);
  builder.block('brick', 2 * wall, 14.8, 2 * wall, 0, FLOOR_M, 0);
  // If this block were wider, its corners would pierce the roof.
  builder.block('shade', 0.27 * size, 18.3, 1.1, 0, FLOOR_M, wall + 0.1);
  builder.block('glass', 0.25 * size, 13, 0.32, 0, 1.7, wall + 0.7);

  const half = 0.44 * size;
  const addColumn = (xShare: number, zShare: number, height: number) =>
    builder.cylinder('concrete', 0.88, height, xShare * half, FLOOR_M, zShare * half, AS_BODY);
  for (const k of indices(14)) {
    const along = (2 * k) / 13 - 1;
    const isAtEntrance = Math.abs(along) < 0.3;
    addColumn(along, 1, isAtEntrance ? 22.58 : 14.73);
    addColumn(along, -1, 14.73);
    if (k > 0 && k < 13) for (const side of BOTH_SIDES) addColumn(side, along, 15.18);
  }
  addRoof(builder, size);
};

// How near a point of the roof is to a corner or to the entrance, from 0 to 1. x and z run from −1 to 1 over the roof.
const nearnessToCorner = (x: number, z: number): number => Math.abs(x * z) ** 8;
const nearnessToEntrance = (x: number, z: number): number =>
  z > 0 ? MathUtils.clamp((ENTRANCE.halfWidth - Math.abs(x)) / ENTRANCE.flank, 0, 1) : 0;

/** Returns how far the eaves bend up and outward: at the corners, and in the middle of the front, over the entrance. */
function bendOfEaves(x: number, z: number) {
  const [atCorner, atEntrance] = [nearnessToCorner(x, z), nearnessToEntrance(x, z)];
  return {
    riseM: CORNER.riseM * atCorner + ENTRANCE.riseM * atEntrance,
    outwardX: CORNER.outwardX * atCorner,
    outwardZ: CORNER.outwardZ * atCorner + ENTRANCE.outwardZ * atEntrance,
  };
}

function addRoof(builder: LandmarkShapeBuilder, size: number): void {
  const square = squareRing(32);
  const rows = ROOF.map(([scaleX, scaleZ, y]) => {
    const bendShare = scaleZ; // the bend of the eaves fades out towards the ridge, as the roof's depth does
    return square.map(([x, z]): Point => {
      const { riseM, outwardX, outwardZ } = bendOfEaves(x, z);
      return [
        (size / 2) * x * (scaleX + bendShare * outwardX),
        y + bendShare * riseM,
        (size / 2) * z * scaleZ * (1 + outwardZ),
      ];
    });
  });
  builder.loft('amber', rows);
  builder.cap('amber', rows.at(-1)!);
  const soffit = rows.slice(0, SOFFIT_ROWS).map((row) => raiseRow(row, -0.65));
  builder.loft('stone', [soffit[0], rows[0]]);
  builder.loft('warmWhite', soffit.toReversed());
  for (const i of range(0, square.length, 2)) builder.rail('gold', columnOfPoints(rows, i), 0.15);
  builder.block('stone', 0.445 * size, 0.6, 1.45, 0, 29.8, 0);
}
