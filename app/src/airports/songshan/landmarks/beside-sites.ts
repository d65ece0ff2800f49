import type { Object3D } from 'three';
import { midpoint, range } from '../../../core/plan';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import {
  AS_DETAIL,
  addFrameGroup,
  addPost,
  addSign,
  edgeFrame,
  maxBy,
  minBy,
  type Ring,
  roundedRectRing,
  scaleRing,
  type TaipeiLandmarkKit,
  wallsOf,
} from './kit';

// Buildings and signs that stand beside the mapped sites, and so have no outline in the data.
const BACKDROP_TOWERS = [
  { center: [-110, 952], floors: 11, width: 66, depth: 35 },
  { center: [-136, 1016], floors: 13, width: 74, depth: 42 },
] as const;
const BACKDROP = { angle: 0.39, lobbyM: 5.5, storeyM: 3.8 };
const LETTERED_WALL_MIN_Z = 38; // the sign hangs on a wall whose z is greater

const WAIST = { narrowing: 0.26, lengthShare: 0.23 };
const OUTLINE_SKEW = 0.075; // how far an outline shifts along z per metre of x
const DETAILS_VISIBLE_M = { officeTowers: 900, linkBridge: 650 };

/** Returns a rounded rectangle whose depth is smaller in the middle than at its two ends. */
const createWaistedOutline = (width: number, depth: number): Ring =>
  roundedRectRing(width, depth, 0.43 * depth, 8).map(([x, z]) => {
    const narrowing = WAIST.narrowing * Math.exp(-((x / (WAIST.lengthShare * width)) ** 2));
    return [x, z * (1 - narrowing) + OUTLINE_SKEW * x];
  });

/** Adds the two office blocks opposite the airport. Their floor plan is narrower in the middle than at its ends. */
export function addBackdropOfficeTowers(parent: Object3D, kit: TaipeiLandmarkKit, heightAt: GroundHeight): void {
  const { angle, lobbyM, storeyM } = BACKDROP;
  for (const { center, floors, width, depth } of BACKDROP_TOWERS) {
    const builder = kit.start(
      addFrameGroup(parent, { center, angle }, heightAt(center[0], center[1]), '全球人壽總部背景'),
    );
    const top = lobbyM + storeyM * floors;
    const outline = createWaistedOutline(width, depth);
    builder.prism('darkGlass', scaleRing(outline, 0.82), 0, lobbyM);
    builder.prism('curtainBlue', outline, lobbyM, top - lobbyM);
    for (const y of range(lobbyM, top, storeyM))
      builder.prism('roofSteel', scaleRing(outline, 1.008), y, 0.28, [], AS_DETAIL);
    for (const face of wallsOf(outline)) {
      for (const share of range(0, 1, 1 / Math.ceil(face.length / 3)))
        addPost(builder, 'hotelStone', face, share, [lobbyM, top], 0, 0.4);
    }
    builder.prism('roofSteel', scaleRing(outline, 0.98), top, 0.35);
    builder.flush(DETAILS_VISIBLE_M.officeTowers);
  }
}

/** Adds the bridge between the two towers of Songshan station. */
export function addLinkBridge(
  siteGroup: Object3D,
  kit: TaipeiLandmarkKit,
  [westTower, eastTower]: readonly [Ring, Ring],
  heightAt: GroundHeight,
): void {
  const westEnd = maxBy(westTower, ([x]) => x);
  const eastEnd = minBy(eastTower, ([x]) => x);
  const center = midpoint(westEnd, eastEnd);
  const angle = Math.atan2(eastEnd[1] - westEnd[1], eastEnd[0] - westEnd[0]);
  const builder = kit.start(addFrameGroup(siteGroup, { center, angle }, heightAt(...center)));
  const length = edgeFrame(westEnd, eastEnd).length + 3;
  builder.block('glass', length, 4.6, 5.3, 0, 8.7, 0);
  builder.block('silver', length + 0.4, 0.65, 5.6, 0, 8.2, 0);
  builder.block('silver', length + 0.4, 0.45, 5.6, 0, 13.3, 0);
  builder.flush(DETAILS_VISIBLE_M.linkBridge);
}

export function addBreezeLettering(podiumGroup: Object3D, podium: Ring): void {
  const frontWalls = wallsOf(podium).filter(({ from, to }) => Math.min(from[1], to[1]) > LETTERED_WALL_MIN_Z);
  if (frontWalls.length === 0) return;
  const westernmostWall = minBy(frontWalls, ({ from }) => from[0]);
  const [x, z] = westernmostWall.from;
  const letters = paintTexture(512, 112, (pen) => {
    Object.assign(pen, { fillStyle: '#b91626', textBaseline: 'alphabetic', font: '600 77px Arial, sans-serif' });
    pen.fillText('Breeze', 256, 68);
    pen.font = '600 21px Arial, sans-serif';
    pen.fillText('XIN YI', 256, 100);
  });
  addSign(podiumGroup, letters, {
    name: 'Breeze Xinyi façade lettering',
    width: 19,
    height: 4.2,
    at: [x + 24, 14.9, z + 0.37],
    look: { transparent: true, alphaTest: 0.28, roughness: 0.65 },
  });
}
