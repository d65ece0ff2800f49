import { MathUtils } from 'three';
import { lerpPlanPoint, meanPoint, midpoint, type PlanPoint } from '../../../../core/plan';
import { BOTH_SIDES } from '../../build-tools';
import {
  addArchedPane,
  addNameBoard,
  addWindowBand,
  bestOf,
  dot,
  type EdgeFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  level,
  type Ring,
  scaleRing,
  turnInto,
  wallsOf,
} from '../kit';

const WALL_M = 9.2;
const WING = { eavesM: 5.45, ridgeM: 7.65 };
/** Shares of a gable's width, and heights. */
const GABLE = [
  [-0.5, 9.26],
  [-0.5, 10.45],
  [-0.34, 10.45],
  [0, 11.33],
  [0.34, 10.45],
  [0.5, 10.45],
  [0.5, 9.26],
];

/** The octagonal hall, then the market behind it. */
export const ximenRedHouse: LandmarkModel = (b, frame, ringIndex, ringGroup) => {
  const { ring } = frame;
  if (ringIndex > 0) return addMarketWing(b, ring);
  b.prism('brick', ring, 0, WALL_M);
  b.prism('darkStone', scaleRing(ring, 1.012), 0, 0.3);
  for (const y of [3.42, 4.4, 5.95, 7.72]) b.prism('postTrim', scaleRing(ring, 1.014), y, 0.15);
  for (const y of [8.72, 9.12]) b.prism('postTrim', scaleRing(ring, 1.014), y, 0.24);
  const roof = [level(ring, 9.32, 0.986), level(ring, 12.25, 0.3), level(ring, 12.65, 0.035)];
  b.loft('tile', roof);
  b.cap('tile', roof[2]);
  const faces = wallsOf(ring);
  for (const face of faces) addFace(b, face);

  const east = turnInto(frame, [1, 0]);
  const front = bestOf(faces, ({ normal }) => dot(normal, east));
  const canopy = [
    [3.32, 1.78],
    [3.58, 0.18],
  ].map(([y, out]) => [front.at(0.23, y, out), front.at(0.77, y, out)]);
  b.sheet('roofSteel', canopy);
  b.rail('postSash', canopy[0], 0.15);
  addNameBoard(ringGroup, front, '紅 西門 樓', 0.5 * front.length, 0.9, 4.01, 0.38);
};

function addFace(b: LandmarkShapeBuilder, face: EdgeFrame): void {
  const { length, point } = face;
  for (const side of BOTH_SIDES) {
    const along = 0.23 * side * length;
    b.bar('brick', point(along, 0.3, 0.13), point(along, 9.55, 0.13), 0.46);
    for (const y of [3.44, 4.42, 5.97, 7.74, 8.74, 9.15])
      b.bar('postTrim', point(along - 0.28, y, 0.29), point(along + 0.28, y, 0.29), 0.2);
    addSashWindow(b, face, 0.37 * side * length, 0.48, 0.19 * length, 2.83, 0.38);
    addSashWindow(b, face, 0.37 * side * length, 4.55, 0.2 * length, 3.03);
  }
  addSashWindow(b, face, 0, 0.48, 0.32 * length, 2.83, 0.38);
  addSashWindow(b, face, 0, 4.55, 0.29 * length, 3.03, 0.7);

  const width = 0.58 * length;
  const [back, front] = [-1.55, 0.09].map((out) => GABLE.map(([share, y]) => point(share * width, y, out)).reverse());
  b.loft('brick', [back, front]);
  b.cap('brick', front);
  b.cap('brick', back.toReversed());
  b.rail('postTrim', front.slice(1, -1), 0.28);
  addSashWindow(b, face, 0, 9.42, 0.64 * width, 1.07, 0.34, 0.18);
}

function addSashWindow(
  b: LandmarkShapeBuilder,
  face: EdgeFrame,
  along: number,
  y: number,
  width: number,
  height: number,
  arch = 0,
  out = 0.09,
): void {
  const springing = y + height - arch;
  addArchedPane(b, 'postSash', face, { along, width, y, springing, rise: arch, slices: arch ? 10 : 1, out });
  const onBars = (aside: number, up: number) => face.point(along + aside, up, out + 0.05);
  b.bar('steel', onBars(0, y), onBars(0, y + height), 0.07);
  b.bar('steel', onBars(-width / 2, springing - 0.42), onBars(width / 2, springing - 0.42), 0.07);
}

/** Each arm of the cross lies between two inner corners of the outline, and has a ridge of its own. */
function addMarketWing(b: LandmarkShapeBuilder, ring: Ring): void {
  b.prism('brick', ring, 0, WING.eavesM);
  addWindowBand(b, ring, 0.9, 2.55, { glass: 'postSash', frame: 'postTrim', bay: 3.1, opening: 0.63 });
  const walls = wallsOf(ring);
  const inner = indices(ring.length).filter((i) => {
    const [before, after] = [walls.at(i - 1)!.normal, walls[i].normal];
    return before[0] * after[1] - before[1] * after[0] < -0.5;
  });
  const centre = meanPoint(inner.map((i) => ring[i]));
  for (const [k, from] of inner.entries()) {
    const to = inner[k + 1] ?? inner[0] + ring.length;
    addArmRoof(b, [...ring, ...ring].slice(from, to + 1), centre);
  }
}

function addArmRoof(b: LandmarkShapeBuilder, arm: Ring, centre: PlanPoint): void {
  const mouth = midpoint(arm[0], arm.at(-1)!);
  const outward: PlanPoint = [mouth[0] - centre[0], mouth[1] - centre[1]];
  const end = bestOf(
    arm.slice(1).map((point, i) => midpoint(arm[i], point)),
    (point) => dot(point, outward),
  );
  const reach = dot(end, outward) - dot(mouth, outward) || 1;
  const ridge = arm.map((point) =>
    lerpPlanPoint(mouth, end, MathUtils.clamp((dot(point, outward) - dot(mouth, outward)) / reach, 0, 1)),
  );
  const [atCentre, atEnd] = level([centre, end], WING.ridgeM);
  const eaves = level(arm, WING.eavesM);
  // Its first and last point once more, to close the valleys up to the centre.
  b.sheet('tile', [
    [eaves[0], ...eaves, eaves.at(-1)!],
    [atCentre, ...level(ridge, WING.ridgeM), atCentre],
  ]);
  b.bar('darkStone', atCentre, atEnd, 0.16);
}
