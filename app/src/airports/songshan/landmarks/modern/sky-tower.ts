import { MathUtils } from 'three';
import { type PlanPoint, range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import {
  AS_BODY,
  addMullionGrid,
  closedRow,
  columnOfPoints,
  dot,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  ringAtHeight,
  rotateIntoFrame,
  roundedRectRing,
  scaleRing,
} from '../kit';

/** Height and scale of the shaft's cross-sections. */
const SHAFT = [
  [25, 0.96],
  [91, 1],
  [158, 0.95],
  [221, 0.86],
  [246, 0.81],
];
/** `glassTop` and `rails` are shares of the crown's height: where its glass ends, and where a rail runs around it. */
const CROWN = { topM: 280, scale: 0.77, slopeM: 28, glassTop: 0.72, rails: [0.84, 1] };

/** The site's first outline is the podium, the second the fluted tower. The tower's crown slopes down to the north. */
export const skyTower: LandmarkModel = (builder, frame, outlineIndex) => {
  const { ring, width: w, depth: d } = frame;
  if (outlineIndex === 0) {
    builder.prism('darkGlass', ring, 0, 25);
    addMullionGrid(builder, ring, 1, 23, { rows: 5, bays: 5 });
    return;
  }
  const flutedOutline = roundedRectRing(0.985 * w, 0.985 * d, 0.25 * Math.min(w, d), 14).map(
    (point, i) => scaleRing([point], i % 2 ? 0.985 : 1)[0],
  );
  const rows = SHAFT.map(([y, scale]) => ringAtHeight(flutedOutline, y, scale));
  builder.loft('greenGlass', rows);
  for (const i of range(0, flutedOutline.length, 2)) builder.rail('paleGlass', columnOfPoints(rows, i), 0.22);
  addCrown(builder, flutedOutline, rotateIntoFrame(frame, [0, 1]));
};

function addCrown(builder: LandmarkShapeBuilder, flutedOutline: Ring, south: PlanPoint): void {
  const southernmost = Math.max(...flutedOutline.map((corner) => dot(corner, south)));
  const distancesFromSouth = flutedOutline.map((corner) => southernmost - dot(corner, south));
  const towerDepth = Math.max(...distancesFromSouth);
  const [footM, footScale] = SHAFT.at(-1)!;
  /** Returns the crown's outline at a share of the way from the top of the shaft (0) to the sloping top (1). */
  const crownOutline = (heightShare: number) => {
    const scale = MathUtils.lerp(footScale, CROWN.scale, heightShare);
    const southEdgeY = MathUtils.lerp(footM, CROWN.topM, heightShare);
    return flutedOutline.map(([x, z], corner): Point => {
      const drop = (heightShare * CROWN.slopeM * distancesFromSouth[corner]) / towerDepth;
      return [x * scale, southEdgeY - drop, z * scale];
    });
  };
  builder.loft('darkGlass', [crownOutline(0), crownOutline(CROWN.glassTop)]);
  builder.cap('roofSteel', crownOutline(CROWN.glassTop));
  for (const heightShare of CROWN.rails) builder.rail('roofSteel', closedRow(crownOutline(heightShare)), 0.28, AS_BODY);
  const [postFeet, postTops] = [crownOutline(0), crownOutline(1)];
  for (const i of range(0, flutedOutline.length, 2)) builder.bar('darkStone', postFeet[i], postTops[i], 0.22, AS_BODY);
}
