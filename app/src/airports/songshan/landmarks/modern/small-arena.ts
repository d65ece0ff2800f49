import { rangeInclusive } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import {
  AS_BODY,
  AS_DETAIL,
  columnOfPoints,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  ringAtHeight,
  scaleRing,
} from '../kit';

const WALL = { footM: 1.55, topM: 15.2, leanX: 0.075, leanZ: 0.06 };
const ROOF_RINGS = 26;
/** The curved band of windows in the roof. All sizes are shares of the building's width and depth. */
const CLERESTORY = { x: 0.09, halfWidth: 0.176, endsZ: 0.2, bulgeToFront: 0.078 };
const CLERESTORY_PANES = 36;

export const smallArena: LandmarkModel = (builder, frame) => {
  const { ring, width: w, depth: d } = frame;
  builder.prism('concrete', ring, 0, 1.6);
  const oval = ellipseRing(0.98 * w, 0.96 * d, 64);
  /** Returns the outline of the leaning wall at a height. `enlargement` enlarges it by a share of its size. */
  const wallOutline = (y: number, enlargement = 0) => {
    const up = (y - WALL.footM) / (WALL.topM - WALL.footM);
    return ringAtHeight(oval, y, 1 - WALL.leanX * up + enlargement, 1 - WALL.leanZ * up + enlargement);
  };
  builder.loft('mallGlass', [wallOutline(WALL.footM), wallOutline(WALL.topM)]);
  for (const y of [4.6, 8.1, 11.65, 15.1])
    builder.loft('silver', [wallOutline(y, 0.002), wallOutline(y + 0.24, 0.002)], AS_DETAIL);
  const ribs = [wallOutline(1.1, 0.002), wallOutline(15.4, 0.002)];
  for (const i of oval.keys()) builder.rail('silver', columnOfPoints(ribs, i), 0.39);
  builder.prism('darkStone', scaleRing(oval, 0.93, 0.945), 14.9, 1.8);
  addRoof(builder, frame);
  for (const [radius, x, z] of [
    [8.8, 0.35 * w, 0.28 * d],
    [7, -0.32 * w, 0.25 * d],
  ]) {
    builder.cylinder('mallGlass', radius, 21, x, 0.4, z, AS_BODY, 0.87 * radius);
    builder.cylinder('silver', 0.9 * radius, 0.47, x, 21.4, z, AS_BODY);
  }
};

/** Returns the point of the roof above (x, z), or `lift` metres above the roof. */
type RoofSurface = (x: number, z: number, lift?: number) => Point;

/** The roof is a dome on a plane that slopes down towards +x. */
function createRoofSurface({ width, depth }: FootprintFrame): RoofSurface {
  return (x, z, lift = 0) => {
    const [xShare, zShare] = [x / (0.43 * width), z / (0.415 * depth)]; // −1 and 1 at the rim
    const dome = 12.8 * Math.max(0, 1 - xShare ** 2 - 0.57 * zShare ** 2);
    const slope = -6.7 * xShare;
    return [x, 24 + dome + slope + lift, z];
  };
}

function addRoof(builder: LandmarkShapeBuilder, frame: FootprintFrame): void {
  const { width: w, depth: d } = frame;
  const pointOnRoof = createRoofSurface(frame);
  const rim = ellipseRing(0.86 * w, 0.83 * d, 80);
  const rows = indices(ROOF_RINGS).map((k) => scaleRing(rim, 1 - k / ROOF_RINGS).map(([x, z]) => pointOnRoof(x, z)));
  builder.loft('titanium', [ringAtHeight(rim, 16.4), rows[0]]);
  builder.loft('roofSteel', rows);
  builder.cap('roofSteel', rows.at(-1)!);
  addClerestory(builder, frame, pointOnRoof);
}

/** Adds the curved band of windows that rises from the roof, and the small roof behind it. */
function addClerestory(
  builder: LandmarkShapeBuilder,
  { width: w, depth: d }: FootprintFrame,
  pointOnRoof: RoofSurface,
): void {
  const sill = indices(CLERESTORY_PANES + 1).map((pane) => {
    const acrossShare = 1 - (2 * pane) / CLERESTORY_PANES; // from 1 at one end of the band to −1 at the other
    const xShare = CLERESTORY.x + CLERESTORY.halfWidth * acrossShare;
    const zShare = CLERESTORY.endsZ + CLERESTORY.bulgeToFront * (1 - acrossShare ** 2);
    return pointOnRoof(w * xShare, d * zShare, 0.13);
  });
  const top = sill.map(([x, y, z], pane): Point => {
    const height = 0.18 + 2.55 * Math.sin((Math.PI * pane) / CLERESTORY_PANES);
    return [x, y + height, z];
  });
  builder.sheet('darkGlass', [sill, top]);
  builder.sheet('titanium', [top, sill.map(([x, , z]) => pointOnRoof(x, z - 3.5, 0.05))]);
  for (const pane of rangeInclusive(0, CLERESTORY_PANES, 3)) builder.bar('silver', sill[pane], top[pane], 0.14);
}
