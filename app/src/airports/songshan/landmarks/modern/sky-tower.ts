import { MathUtils } from 'three';
import { range } from '../../../../core/plan';
import {
  addMullionGrid,
  BODY,
  closedRow,
  dot,
  type LandmarkModel,
  level,
  roundedRectRing,
  scaleRing,
  through,
  turnInto,
} from '../kit';

/** Heights and scales of the shaft. */
const SHAFT = [
  [25, 0.96],
  [91, 1],
  [158, 0.95],
  [221, 0.86],
  [246, 0.81],
];
const CROWN = { topM: 280, scale: 0.77, slopeM: 28 };

/** The podium, then the fluted tower, whose crown slopes to the north however its frame lies. */
export const skyTower: LandmarkModel = (b, frame, ringIndex) => {
  const { ring, width: w, depth: d } = frame;
  if (ringIndex === 0) {
    b.prism('darkGlass', ring, 0, 25);
    addMullionGrid(b, ring, 1, 23, { rows: 5, bays: 5 });
    return;
  }
  const fluted = roundedRectRing(0.985 * w, 0.985 * d, 0.25 * Math.min(w, d), 14).map(
    (point, i) => scaleRing([point], i % 2 ? 0.985 : 1)[0],
  );
  const rows = SHAFT.map(([y, scale]) => level(fluted, y, scale));
  b.loft('greenGlass', rows);

  const south = turnInto(frame, [0, 1]);
  const southings = fluted.map((point) => dot(point, south));
  const [min, max] = [Math.min(...southings), Math.max(...southings)];
  const [footM, footScale] = SHAFT.at(-1)!;
  /** So much of the way from the shaft to the sloping top. */
  const crown = (way: number) =>
    level(
      fluted,
      MathUtils.lerp(footM, CROWN.topM, way),
      MathUtils.lerp(footScale, CROWN.scale, way),
      undefined,
      (_x, _z, i) => (-way * CROWN.slopeM * (max - southings[i])) / (max - min),
    );
  b.loft('darkGlass', [crown(0), crown(0.72)]);
  b.cap('roofSteel', crown(0.72));
  for (const way of [0.84, 1]) b.rail('roofSteel', closedRow(crown(way)), 0.28, BODY);
  const open = [crown(0), crown(1)];
  for (const i of range(0, fluted.length, 2)) {
    b.rail('paleGlass', through(rows, i), 0.22);
    b.rail('darkStone', through(open, i), 0.22, BODY); // they carry the rims
  }
};
