/*
 * Both temples share one plan: a base with two side buildings, then halls placed one behind the
 * other along z, the front one at the largest z. Sizes and positions are shares of the frame's
 * width and depth, while heights are fixed in metres. A hall's options choose between a single
 * roof and a double one with ornaments, and this choice also changes the wall height and the
 * column material.
 */
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { addColonnade, addHipRoof, type FootprintFrame, type LandmarkModel, type LandmarkShapeBuilder } from '../kit';

export const longshan: LandmarkModel = (builder, frame) => {
  const { width: w, depth: d } = frame;
  addBaseAndSideBuildings(builder, frame);
  // The platforms of the three halls cover 0.16 to 0.38, −0.265 to 0.025 and −0.46 to −0.28 of the
  // depth, so they don't touch. Changing a depth or z here can close the narrow gap between the
  // last two.
  addTempleHall(builder, { width: 0.82 * w, depth: 0.22 * d, z: 0.27 * d, columns: 6, hasUpperRoof: true });
  addTempleHall(builder, { width: 0.69 * w, depth: 0.29 * d, z: -0.12 * d, columns: 8, hasUpperRoof: true });
  addTempleHall(builder, { width: 0.76 * w, depth: 0.18 * d, z: -0.37 * d, columns: 6, hasUpperRoof: true });
};

export const xingtian: LandmarkModel = (builder, frame) => {
  const { width: w, depth: d } = frame;
  addBaseAndSideBuildings(builder, frame);
  addTempleHall(builder, { width: 0.82 * w, depth: 0.22 * d, z: 0.27 * d, columns: 10 });
  addTempleHall(builder, { width: 0.69 * w, depth: 0.29 * d, z: -0.12 * d, columns: 8 });
};

function addBaseAndSideBuildings(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('limestone', ring, 0, 0.35);
  for (const x of [-0.38 * w, 0.38 * w]) {
    // The walls end at 4.4 m and the roof starts at 4.3 m, so no gap shows under the eaves.
    builder.block('brick', 0.12 * w, 4, 0.43 * d, x, 0.4, -0.045 * d);
    addHipRoof(builder, 'vermilion', 0.15 * w, 0.44 * d, 4.3, 1.7, { ridge: 0.35, x, z: -0.045 * d });
  }
}

type TempleHall = { width: number; depth: number; z: number; columns: number; hasUpperRoof?: boolean };

function addTempleHall(
  builder: LandmarkShapeBuilder,
  { width, depth, z, columns, hasUpperRoof = false }: TempleHall,
): void {
  builder.block('stone', width, 0.65, depth, 0, 0, z);
  // The walls reach from −0.4 to 0.25 of the hall's depth around z. The front quarter of the
  // platform stays free for the colonnade.
  builder.block('red', 0.9 * width, hasUpperRoof ? 4.8 : 5.15, 0.65 * depth, 0, 0.7, z - 0.075 * depth);
  addColonnade(builder, {
    width: 0.94 * width,
    height: 4.3,
    z: z + 0.44 * depth,
    y: 0.62,
    depth: 0.22 * depth,
    count: columns,
    material: hasUpperRoof ? 'darkStone' : 'stone',
  });
  if (!hasUpperRoof) {
    addHipRoof(builder, 'vermilion', 1.06 * width, depth, 5.8, 2.9, { ridge: 0.73, z, trim: 'red' });
    return;
  }
  addHipRoof(builder, 'amber', 1.06 * width, depth, 5.8, 3.45, { ridge: 0.73, z, trim: 'greenTile' });
  // The lower roof peaks at 5.8 + 3.45 = 9.25 m. The upper one starts 0.85 m below that, so it
  // seems to grow out of it.
  addHipRoof(builder, 'amber', 0.66 * width, 0.62 * depth, 8.4, 2.35, { ridge: 0.67, z, trim: 'red' });
  for (const side of BOTH_SIDES) {
    // `side` mirrors the ornament. Each bar rises outwards from just above the upper roof, whose
    // top is at 8.4 + 2.35 = 10.75 m.
    builder.bar('gold', [0.15 * side * width, 10.95, z + 0.2], [0.29 * side * width, 11.55, z + 0.2], 0.3);
    builder.sphere('greenTile', 0.8, 0.8, 0.8, 0.21 * side * width, 11.15, z);
  }
}
