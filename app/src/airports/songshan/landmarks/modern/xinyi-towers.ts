/*
 * Builds tall towers, and the podiums of two of them, mostly from shares of the mapped frame's
 * width and depth. A site with two outlines calls its model once for each, with a separate frame,
 * so the outline's index decides which part is drawn. Upper parts start at the height where the
 * lower ones end, which means that a changed height must be carried through the lines after it.
 * The crown of the Cathay tower and the slabs of the green ring are computed point by point or
 * storey by storey.
 */
import { MathUtils } from 'three';
import { lerpPlanPoint, range, rangeInclusive } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_BODY,
  AS_DETAIL,
  addCurtainPrism,
  addMullionGrid,
  addPanel,
  addWindowBand,
  closedRow,
  countDivisions,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  rectRing,
  ringAtHeight,
  scaleRing,
  wallsOf,
} from '../kit';

/** The site's first outline is the tower, the second its podium. */
export const fubonA25: LandmarkModel = (builder, { ring, width: w, depth: d }, outlineIndex) => {
  if (outlineIndex > 0) {
    builder.prism('white', ring, 0, 20.5);
    builder.prism('silver', scaleRing(ring, 0.95), 20.5, 2.4);
    builder.block('darkGlass', 0.71 * w, 5.3, 1.15, 0, 0.5, 0.47 * d);
    builder.block('silver', 0.9 * w, 1.2, 2, 0, 6, 0.46 * d);
    return;
  }
  const shaft = scaleRing(ring, 0.94);
  builder.prism('silver', ring, 0, 10);
  // The curtain wall runs from 10 to 259, where the silver cap begins. Its 51 rows make storeys of
  // about 4.9 m.
  addCurtainPrism(builder, shaft, 10, 249, { material: 'skySilver', rows: 51, bays: 4 });
  builder.prism('silver', shaft, 259, 6.7);
  for (const side of BOTH_SIDES) {
    // Four corner piers. Each is centred at 0.475 of the width, just outside the shaft's edge at
    // 0.47, so about half of its thickness shows. They end at 265, below the cap's top at 265.7.
    for (const z of [0.297 * d, -0.29 * d]) builder.block('silver', 0.033 * w, 254, 0.033 * d, 0.475 * side * w, 11, z);
  }
};

/** The model follows the published design of the building. */
export const fourSeasons: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  // The caps take effect on frames wider than 100 m or deeper than about 59 m; smaller sites get a
  // slimmer tower. A frame 90 m wide gives a width of 33.3 m.
  const [width, depth, x, z] = [Math.min(37, 0.37 * w), Math.min(39, 0.66 * d), 0.08 * w, -0.075 * d];
  builder.prism('limestone', scaleRing(ring, 0.91), 0, 2.2);
  builder.block('darkGlass', 1.22 * width, 10, 1.11 * depth, x, 2.2, z);
  addCurtainPrism(builder, rectRing(width, depth, x, z), 12.2, 165.4, { material: 'paleGlass', rows: 39, bays: 3 });
  builder.block('silver', 0.93 * width, 2.4, 0.9 * depth, x, 177.6, z);
  for (const side of BOTH_SIDES) {
    // Eleven ribs on each long side, a twelfth of the width apart, so the corners stay free. With
    // a width of 36 m they stand 3 m apart, the outermost 15 m from the middle.
    for (const k of rangeInclusive(-5, 5, 1))
      builder.block('silver', 0.46, 166, 0.7, x + (k * width) / 12, 11.8, z + (side * depth) / 2, AS_DETAIL);
  }
  for (const k of indices(4))
    builder.block('darkGlass', 0.41 * width, 2.1, 0.45, x + 0.23 * width, 33 + 37 * k, z + depth / 2, AS_DETAIL);
};

/** The site's first outline is the podium, the second the tower. */
export const cathayLandmark: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) addCathayPodium(builder, frame);
  else addCathayTower(builder, frame);
};

