/*
 * Draws three large buildings as stacks of solids, each given by an outline, a base height and a
 * height of its own. Window bands then go round the same outlines, so a changed outline moves wall
 * and glass together. The ground storey of each building follows the mapped outline in the frame,
 * and the trade tower also derives its shaft from the frame's width and depth. The models return
 * nothing: their shapes collect in the builder, which `buildTaipeiLandmarksInSlices` flushes
 * afterwards.
 */
import { range } from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  addTileJoints,
  addWindowBand,
  chamferedRing,
  indices,
  type LandmarkModel,
  type Ring,
  rectRing,
  roundedRectRing,
  scaleRing,
  shiftRing,
} from '../kit';

// Sizes in metres. Unlike the parts of most landmarks, those of the convention centre and of the hotel are not scaled
// to the site's outline, because the outline was drawn to fit them.
/** Each block: width, depth, x, z, bottom, top. */
const CONVENTION_BLOCKS = [
  [68, 39, -13, 13, 11.95, 22.7],
  [73, 52, 0, 6, 12, 32.8],
  [64, 56, 16, -2, 12, 41.5],
  [57, 41, 13, -13, 41.3, 46.1],
  [32, 10, 23, -25, 45.9, 48.95],
];
// biome-ignore format: an outline
const HOTEL_TOWER: Ring = [
  [-52, -38], [55, -38], [57, -17], [57, 26], [33, 26], [28, 6], [23, -9],
  [14, -17], [-13, -17], [-23, -8], [-28, 7], [-29, 26], [-54, 26], [-54, -13],
];
// biome-ignore format: an outline
const HOTEL_POOL: Ring = [[-12, 13], [-8, 8], [7, 8], [13, 12], [15, 19], [11, 24], [-6, 25], [-13, 22]];
const RIBBON = { glass: 'darkGlass', frame: null, straightOnly: true } as const;
const ROOMS = { glass: 'hotelGlass', frame: null } as const;

export const ticc: LandmarkModel = (builder, { ring }) => {
  builder.prism('pinkStone', ring, 0, 12.1);
  addTileJoints(builder, ring, 12.1);
  for (const [width, depth, x, z, bottom, top] of CONVENTION_BLOCKS) {
    const block = chamferedRing(width, depth, 4.1, x, z);
    builder.prism('pinkStone', block, bottom, top - bottom);
    addTileJoints(builder, block, top, bottom);
    builder.prism(
      top > 40 ? 'roseTrim' : 'oxidizedRoof',
      chamferedRing(0.94 * width, 0.94 * depth, 0.94 * 4.1, x, z),
      top,
      0.13,
    );
    // The start leaves 2.5 m of wall below the first row, and the end keeps the 2.25 m band at
    // least a metre below the block's top. The block from 12 to 32.8 gets rows at 14.5, 21.3 and
    // 28.1. For the two uppermost blocks the start already lies past the end, so no row fits.
    for (const y of range(bottom + 2.5, top - 3.25, 6.8))
      addWindowBand(builder, block, y, 2.25, { ...RIBBON, bay: 10, opening: 0.97 });
  }
  const lobby = rectRing(28, 2.1, 15.5, 36.15);
  builder.prism('darkGlass', lobby, 0.14, 12.3);
  addWindowBand(builder, lobby, 0.5, 11.4, { bay: 2.8, opening: 0.94, glass: 'paleGlass' });
  builder.block('roofSteel', 26, 1.05, 8.35, 15.5, 5.55, 39.9);
  for (const x of [5.3, 24.8]) builder.cylinder('roseTrim', 0.58, 5.52, x, 0.02, 42.9);

  const wing = chamferedRing(38, 28, 4.6, -27, 15);
  builder.prism('pinkStone', wing, 0.2, 14.6);
  builder.prism('roseTrim', wing, 14.8, 0.32);
  for (const y of [3.4, 8.6]) addWindowBand(builder, wing, y, 2.8, { ...RIBBON, bay: 7, opening: 0.98 });
};

