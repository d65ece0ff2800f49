/*
 * Stacks boxes on a podium prism and ends in a mast. Boxes are placed by their middle, so each
 * part's centre height must be changed together with its size to keep the stack closed. Thin steel
 * boxes slightly larger than the glass volumes show as fins and floor lines where they stick out.
 */
import type { Material, Object3D } from 'three';
import { range } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { addLandmarkBox, addLandmarkPrism, addLandmarkStrut, type LandmarkPalette, type LandmarkPlan } from './kit';

// Metres. Sizes and heights of the parts are estimated by eye.
const PODIUM_M = 30;
const STOREY_M = 4.1;
/**
 * Legs 31 m wide at ±26 leave a void from -10.5 to 10.5.
 */
const LEG_X_M = 26;
const MAST = { foot: 356, tip: 378, radius: 0.7 };

/**
 * Builds the tower: two legs with a void between them carry the sky lobby and the central shaft. x runs along the
 * site's long side.
 */
export function build85SkyTower(group: Object3D, { points, center }: LandmarkPlan, palette: LandmarkPalette): void {
  const { stone, steel, glass, cyan } = palette;
  const box = (material: Material, size: Point, centre: Point) => addLandmarkBox(group, material, ...size, ...centre);
  addLandmarkPrism(group, stone, points, center, PODIUM_M);
  // The legs span 105 ± 75, from the podium's top at 30 to 180. Their heads reach into the lobby,
  // which starts at 181.
  const [legSize, legHeadSize]: Point[] = [
    [31, 150, 46],
    [35, 9, 50],
  ];
  for (const x of BOTH_SIDES.map((side) => side * LEG_X_M)) {
    box(glass, legSize, [x, 105, 0]);
    box(stone, legHeadSize, [x, 184, 0]);
    for (const fin of [-15, 0, 15]) box(steel, [0.8, 151, 47], [x + fin, 105, 0]);
    for (const floor of range(34, 180, STOREY_M)) box(steel, [31.35, 0.25, 46.35], [x, floor, 0]);
  }
  const skyLobbySize: Point = [84, 24, 47];
  box(glass, skyLobbySize, [0, 193, 0]);

  // Spans 205 to 332, from the lobby's top to the crown's foot.
  const shaftSize: Point = [43, 127, 44];
  box(glass, shaftSize, [0, 268.5, 0]);
  for (const floor of range(208, 333, STOREY_M)) box(steel, [44, 0.28, 45], [0, floor, 0]);
  for (const fin of [-21.5, -10.75, 0, 10.75, 21.5]) box(steel, [0.45, 129, 44.5], [fin, 269, 0]);
  const lightStripSize: Point = [0.5, 151, 0.5];
  for (const side of BOTH_SIDES) box(cyan, lightStripSize, [20 * side, 269, 22.5]);
  // Three tiers of 8 m, from 332 to 356, where the mast starts.
  for (const crownTier of [0, 1, 2]) {
    box(stone, [47 - 10 * crownTier, 8, 48 - 9 * crownTier], [0, 336 + 8 * crownTier, 0]);
  }
  addLandmarkStrut(group, steel, [0, MAST.foot, 0], [0, MAST.tip, 0], MAST.radius);
}
