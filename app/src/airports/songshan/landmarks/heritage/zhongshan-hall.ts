/*
 * Splits the outline at one z: the whole of it carries the plinth, but only the part behind the
 * line becomes the hall. The arches, their slab and the front windows are all placed from that
 * line or from the arch row, so they move together with the depth.
 */
import { clipRing } from '../../../../core/plan';
import { AS_BODY, addWindowBand, addWindowRows, type LandmarkModel } from '../kit';

const PLINTH_M = 0.45;
const ROOF_M = 14.15;

/** The front part of the outline is only the porch. */
export const zhongshanHall: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  const front = 0.364 * d;
  const hall = clipRing(ring, ([, z]) => front - z);
  builder.prism('stone', ring, 0, PLINTH_M);
  builder.prism('limestone', hall, PLINTH_M, ROOF_M - PLINTH_M);
  for (const y of [2.2, 8.1])
    addWindowBand(builder, hall, y, 3.45, { bay: 4.15, opening: 0.48, glass: 'darkGlass', frame: 'stone' });
  builder.block('limestone', 0.51 * w, 4.05, 0.44 * d, 0, ROOF_M, 0.125 * d);
  builder.block('tile', 0.51 * w + 0.7, 0.63, 0.445 * d, 0, 18.2, 0.125 * d);

  const [bay, arches] = [0.074 * w, 0.474 * d];
  for (const k of [-1, 0, 1]) {
    builder.arch('limestone', bay, 5.9, 1.1, k * bay, PLINTH_M, arches - 0.48 * Math.abs(k), 0.75 * bay, 4.7, AS_BODY);
    builder.block('darkGlass', 0.7 * bay, 4.2, 0.4, k * bay, PLINTH_M, front);
  }
  // Reaches from the hall's front to 1 m beyond `arches`. With d = 40 that is z = 14.56 to 19.96,
  // so the slab is 5.4 m deep around 17.26.
  builder.block('stone', 3 * bay + 0.5, 0.58, arches + 1 - front, 0, 6.34, (front + arches + 1) / 2);
  // `addWindowRows` fills both faces of a block. The thin block is placed so that its front face
  // lies 0.12 m before the hall's front, and the back row disappears inside the hall.
  addWindowRows(builder, 0.51 * w, 0.05 * d, 8, 1, 10, { count: 7, arch: true, z: front - 0.025 * d + 0.12 });
  builder.block('vermilion', 0.45 * w, 0.29, 0.5, 0, 15.83, 0.345 * d);
};
