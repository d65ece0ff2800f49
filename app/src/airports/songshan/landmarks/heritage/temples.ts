import { BOTH_SIDES } from '../../build-tools';
import { addColonnade, addHipRoof, type FootprintFrame, type LandmarkModel, type LandmarkShapeBuilder } from '../kit';

export const longshan: LandmarkModel = (builder, frame) => {
  const { width: w, depth: d } = frame;
  addCourtyard(builder, frame);
  addTempleHall(builder, 0.82 * w, 0.22 * d, 0, 0.27 * d, true, 6);
  addTempleHall(builder, 0.69 * w, 0.29 * d, 0, -0.12 * d, true, 8);
  addTempleHall(builder, 0.76 * w, 0.18 * d, 0, -0.37 * d, true, 6);
};

export const xingtian: LandmarkModel = (builder, frame) => {
  const { width: w, depth: d } = frame;
  addCourtyard(builder, frame);
  addTempleHall(builder, 0.82 * w, 0.22 * d, 0, 0.27 * d, false, 10);
  addTempleHall(builder, 0.69 * w, 0.29 * d, 0, -0.12 * d, false, 8);
};

function addCourtyard(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('limestone', ring, 0, 0.35);
  for (const x of [-0.38 * w, 0.38 * w]) {
    builder.block('brick', 0.12 * w, 4, 0.43 * d, x, 0.4, -0.045 * d);
    addHipRoof(builder, 'vermilion', 0.15 * w, 0.44 * d, 4.3, 1.7, { ridge: 0.35, x, z: -0.045 * d });
  }
}

/** Adds a temple hall. A `double` hall has a second roof above the first. */
function addTempleHall(
  builder: LandmarkShapeBuilder,
  width: number,
  depth: number,
  x: number,
  z: number,
  double: boolean,
  columns: number,
): void {
  builder.block('stone', width, 0.65, depth, x, 0, z);
  builder.block('red', 0.9 * width, double ? 4.8 : 5.15, 0.65 * depth, x, 0.7, z - 0.075 * depth);
  addColonnade(builder, {
    width: 0.94 * width,
    height: 4.3,
    x,
    z: z + 0.44 * depth,
    y: 0.62,
    depth: 0.22 * depth,
    count: columns,
    material: double ? 'darkStone' : 'stone',
  });
  addHipRoof(builder, double ? 'amber' : 'vermilion', 1.06 * width, depth, 5.8, double ? 3.45 : 2.9, {
    ridge: 0.73,
    x,
    z,
    trim: double ? 'greenTile' : 'red',
  });
  if (!double) return;
  addHipRoof(builder, 'amber', 0.66 * width, 0.62 * depth, 8.4, 2.35, { ridge: 0.67, x, z, trim: 'red' });
  for (const side of BOTH_SIDES) {
    builder.bar('gold', [x + 0.15 * side * width, 10.95, z + 0.2], [x + 0.29 * side * width, 11.55, z + 0.2], 0.3);
    builder.sphere('greenTile', 0.8, 0.8, 0.8, x + 0.21 * side * width, 11.15, z);
  }
}
