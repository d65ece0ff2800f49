/*
 * Draws three landmarks on a shared builder as stacks of extruded outlines, boxes and window
 * bands. Two of the models are called once for each outline of their site and choose by its index
 * what to add, while cityCouncil ignores the index and draws its whole building from one frame.
 * Many plan sizes are shares of the frame's width and depth, but heights are fixed. Parts often
 * start where the part below ends, or slightly inside it, so a changed height has to be followed
 * up the stack.
 */
import { rangeInclusive } from '../../../../core/plan';
import {
  AS_DETAIL,
  addWindowBand,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  rectRing,
  scaleRing,
  shiftRing,
} from '../kit';

/**
 * The walls end at 6.4 + 34.2 = 40.6, and the 0.82 slab on them ends at 41.42. The skylight takes
 * only x and z from here, so its own length, depth and heights have to be kept in step by hand.
 */
const LONG_BLOCK = { x: -0.35, z: -5, length: 200, depth: 19.8, footY: 6.4, height: 34.2 };

/**
 * The site's first outline is the base. On it stands a long block, whose size is fixed. Each of the other outlines is a
 * wing that crosses the long block.
 */
export const cityHall: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) addLongBlock(builder, frame);
  else addWing(builder, frame);
};

function addLongBlock(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  const { x, z, length, depth, footY, height } = LONG_BLOCK;
  builder.prism('warmConcrete', ring, 0, 6.5); // the base
  builder.block('limestone', 0.186 * w, 1.1, 0.157 * d, 0, 0, 0.435 * d);
  // The foot at 6.4 is sunk 0.1 into the base, which ends at 6.5, so no gap shows between them.
  builder.block('warmWhite', length, height, depth, x, footY, z);
  builder.block('limestone', length, 0.82, depth, x, footY + height, z);
  addRoofSkylight(builder);
  // The end walls lie at −0.35 ± 100, that is at −100.35 and 99.65. The thin panes straddle these
  // planes so that part of their thickness shows outside. They don't follow a change of x or
  // length.
  for (const endX of [-100.3, 99.65]) builder.block('darkGlass', 0.28, 9.9, 11.5, endX, 28.2, z);
}

/** Adds the skylight along the long block's roof, with bars across and along it. */
function addRoofSkylight(builder: LandmarkShapeBuilder): void {
  const { x, z } = LONG_BLOCK;
  const [length, depth, barY] = [175, 12.9, 42.1];
  builder.block('paleGlass', length, 0.7, depth, x, 41.42, z);
  // The outermost bars lie 3.61 × 24 = 86.64 from the middle, just inside the glass, whose half
  // length is 87.5.
  for (const k of rangeInclusive(-24, 24, 1)) builder.block('silver', 0.2, 0.2, 13, x + 3.61 * k, barY, z, AS_DETAIL);
  // The outer two bars lie 6.49 to either side of z = −5, at the edges of the 12.9 deep glass.
  // They are absolute positions and must move with LONG_BLOCK.z.
  for (const barZ of [-11.49, -5, 1.49]) builder.block('silver', length, 0.24, 0.2, x, barY, barZ, AS_DETAIL);
}

function addWing(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('warmWhite', ring, 6.4, 37.1);
  builder.prism('stone', scaleRing(ring, 0.987), 43.45, 1.22);
  builder.prism('warmConcrete', scaleRing(ring, 0.83, 0.78), 44.67, 1.75);
  // The tenth band starts at 8.4 + 3.35 × 9 = 38.55 and ends at 40.5, which leaves room for the
  // trim at 41.9.
  for (const k of indices(10))
    addWindowBand(builder, ring, 8.4 + 3.35 * k, 1.95, { bay: 3.5, opening: 0.7, glass: 'darkGlass' });
  for (const y of [7.1, 41.9]) builder.prism('limestone', scaleRing(ring, 1.004), y, 0.37, [], AS_DETAIL);
  const doorZ = 0.465 * d;
  builder.block('darkGlass', 0.36 * w, 6, 1.7, 0, 0.75, doorZ);
  builder.block('warmWhite', 0.43 * w, 1.05, 4.3, 0, 6.25, doorZ + 1.3); // its canopy
  // The columns end at 0.78 + 5.55 = 6.33, a little inside the canopy, whose underside is at 6.25.
  for (const k of rangeInclusive(-2, 2, 1))
    builder.block('limestone', 0.64, 5.55, 0.65, 0.085 * k * w, 0.78, doorZ + 0.9, AS_DETAIL);
}