export const grandHyatt: LandmarkModel = (builder, { ring }) => {
  builder.prism('hotelStone', ring, 0, 16.8);
  addWindowBand(builder, ring, 3.3, 3.3, { ...ROOMS, bay: 4.7, opening: 0.69 });
  addWindowBand(builder, ring, 9.7, 2.9, { ...ROOMS, bay: 4.7, opening: 0.76 });
  // The slightly larger outline makes this edge project from the wall. Its top at 16.89 carries
  // the terrace, whose own top at 17.1 is the base of the pool and the lawns.
  builder.prism('limestone', scaleRing(ring, 1.003), 16.55, 0.34);
  builder.block('roseTrim', 42, 0.21, 36, 1, 16.89, 19);
  builder.prism('pool', HOTEL_POOL, 17.1, 0.15);
  for (const x of [-19, 21]) builder.block('lawn', 2.4, 0.94, 35, x, 17.1, 19);
  builder.block('lawn', 39, 0.94, 2.1, 1, 17.1, 36.2);

  builder.prism('hotelStone', HOTEL_TOWER, 16.8, 58.6);
  for (const k of indices(17))
    addWindowBand(builder, HOTEL_TOWER, 18.5 + 3.28 * k, 2.01, { ...ROOMS, bay: 3.48, opening: 0.8 });
  for (const side of BOTH_SIDES) {
    for (const k of indices(4)) {
      // The steps retreat by 3.35 m on the outer side and 7.3 m towards +z, while the other two
      // sides hardly move. On the right, the first spans x from 27.5 to 54.5 and the last from
      // 27.05 to 44.45.
      const step = rectRing(27 - 3.2 * k, 59 - 7 * k, side * (41 - 1.75 * k), -5 - 3.8 * k);
      // The steps rise by 2.3 m but are 2.4 m high, so each one reaches into the next and no gap
      // shows between them.
      const y = 75.35 + 2.3 * k;
      builder.prism('hotelStone', step, y, 2.4);
      addWindowBand(builder, step, y + 0.34, 1.42, { ...ROOMS, bay: 4.4, opening: 0.82 });
    }
  }
  const crownOutline = (scale: number) => shiftRing(scaleRing(roundedRectRing(35, 21, 3, 4), scale), 1, -27);
  builder.prism('hotelStone', crownOutline(1), 75.35, 14.83);
  builder.prism('roofSteel', crownOutline(0.93), 90.18, 0.12);
  builder.block('hotelGlass', 8.5, 65.9, 0.22, 1, 18.3, -16.86);
  builder.block('limestone', 45, 1.28, 7.2, 1, 7.8, 42);
  for (const x of [-17, -7, 7, 18]) builder.cylinder('hotelStone', 0.8, 7.8, x, 0, 43.3, AS_BODY);
};

export const twtcTradeTower: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  const [shaftWidth, shaftDepth, cutCorner] = [w - 8.3, d - 4.05, 5.3];
  const shaftAtOrigin = chamferedRing(shaftWidth, shaftDepth, cutCorner);
  // The offsets place the shaft off centre: it stands back from the frame by 0.8 m at −x and 7.5 m
  // at +x, and by 0.25 m at −z and 3.8 m at +z.
  const shaftOutline = (scale = 1) => shiftRing(scaleRing(shaftAtOrigin, scale), -3.35, -1.775);
  builder.prism('hotelStone', ring, 0, 5.1);
  builder.prism('hotelStone', shaftOutline(), 5, 137.65);
  builder.prism('oxidizedRoof', shaftOutline(0.963), 142.65, 0.17);
  // The last row ends at 6.2 + 3.87 · 31 + 2.08 = 128.25, which leaves plain wall below the trim
  // at 131.7.
  for (const k of indices(32))
    addWindowBand(builder, shaftOutline(), 6.2 + 3.87 * k, 2.08, {
      ...RIBBON,
      glass: 'glass',
      bay: 3.16,
      opening: 0.64,
    });
  addWindowBand(builder, shaftOutline(), 132.5, 7.7, {
    glass: 'darkGlass',
    bay: 5.15,
    opening: 0.8,
    straightOnly: true,
    detail: AS_BODY,
  });
  builder.prism('roseTrim', shaftOutline(1.002), 131.7, 0.42);
};
