import { range } from '../../../../core/plan';
import { BOTH_SIDES } from '../../build-tools';
import {
  addDisc,
  addWindowBand,
  BODY,
  DETAIL,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  level,
  type Ring,
  rectRing,
  type Surface,
  wallsOf,
} from '../kit';

const PODIUM_M = 23;
const STOREY_M = 3.85;
const TALL_STOREYS = [0, 17, 34];

/** The mall, then the hotel and the office tower, which mirror each other. */
export const farEastern: LandmarkModel = (b, frame, ringIndex) => {
  if (ringIndex === 0) addMall(b, frame.ring);
  else if (ringIndex === 1) addTower(b, frame, 1, 'hotelGlass');
  else addTower(b, frame, -1, 'darkGlass');
};

function addMall(b: LandmarkShapeBuilder, ring: Ring): void {
  b.prism('limestone', ring, 0, PODIUM_M);
  b.cylinder('glass', 8, 4.5, 0, PODIUM_M, 0, BODY, 0.25);
  addWindowBand(b, ring, 1, 5.8, { glass: 'mallGlass', frame: null, opening: 0.61 });
  addWindowBand(b, ring, 8.2, 5.6, { glass: 'mallGlass', frame: null, opening: 0.43 });
  for (const face of wallsOf(ring, 12)) addDisc(b, 'mallGlass', face, 18.3, 1.4, 0.12);
}

function addTower(
  b: LandmarkShapeBuilder,
  { width: w, depth: d }: FootprintFrame,
  mirror: number,
  glass: Surface,
): void {
  const core = ellipseRing(0.77 * w, 0.74 * d);
  const belt = (y: number, height: number, scale: number) => [level(core, y, scale), level(core, y + height, scale)];
  b.prism('curtainLight', core, PODIUM_M, 154 - PODIUM_M);
  for (const y of range(26, 154, STOREY_M)) b.loft('seam', belt(y, 0.12, 1.005), DETAIL);
  for (const y of [53, 78, 103, 128, 151]) b.loft('podiumMetal', belt(y, 0.65, 1.01));
  b.prism('roofSteel', core, 154.02, 0.2);
  for (const side of BOTH_SIDES) {
    const wing = rectRing(0.51 * w, 0.51 * d, 0.245 * side * w, 0.245 * side * mirror * d);
    b.prism('concrete', wing, PODIUM_M, 164.7 - PODIUM_M);
    for (const k of indices(36)) {
      addWindowBand(b, wing, 24 + k * STOREY_M, TALL_STOREYS.includes(k) ? 3.05 : 1.65, {
        glass,
        frame: null,
        bay: 3.75,
        opening: 0.48,
        detail: BODY,
      });
    }
  }
}
