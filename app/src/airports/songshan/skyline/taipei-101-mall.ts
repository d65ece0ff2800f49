/*
 * Builds the mall from stacked blocks, one outline with a base and a top at a time. A block that
 * starts at or below ground level becomes a stone building with window bands, and one that starts
 * higher becomes a glass storey. The blocks share one kit, so the single `setLighting` it returns
 * serves the whole mall. The generator pauses after each flushed block, which lets a caller spread
 * the work out.
 */
import type { Object3D } from 'three';
import { rangeInclusive } from '../../../core/plan';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import {
  AS_DETAIL,
  addFrameGroup,
  addWindowBand,
  createTaipeiLandmarkKit,
  type FootprintFrame,
  fitFootprintFrame,
  type LandmarkShapeBuilder,
  type Ring,
  rectRing,
  scaleRing,
  withPositiveArea,
} from '../landmarks/kit';

const DETAIL_DISTANCE_M = 1550;
/** Only the block of this height has a glazed roof. */
const MAIN_BLOCK_TOP_M = 30;
/** Bottom and height of each window band, as shares of the block's height. */
const WINDOW_BANDS = [
  [0.32, 0.105],
  [0.5, 0.107],
  [0.68, 0.11],
  [0.855, 0.065],
];
/** Bottoms of the string courses, as shares of the block's height. */
const STRING_COURSES = [0.237, 0.454, 0.643, 0.826, 0.975];

export function* buildTaipei101MallInSlices(
  parent: Object3D,
  parts: readonly { points: Ring; base: number; top: number }[],
  ground: number,
) {
  const root = addGroup(parent, '台北101購物中心');
  // Copied once, here, so the parent must carry its `featureId` before the first step runs.
  root.userData.featureId = parent.userData.featureId;
  const kit = createTaipeiLandmarkKit();
  for (const { points, base, top } of parts) {
    const frame = fitFootprintFrame(withPositiveArea(points), [1, 0]);
    // The group already stands at the block's base, so heights in the helpers below count from
    // that base, not from the ground.
    const builder = kit.start(addFrameGroup(root, frame, ground + base));
    const height = top - base;
    const standsOnGround = base <= 0;
    if (standsOnGround) addStoneBlock(builder, frame, height);
    else addGlassBlock(builder, frame, height);
    if (standsOnGround && top === MAIN_BLOCK_TOP_M) addRoofGlass(builder, frame, height);
    builder.flush(DETAIL_DISTANCE_M);
    yield;
  }
  return { root, setLighting: kit.lighting };
}

function addGlassBlock(builder: LandmarkShapeBuilder, { ring, width, depth }: FootprintFrame, height: number): void {
  builder.prism('mallGlass', ring, 0, height - 0.7);
  addWindowBand(builder, ring, 0.55, height - 1.25, { bay: 3.15, opening: 0.93, glass: 'greenGlass' });
  builder.prism('roofSteel', scaleRing(ring, 0.985), height - 0.68, 0.68);
  builder.prism('mallGlass', rectRing(0.68 * width, 0.44 * depth), height - 0.58, 0.38);
}

function addStoneBlock(builder: LandmarkShapeBuilder, { ring }: FootprintFrame, height: number): void {
  // Slightly wider than the walls, so that the plinth and the string courses stand out from them.
  const moulding = scaleRing(ring, 1.004);
  builder.prism('warmConcrete', ring, 0, height);
  builder.prism('roofSteel', scaleRing(ring, 0.991), height - 0.23, 0.32);
  builder.prism('darkStone', moulding, 0.25, 1, [], AS_DETAIL);
  addWindowBand(builder, ring, 1.05, 5.3, { bay: 3.6, opening: 0.94, glass: 'mallGlass' });
  for (const [bottomShare, heightShare] of WINDOW_BANDS)
    addWindowBand(builder, ring, bottomShare * height, heightShare * height, {
      bay: 4.4,
      opening: 0.89,
      glass: 'mallGlass',
    });
  // The courses run between the window bands. In a 30 m block one lies at 13.62 m, between the
  // band ending at 12.75 m and the next starting at 15 m.
  for (const bottomShare of STRING_COURSES)
    builder.prism('limestone', moulding, bottomShare * height, 0.3, [], AS_DETAIL);
}

function addRoofGlass(builder: LandmarkShapeBuilder, { width: w, depth: d }: FootprintFrame, height: number): void {
  builder.block('mallGlass', 0.34 * w, 0.38, 0.167 * d, 0.06 * w, height + 0.1, 0.095 * d);
  // Eleven bars, 0.03 of the width apart and centred on the pane.
  for (const k of rangeInclusive(-5, 5, 1))
    builder.block('silver', 0.14, 0.2, 0.169 * d, w * (0.06 + 0.03 * k), height + 0.46, 0.095 * d, AS_DETAIL);
}