function addCathayPodium(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('darkGlass', ring, 0, 7.1);
  addWindowBand(builder, ring, 0.5, 5.9, { bay: 3.2, opening: 0.94, glass: 'curtainLight' });
  builder.prism('podiumMetal', ring, 7.1, 12.9);
  for (const face of wallsOf(ring)) {
    // The seams run along the whole wall, 0.49 m apart, from 7.4 up to 19.65, which keeps them on
    // the metal part between 7.1 and 20.
    for (const y of range(7.4, 19.9, 0.49)) addPanel(builder, 'seam', face, [0, 1], [y, y + 0.08], 0.06);
  }
  builder.prism('roofSteel', scaleRing(ring, 0.985), 20, 0.62);
  const entrance = rectRing(0.27 * w, 2.2, -0.08 * w, 0.488 * d);
  builder.prism('darkGlass', entrance, 0.12, 6.9);
  addWindowBand(builder, entrance, 0.6, 5.85, { bay: 2.9, opening: 0.94, glass: 'paleGlass' });
}

function addCathayTower(builder: LandmarkShapeBuilder, { ring, width }: FootprintFrame): void {
  const shaft = scaleRing(ring, 0.993);
  const bayWidthM = 2.7;
  builder.prism('curtainBlue', shaft, 20, 178);
  const [railSurface, mullionSurface] = ['curtainLight', 'silver'] as const;
  addMullionGrid(builder, shaft, 20.2, 177.7, { rows: 42, bays: bayWidthM, trim: railSurface, glass: mullionSurface });
  // Each wall contributes its starting corner but not its end, because the next wall starts there.
  // A wall in ten divisions gives the shares 0 to 0.9. A repeated corner would put two fins in one
  // place.
  const finPositions = wallsOf(shaft).flatMap(({ from, to, length }) =>
    range(0, 1, 1 / countDivisions(length, bayWidthM)).map((share) => lerpPlanPoint(from, to, share)),
  );
  /** The crown is arched from side to side, and higher at the front. */
  const crownTopAt = (x: number, z: number) => {
    const dropTowardsSides = 3.1 * (x / (0.5 * width)) ** 2;
    const frontRise = 5.2 * MathUtils.clamp(z / 6, 0, 1);
    // In the middle of the front, from z = 6 on, the crown reaches 212. At the front's sides it
    // drops to 208.9, and at the back's sides to 203.7.
    return 206.8 + (frontRise - dropTowardsSides);
  };
  const crown = finPositions.map(([x, z]): Point => [x, crownTopAt(x, z), z]);
  // Both rings come from `finPositions` in the same order, so the loft joins points that lie
  // straight above each other. It starts 0.1 m below the shaft's top at 198 to hide the joint.
  builder.loft('curtainBlue', [ringAtHeight(finPositions, 197.9), crown]);
  builder.cap('roofSteel', crown);
  builder.rail('silver', closedRow(crown), 0.21, AS_BODY);
  for (const [x, y, z] of crown) builder.bar('silver', [x, 197.8, z], [x, y, z], 0.19);
}

const GREEN_RING = { plannedM: 232.7, slabs: 15, firstSlabM: 2.2, slabM: 0.48 };

/** The tower under construction, at a third of its height. */
export const greenRing: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  const { plannedM, slabs, firstSlabM, slabM } = GREEN_RING;
  const builtM = plannedM / 3;
  const radius = Math.min(24, 0.25 * w, 0.35 * d);
  const floor = ellipseRing(2 * radius, 2 * radius, 64);
  builder.prism('stone', scaleRing(ring, 0.92), 0, 1.4);
  builder.prism('concrete', scaleRing(floor, 0.38), 1.4, builtM - 1.4 - slabM);
  // The first slab has no storey below it, so 15 slabs share 14 storeys of about 5.38 m. The top
  // of the last slab then lies exactly at `builtM`.
  const storey = (builtM - firstSlabM) / (slabs - 1);
  for (const k of indices(slabs)) {
    const top = firstSlabM + k * storey;
    builder.prism('concrete', floor, top - slabM, slabM);
    // Nothing rests on the top slab, so it gets no columns. The others carry columns that end at
    // the underside of the next slab.
    if (k === slabs - 1) break;
    for (const [x, z] of ellipseRing(1.84 * radius, 1.84 * radius, 16))
      builder.block('steel', 0.69, storey - slabM, 0.69, x, top, z);
  }
  builder.block('gold', 1.3, builtM + 12, 1.3, 0.64 * radius, 0, 0);
  // The bar's top is level with the post's, at `builtM` + 12. Its middle is 11 m off the post, so
  // it reaches 36 m to one side and 14 m to the other.
  builder.block('gold', 50, 0.8, 0.82, 0.64 * radius - 11, builtM + 11.2, 0);
};
