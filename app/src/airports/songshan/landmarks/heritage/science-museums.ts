/*
 * Builds two models by stacking solids from the ground up, with heights in metres. The first keeps
 * the outline's own walls and derives the place of its dome from the outline's bounds; the second
 * uses the outline only for its base and builds the rest from ovals sized by the frame's width and
 * depth. Stacked parts overlap by a few centimetres or more, so moving one height means checking
 * its neighbours.
 */
import { boundsOf } from '../../../../core/plan';
import {
  addPanel,
  countDivisions,
  ellipseRing,
  indices,
  type LandmarkModel,
  ringAtHeight,
  scaleRing,
  shiftRing,
  wallsLongerThan,
  withPositiveArea,
} from '../kit';

const DOME = { radiusM: 17.5, footM: 14.6, rings: 17, segments: 48 };

/** The Astronomical Museum. Its golden dome stands at the −x end of the site. */
export const astronomy: LandmarkModel = (builder, { ring }) => {
  builder.prism('limestone', ring, 0, 12);
  const { radiusM, footM, rings, segments } = DOME;
  const [minX] = boundsOf(ring);
  // Only points within one dome diameter of the −x end decide the dome's z, so the rest of the
  // outline can't pull it sideways. With minX = −40, points up to x = −5 count.
  const [, , minZ, maxZ] = boundsOf(ring.filter(([x]) => x <= minX + 2 * radiusM));
  const createCircle = (scale: number) =>
    shiftRing(ellipseRing(2 * radiusM * scale, 2 * radiusM * scale, segments), minX + radiusM, (minZ + maxZ) / 2);
  builder.prism('stone', createCircle(1), 12, footM - 12);
  // The angles run from 0 to 90° in 16 steps. The first ring has the full radius at 14.6 m, the
  // last shrinks to practically a point at 32.1 m, so the dome needs no cap.
  const latitudes = indices(rings).map((k) => (k / (rings - 1)) * (Math.PI / 2));
  builder.loft(
    'gold',
    latitudes.map((angle) => ringAtHeight(createCircle(Math.cos(angle)), footM + radiusM * Math.sin(angle))),
  );

  for (const face of wallsLongerThan(withPositiveArea(ring), 12)) {
    const count = countDivisions(face.length, 4);
    for (const k of indices(count)) {
      for (const y of [2, 6])
        addPanel(builder, 'darkGlass', face, [(k + 0.13) / count, (k + 0.87) / count], [y, y + 2.4], 0.04);
    }
  }
};

export const scienceCenter: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  builder.prism('concrete', ring, 0, 3.2);
  const oval = ellipseRing(0.88 * w, 0.81 * d);
  builder.loft('silver', [
    ringAtHeight(oval, 3),
    ringAtHeight(oval, 11, 0.99),
    ringAtHeight(oval, 33, 0.91),
    ringAtHeight(oval, 41, 0.83),
  ]);
  // Has the scale of the loft's top ring and starts 4 cm below its rim at 41 m, which closes the
  // opening without a gap.
  builder.prism('darkStone', scaleRing(oval, 0.83), 40.96, 0.65);
  builder.loft('glass', [ringAtHeight(oval, 9, 1.008), ringAtHeight(oval, 25, 0.97)]);
  // just outside the wall, whose scale is 0.9 at this height
  builder.loft('darkGlass', [ringAtHeight(oval, 34, 0.903), ringAtHeight(oval, 39, 0.856)]);
  const top = ellipseRing(0.68 * w, 0.63 * d);
  builder.loft('silver', [ringAtHeight(top, 41.5), ringAtHeight(top, 46, 0.93)]);
  builder.prism('silver', scaleRing(top, 0.93), 45.85, 0.21);
  builder.block('glass', 0.35 * w, 14, 0.11 * d, 0, 3.3, 0.388 * d);
};
