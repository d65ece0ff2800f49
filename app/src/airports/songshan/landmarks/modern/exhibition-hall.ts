/*
 * Draws a hall with a rectangular atrium under a curved glass vault, a row of front windows and an
 * entrance with an oval canopy. The first outline gets all of this, any later one only a low roof
 * that begins at the hall's roof height. The atrium rectangle is cut as a hole out of the walls
 * and the roof layers, and the vault is then built over the same rectangle, so both must keep
 * using ATRIUM. The vault is one grid of points that serves the glass, the end walls and the frame
 * alike.
 */
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import {
  addTileJoints,
  addWindowBand,
  ellipseRing,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  rectRing,
  scaleRing,
  shiftRing,
} from '../kit';

// Sizes in metres. Most landmarks are scaled to their site's outline. Here the outline was drawn to fit these sizes.
const ROOF_M = 25.4;
const ATRIUM = { x: 22, width: 69, depth: 81, wallTopM: 26.2 };
/**
 * The foot lies just below 26.52, the top of the frame around the atrium, so that frame closes the
 * long sides. Keep `panesAcross` even, or no column falls on the ridge.
 */
const VAULT = { footM: 26.5, riseM: 6.1, panesAcross: 28, panesAlong: 32 };
const CANOPY = { width: 36, depth: 24, undersideY: 5.45, slabM: 1.1 };
const GREEN_ROOF: Ring = [
  [-54, -32],
  [-24, -65],
  [75, -65],
  [75, 67],
  [-54, 67],
];
/**
 * These are separate window positions as x and z, not an outline, so their order doesn't matter.
 */
const SIDE_WINDOWS: Ring = [
  [-68, 41],
  [-68, 9],
  [101, -33],
  [104, 4],
  [103, 40],
];

/** The site's first outline is the hall around its atrium, the second the roof of its annex. */
export const twtcOne: LandmarkModel = (builder, { ring, depth }, outlineIndex) => {
  if (outlineIndex > 0) {
    builder.prism('pinkStone', ring, ROOF_M, 1.05);
    builder.prism('roofSteel', scaleRing(ring, 0.97), 26.2, 0.7);
    return;
  }
  const atrium = rectRing(ATRIUM.width, ATRIUM.depth, ATRIUM.x);
  builder.prism('pinkStone', ring, 0, ROOF_M, [atrium]);
  builder.prism('oxidizedRoof', GREEN_ROOF, ROOF_M, 0.46, [atrium]);
  builder.prism('skylightFrame', rectRing(70.2, 82.2, ATRIUM.x), 25.85, 0.67, [atrium]);
  builder.prism('darkStone', atrium, 0.22, 0.24);
  addVault(builder);
  // The hole is 0.1 smaller than the atrium on each side, so the trim also shows as a plinth along
  // the atrium's inner walls.
  builder.prism('roseTrim', scaleRing(ring, 1.001), 0, 1.1, [
    rectRing(ATRIUM.width - 0.2, ATRIUM.depth - 0.2, ATRIUM.x),
  ]);
  addTileJoints(builder, ring, ROOF_M);
  addFront(builder, 0.446 * depth);
  for (const [x, z] of SIDE_WINDOWS) builder.block('darkGlass', 0.43, 5.6, 12, x, 0.72, z);
};

function addVault(builder: LandmarkShapeBuilder): void {
  const { footM, riseM, panesAcross, panesAlong } = VAULT;
  const arches = indices(panesAlong + 1).map((row) =>
    indices(panesAcross + 1).map((column): Point => {
      // The height follows a parabola: column 0 gives −1 and the foot at 26.5, column 7 gives −0.5
      // and 31.075, column 14 gives 0 and the ridge at 32.6.
      const acrossShare = (2 * column) / panesAcross - 1; // −1 and 1 at the sides
      return [
        ATRIUM.x + (acrossShare * ATRIUM.width) / 2,
        footM + riseM * (1 - acrossShare ** 2),
        ATRIUM.depth * (row / panesAlong - 0.5),
      ];
    }),
  );
  const [firstArch, lastArch] = [arches[0], arches[panesAlong]];
  builder.sheet('atriumGlass', arches);
  // The vault is open at both ends. Each end is filled by a sheet from the top of the atrium wall
  // up to the arch, with matching points in both rows.
  for (const arch of [firstArch, lastArch]) {
    const foot = arch.map(([x, , z]): Point => [x, ATRIUM.wallTopM, z]);
    builder.sheet('atriumGlass', [foot, arch]);
  }
  for (const column of indices(panesAcross + 1)) {
    // Of the columns 0 to 28, the thick bars are 0, 14 and 28: the two sides and the ridge.
    const isMain = column % (panesAcross / 2) === 0;
    builder.bar('skylightFrame', firstArch[column], lastArch[column], isMain ? 0.39 : 0.105, !isMain);
  }
  for (const [row, arch] of arches.entries()) {
    const isMain = row % 8 === 0;
    builder.rail('skylightFrame', arch, isMain ? 0.28 : 0.095, !isMain);
  }
}

function addFront(builder: LandmarkShapeBuilder, frontZ: number): void {
  builder.block('oxidizedRoof', 146, 0.24, 17, 16, ROOF_M, 76.5);
  builder.block('limestone', 146, 0.4, 0.42, 16, 25.52, 85);
  for (const x of [-48, -23, 43, 73]) {
    builder.block('darkGlass', 12, 4.5, 0.38, x, 0.75, frontZ);
    builder.block('glass', 4.7, 5.5, 0.31, x, 12.3, frontZ);
  }
  const entranceX = 16.9;
  const entranceHall = rectRing(31, 4.8, entranceX, frontZ + 6.4);
  builder.prism('darkGlass', entranceHall, 0.12, 16.4);
  addWindowBand(builder, entranceHall, 0.9, 15.3, { bay: 2.7, opening: 0.95 });
  addOvalCanopy(builder, entranceX, frontZ + 9);
}

/** Adds the oval canopy over the entrance: a slab on four columns, with a thin edge on top. */
function addOvalCanopy(builder: LandmarkShapeBuilder, x: number, z: number): void {
  const { width, depth, undersideY, slabM } = CANOPY;
  const createOval = (extraWidth: number) => shiftRing(ellipseRing(width + extraWidth, depth + extraWidth), x, z);
  builder.prism('pinkStone', createOval(0), undersideY, slabM);
  builder.prism('roseTrim', createOval(0.2), 6.49, 0.18);
  // The outer columns stand 12.6 to the side and 6.48 to the front, still under the oval, because
  // (12.6 / 18)² + (6.48 / 12)² is about 0.78 and so below 1.
  for (const share of [-0.35, -0.17, 0.17, 0.35])
    builder.cylinder('pinkStone', 0.59, undersideY, x + share * width, 0.04, z + 0.27 * depth);
}
