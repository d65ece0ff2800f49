/*
 * Builds two models from site outlines, a stone base with steps and a belfry with a hanging bell.
 * Heights are fixed while plans scale with the frame, so changing one height affects the parts
 * stacked above.
 */
import { boundsOf } from '../../../../core/plan';
import { AS_BODY, indices, type LandmarkModel, rectRing, ringAtHeight } from '../kit';

/** The stone base of the former temple's main hall. The hall itself no longer exists. */
export const nishiHonganjiBase: LandmarkModel = (builder, { ring, width: w }) => {
  builder.prism('stone', ring, 0, 1.55);
  builder.prism('warmConcrete', ring, 1.55, 0.16);
  const [, , , maxZ] = boundsOf(ring);
  // Seven steps climb towards the base: the lowest is 0.22 high, centred at maxZ + 2.34, the
  // highest 1.54, just under the stone's 1.55.
  for (const k of indices(7)) builder.block('stone', 0.22 * w, (k + 1) * 0.22, 0.38, 0, 0, maxZ + (6.5 - k) * 0.36);
};

export const nishiHonganjiBelfry: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  builder.prism('stone', ring, 0, 1.75);
  for (const [x, z] of rectRing(0.6 * w, 0.6 * d)) {
    builder.block('postSash', 0.4, 3.4, 0.4, x, 1.75, z);
    builder.block('steel', 0.8, 0.32, 0.83, x, 4.76, z);
  }
  builder.block('steel', 0.7 * w, 0.32, 0.7 * d, 0, 5, 0);
  builder.cylinder('darkStone', 0.71, 1.3, 0, 3.37, 0, AS_BODY, 0.47);
  builder.cylinder('darkStone', 0.75, 0.15, 0, 3.29, 0, AS_BODY);
  // The rod fills the gap between the bell's top, 3.37 + 1.3 = 4.67, and the slab's underside at
  // 5.
  builder.bar('postSash', [0, 4.67, 0], [0, 5, 0], 0.14);
  const eaves = rectRing(1.06 * w, 1.07 * d);
  const roof = [ringAtHeight(eaves, 5.22), ringAtHeight(eaves, 5.87, 0.76, 0.7), ringAtHeight(eaves, 6.86, 0.6, 0.04)];
  builder.loft('tile', roof);
  builder.cap('tile', roof[2]);
  builder.cap('tile', roof[0].toReversed());
  builder.block('darkStone', 0.65 * w, 0.19, 0.26, 0, 6.84, 0);
};