export const cityCouncil: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  builder.prism('warmConcrete', ring, 0, 7.9);
  const tower = rectRing(0.68 * w, 0.6 * d, 0, -0.155 * d);
  builder.prism('warmWhite', tower, 7.8, 29.7);
  for (const k of indices(9)) addWindowBand(builder, tower, 9.3 + 3.2 * k, 1.82, { bay: 3.8, glass: 'paleGlass' });
  builder.prism('stone', scaleRing(tower, 0.98), 37.5, 0.9);

  // The oval reaches back to −0.037 d while the tower's front is at 0.145 d, so the two volumes
  // overlap on purpose-fit shares; shrinking either depth can pull them apart.
  const councilChamber = shiftRing(ellipseRing(0.82 * w, 0.52 * d), 0, 0.223 * d);
  const chamberRoof = shiftRing(ellipseRing(0.85 * w, 0.537 * d), 0, 0.223 * d);
  builder.prism('limestone', councilChamber, 3.3, 13);
  builder.prism('warmWhite', chamberRoof, 15.7, 1.2);
  addWindowBand(builder, councilChamber, 4.2, 4.5, { bay: 3, opening: 0.94, glass: 'darkGlass' });
  builder.block('silver', 0.45 * w, 0.74, 2.9, 0, 7.2, 0.46 * d);
  for (const k of rangeInclusive(-3, 3, 1)) builder.cylinder('limestone', 0.43, 5.4, 0.056 * k * w, 1.6, 0.445 * d);
  builder.block('stone', 0.54 * w, 0.9, 5.1, 0, 0.13, 0.452 * d);
};

/** The site's first outline is the two plazas with the street between them, the others are their pools. */
export const civicSquare: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) addPlazas(builder, frame);
  else addPool(builder, frame.ring);
};

function addPool(builder: LandmarkShapeBuilder, ring: Ring): void {
  builder.prism('darkStone', ring, 0.22, 0.18);
  // The smaller outline leaves a rim of dark stone visible. The water starts at 0.4, exactly where
  // the stone ends.
  builder.prism('pool', scaleRing(ring, 0.955), 0.4, 0.04);
}

function addPlazas(builder: LandmarkShapeBuilder, frame: FootprintFrame): void {
  builder.prism('warmConcrete', frame.ring, 0.01, 0.025);
  // With paving 0.34 d deep, the plazas end at −0.08 d and start again at 0.085 d, which keeps the
  // street between them free.
  for (const z of [-0.25 * frame.depth, 0.255 * frame.depth]) {
    addPaving(builder, frame, z);
    for (const x of [-0.365 * frame.width, 0.365 * frame.width]) addTreeBed(builder, frame, x, z);
  }
}

/** Adds the paving of a plaza, with joints along and across it. */
function addPaving(builder: LandmarkShapeBuilder, { width: w, depth: d }: FootprintFrame, z: number): void {
  // The joints start at 0.23, the top of the paving (0.203 + 0.027), so they show as strips 0.013
  // high.
  const [jointWidth, jointHeight, jointY] = [0.2, 0.013, 0.23];
  builder.block('limestone', 0.59 * w, 0.027, 0.34 * d, 0, 0.203, z);
  for (const k of rangeInclusive(-5, 5, 1))
    builder.block('stone', jointWidth, jointHeight, 0.34 * d, 0.049 * k * w, jointY, z, AS_DETAIL);
  for (const k of rangeInclusive(-7, 7, 1))
    builder.block('stone', 0.59 * w, jointHeight, jointWidth, 0, jointY, z + 0.022 * k * d, AS_DETAIL);
}

function addTreeBed(builder: LandmarkShapeBuilder, { width: w, depth: d }: FootprintFrame, x: number, z: number): void {
  builder.block('lawn', 0.105 * w, 0.16, 0.28 * d, x, 0.21, z);
  for (const k of rangeInclusive(-3, 3, 1)) {
    // The outer trees stand 0.117 d from the bed's middle, inside its half depth of 0.14 d.
    const treeZ = z + 0.039 * k * d;
    builder.cylinder('darkStone', 0.17, 3.9, x, 0.37, treeZ);
    builder.sphere('lawn', 4.9, 4.5, 4.7, x, 4.5, treeZ);
  }
}
