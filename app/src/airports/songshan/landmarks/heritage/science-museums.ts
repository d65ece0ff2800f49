import { boundsOf } from '../../../../core/plan';
import {
  addPanel,
  counterClockwise,
  divisions,
  ellipseRing,
  indices,
  type LandmarkModel,
  level,
  scaleRing,
  shiftRing,
  wallsOf,
} from '../kit';

const DOME = { radiusM: 17.5, footM: 14.6, rings: 17, segments: 48 };

/** The golden dome stands on the frame's −x end. */
export const astronomy: LandmarkModel = (b, { ring }) => {
  b.prism('limestone', ring, 0, 12);
  const { radiusM, footM, rings, segments } = DOME;
  const [minX] = boundsOf(ring);
  const [, , minZ, maxZ] = boundsOf(ring.filter(([x]) => x <= minX + 2 * radiusM));
  const circle = (scale: number) =>
    shiftRing(ellipseRing(2 * radiusM * scale, 2 * radiusM * scale, segments), minX + radiusM, (minZ + maxZ) / 2);
  b.prism('stone', circle(1), 12, footM - 12);
  const latitudes = indices(rings).map((k) => (k / (rings - 1)) * (Math.PI / 2));
  b.loft(
    'gold',
    latitudes.map((angle) => level(circle(Math.cos(angle)), footM + radiusM * Math.sin(angle))),
  );

  for (const face of wallsOf(counterClockwise(ring), 12)) {
    const count = divisions(face.length, 4);
    for (const k of indices(count)) {
      for (const y of [2, 6])
        addPanel(b, 'darkGlass', face, [(k + 0.13) / count, (k + 0.87) / count], [y, y + 2.4], 0.04);
    }
  }
};

export const scienceCenter: LandmarkModel = (b, { ring, width: w, depth: d }) => {
  b.prism('concrete', ring, 0, 3.2);
  const oval = ellipseRing(0.88 * w, 0.81 * d);
  b.loft('silver', [level(oval, 3), level(oval, 11, 0.99), level(oval, 33, 0.91), level(oval, 41, 0.83)]);
  b.prism('darkStone', scaleRing(oval, 0.83), 40.96, 0.65);
  b.loft('glass', [level(oval, 9, 1.008), level(oval, 25, 0.97)]);
  b.loft('darkGlass', [level(oval, 34, 0.903), level(oval, 39, 0.856)]); // just clear of the wall, which is 0.9 there
  const top = ellipseRing(0.68 * w, 0.63 * d);
  b.loft('silver', [level(top, 41.5), level(top, 46, 0.93)]);
  b.prism('silver', scaleRing(top, 0.93), 45.85, 0.21);
  b.block('glass', 0.35 * w, 14, 0.11 * d, 0, 3.3, 0.388 * d);
};
