import { boundsOf } from '../../../../core/plan';
import { BODY, indices, type LandmarkModel, level, rectRing } from '../kit';

/** All that is left of the main hall. */
export const nishiHonganjiBase: LandmarkModel = (b, { ring, width: w }) => {
  b.prism('stone', ring, 0, 1.55);
  b.prism('warmConcrete', ring, 1.55, 0.16);
  const [, , , maxZ] = boundsOf(ring);
  for (const k of indices(7)) b.block('stone', 0.22 * w, (k + 1) * 0.22, 0.38, 0, 0, maxZ + (6.5 - k) * 0.36);
};

export const nishiHonganjiBelfry: LandmarkModel = (b, { ring, width: w, depth: d }) => {
  b.prism('stone', ring, 0, 1.75);
  for (const [x, z] of rectRing(0.6 * w, 0.6 * d)) {
    b.block('postSash', 0.4, 3.4, 0.4, x, 1.75, z);
    b.block('steel', 0.8, 0.32, 0.83, x, 4.76, z);
  }
  b.block('steel', 0.7 * w, 0.32, 0.7 * d, 0, 5, 0);
  b.cylinder('darkStone', 0.71, 1.3, 0, 3.37, 0, BODY, 0.47);
  b.cylinder('darkStone', 0.75, 0.15, 0, 3.29, 0, BODY);
  b.bar('postSash', [0, 4.67, 0], [0, 5, 0], 0.14);
  const eaves = rectRing(1.06 * w, 1.07 * d);
  const roof = [level(eaves, 5.22), level(eaves, 5.87, 0.76, 0.7), level(eaves, 6.86, 0.6, 0.04)];
  b.loft('tile', roof);
  b.cap('tile', roof[2]);
  b.cap('tile', roof[0].toReversed());
  b.block('darkStone', 0.65 * w, 0.19, 0.26, 0, 6.84, 0);
};
