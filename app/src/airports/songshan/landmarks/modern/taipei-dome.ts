import { range, rangeInclusive } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import {
  addMullionGrid,
  addPanel,
  addPost,
  addWindowBand,
  DETAIL,
  divisions,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  level,
  type Ring,
  raised,
  roundedRectRing,
  type Surface,
  scaleRing,
  shiftRing,
  wallsOf,
} from '../kit';

const SHELL = { rings: 33, points: 96 };
const [LOW_OFFICES, HIGH_OFFICES] = [
  { height: 17.4, floors: 4 },
  { height: 25, floors: 5 },
];

/** The ballpark, then the office blocks beside it. */
export const taipeiDome: LandmarkModel = (b, frame, ringIndex) => {
  if (ringIndex === 0) return addBallpark(b, frame);
  const offices = ringIndex === 2 ? HIGH_OFFICES : LOW_OFFICES;
  addOffices(b, frame.ring, offices);
  if (ringIndex !== 1) return;
  const roofBox = shiftRing(roundedRectRing(134, 21, 5), -17, 15);
  b.prism('curtainBlue', roofBox, offices.height + 0.43, 5.65);
  addMullionGrid(b, roofBox, offices.height + 0.46, 5.57, { rows: 2, bays: 2.5, glass: 'silver' });
  b.prism('roofSteel', roofBox, offices.height + 6.08, 0.32);
};

function addBallpark(b: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  b.prism('concrete', ring, 0, 2.8);
  const drum = ellipseRing(0.99 * w, 0.992 * d, SHELL.points);
  b.prism('darkGlass', scaleRing(drum, 0.986), 2.8, 11.4);
  addWindowBand(b, scaleRing(drum, 0.988), 4.1, 5.8, { bay: 3.8 });

  // The rim rises towards the front, and the top leans to +x and −z.
  const circle = ellipseRing(2, 2, SHELL.points);
  const rows = indices(SHELL.rings).map((k) => {
    const reach = Math.cos(((k / SHELL.rings) * Math.PI) / 2);
    return circle.map(
      ([cos, sin]): Point => [
        ((cos * w) / 2) * reach * (1 + 0.035 * sin) + (1 - reach) * 0.055 * w,
        13.15 + 50.85 * (1 - reach ** 2.08) ** 0.55 + 2.9 * sin * reach,
        ((sin * d) / 2) * reach - (1 - reach) * 0.028 * d,
      ],
    );
  });
  b.loft('titanium', rows);
  b.cap('titanium', rows.at(-1)!);
  b.loft('titanium', [level(drum, 13.15, 0.98), rows[0]]); // closes the gap under the risen rim
  for (const k of rangeInclusive(2, 28, 2)) {
    const seam = raised(rows[k], 0.075);
    const inward = (i: number, axis: number) => 0.021 * (rows[k + 1][i][axis] - rows[k - 1][i][axis]);
    b.loft('titaniumSeam', [seam, seam.map(([x, y, z], i) => [x + inward(i, 0), y, z + inward(i, 2)])], DETAIL);
  }
  for (const x of [-0.246 * w, 0.246 * w]) {
    b.block('darkGlass', 0.23 * w, 7.4, 0.58, x, 1.4, 0.426 * d);
    b.block('titanium', 0.28 * w, 0.75, 5.6, x, 8.4, 0.446 * d);
  }
}

function paneSurface(face: number, panel: number): Surface {
  const lot = (11 * face + 5 * panel) % 23;
  if (lot === 0 || lot === 8) return 'curtainRose';
  return lot < 16 ? 'curtainLight' : 'glass';
}

function addOffices(b: LandmarkShapeBuilder, ring: Ring, { height, floors }: typeof LOW_OFFICES): void {
  b.prism('curtainBlue', ring, 0, height);
  b.prism('roofSteel', ring, height, 0.44);
  const storey = (height - 4.65) / floors;
  for (const [index, face] of wallsOf(ring).entries()) {
    if (face.length < 0.25) continue;
    addPanel(b, 'darkGlass', face, [0, 1], [0.45, 3.96], 0.078);
    for (const y of indices(floors + 1).map((k) => 4.2 + k * storey))
      addPanel(b, 'silver', face, [0, 1], [y, y + 0.13], 0.14);
    const count = divisions(face.length, 2.25);
    for (const k of indices(count)) {
      addPost(b, 'silver', face, k / count, [4.3, height - 0.45], 0.12, 0.105);
      for (const y of indices(floors).map((floor) => 4.36 + floor * storey)) {
        addPanel(
          b,
          paneSurface(index, k),
          face,
          [(k + 0.03) / count, (k + 0.97) / count],
          [y, y + storey - 0.22],
          0.078,
        );
      }
    }
    if (face.normal[1] <= 0.5) continue;
    const line = (y: number, out: number) => [face.at(0, y, out), face.at(1, y, out)];
    b.loft('greenGlass', [line(4.27, 1.95), line(4.43, 0)], DETAIL);
    b.rail('silver', line(4.26, 1.95), 0.13);
    for (const k of range(0, count, 3))
      b.block('silver', 0.23, 3.85, 0.23, ...face.at((k + 0.5) / count, 0.3, 1.8), DETAIL);
  }
}
