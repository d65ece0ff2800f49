/*
 * Draws a mall with two rows of windows and two towers that share one construction. Each tower is
 * an oval core between two rectangular wings at opposite corners, all standing on the podium
 * height that the mall's walls reach. The towers differ only in their window glass and in the sign
 * that decides which pair of corners the wings take.
 */
import { range } from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  AS_DETAIL,
  addDisc,
  addWindowBand,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  rectRing,
  ringAtHeight,
  type Surface,
  wallsLongerThan,
} from '../kit';

const PODIUM_M = 23;
const STOREY_M = 3.85;
/**
 * Indices of window rows, counted from 0, that get a taller band. Its 3.05 must stay below
 * STOREY_M, or it would run into the next row.
 */
const TALL_STOREYS = [0, 17, 34];

/** The site's outlines are the mall, the hotel and the office tower. The two towers mirror each other. */
export const farEastern: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) addMall(builder, frame.ring);
  else if (outlineIndex === 1) addTower(builder, frame, 1, 'hotelGlass');
  else addTower(builder, frame, -1, 'darkGlass');
};

function addMall(builder: LandmarkShapeBuilder, ring: Ring): void {
  builder.prism('limestone', ring, 0, PODIUM_M);
  builder.cylinder('glass', 8, 4.5, 0, PODIUM_M, 0, AS_BODY, 0.25);
  addWindowBand(builder, ring, 1, 5.8, { glass: 'mallGlass', frame: null, opening: 0.61 });
  addWindowBand(builder, ring, 8.2, 5.6, { glass: 'mallGlass', frame: null, opening: 0.43 });
  for (const face of wallsLongerThan(ring, 12)) addDisc(builder, 'mallGlass', face, 18.3, 1.4, 0.12);
}

function addTower(
  builder: LandmarkShapeBuilder,
  { width: w, depth: d }: FootprintFrame,
  mirror: number,
  glass: Surface,
): void {
  const core = ellipseRing(0.77 * w, 0.74 * d);
  // A belt is an open band around the core, without top or bottom. The scale above 1 lifts it off
  // the core's surface so that it stays visible.
  const createBelt = (y: number, height: number, scale: number) => [
    ringAtHeight(core, y, scale),
    ringAtHeight(core, y + height, scale),
  ];
  builder.prism('curtainLight', core, PODIUM_M, 154 - PODIUM_M);
  for (const y of range(26, 154, STOREY_M)) builder.loft('seam', createBelt(y, 0.12, 1.005), AS_DETAIL);
  for (const y of [53, 78, 103, 128, 151]) builder.loft('podiumMetal', createBelt(y, 0.65, 1.01));
  builder.prism('roofSteel', core, 154.02, 0.2);
  for (const side of BOTH_SIDES) {
    // Each wing spans from −0.01 to 0.5 of the width on its side, so the two overlap slightly in
    // the middle. `mirror` flips only z, which moves them to the other diagonal.
    const wing = rectRing(0.51 * w, 0.51 * d, 0.245 * side * w, 0.245 * side * mirror * d);
    builder.prism('concrete', wing, PODIUM_M, 164.7 - PODIUM_M);
    for (const k of indices(36)) {
      addWindowBand(builder, wing, 24 + k * STOREY_M, TALL_STOREYS.includes(k) ? 3.05 : 1.65, {
        glass,
        frame: null,
        bay: 3.75,
        opening: 0.48,
        detail: AS_BODY,
      });
    }
  }
}
