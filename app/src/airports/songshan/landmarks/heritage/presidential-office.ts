/*
 * Builds an office building in two parts, chosen by the outline's index: a main block with
 * courtyards and a porch, and a tower of stacked blocks under a hip roof. Heights are fixed,
 * widths follow the frame.
 */
import { boundsCentre, scaleAbout } from '../../../../core/plan';
import {
  AS_BODY,
  AS_DETAIL,
  addHipRoof,
  addWindowRows,
  type FootprintFrame,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  scaleRing,
} from '../kit';

/** The site's first outline is the main building, its second the tower. */
export const presidentialOffice: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) addMainBuilding(builder, frame);
  else addTower(builder, frame);
};

function addMainBuilding(builder: LandmarkShapeBuilder, { ring, holes, width: w, depth: d }: FootprintFrame): void {
  builder.prism('brick', ring, 0, 23.5, holes);
  // The holes shrink while the outline grows, so that the stone courses project into the courtyards, too.
  const courtyards = holes.map((hole) => scaleAbout(hole, boundsCentre(hole), 0.99));
  for (const y of [2.8, 7.5, 12.7, 17.6, 23.25])
    builder.prism('limestone', scaleRing(ring, 1.005), y, 0.46, courtyards);
  // The brick ends at 23.5 and this parapet starts at 23.7. The top stone course, from 23.25 to
  // 23.71, closes the gap.
  builder.prism('darkStone', ring, 23.7, 1.4, holes);
  // Sills at 4, 8.75, 13.5 and 18.25 keep the window rows starting above the stone courses.
  const [sillY, storeys, storeyM] = [4, 4, 4.75];
  addWindowRows(builder, 0.95 * w, 0.955 * d, sillY, storeys, storeyM, { count: 26 });
  addPorch(builder, 0.15 * w, 0.5 * d);
}

function addPorch(builder: LandmarkShapeBuilder, width: number, z: number): void {
  builder.block('stone', width + 1.4, 0.65, 5.5, 0, 0.1, z);
  for (const share of [-0.44, -0.16, 0.16, 0.44]) {
    builder.cylinder('limestone', 0.65, 4.7, share * width, 0.75, z + 1.85, AS_BODY);
    builder.block('limestone', 1.65, 0.5, 1.65, share * width, 5.28, z + 1.85, AS_DETAIL); // its capital
  }
  builder.block('limestone', width + 1.5, 0.95, 5.6, 0, 5.75, z);
}

function addTower(builder: LandmarkShapeBuilder, { width: w, depth: d }: FootprintFrame): void {
  // The frame's size is that of the upper shaft, so the lower blocks are wider than the outline.
  builder.block('brick', 1.38 * w, 38, 1.33 * d, 0, 0, 0);
  builder.block('limestone', 1.22 * w, 2.1, 1.17 * d, 0, 38, 0);
  builder.block('brick', w, 14.2, d, 0, 40.1, 0);
  const [sillY, storeys, storeyM] = [41, 3, 3.6];
  addWindowRows(builder, w, d, sillY, storeys, storeyM, { count: 3, arch: true });
  // The roof starts 0.05 below the shaft's top, 40.1 + 14.2 = 54.3, so no gap shows.
  addHipRoof(builder, 'greenTile', 1.13 * w, 1.14 * d, 54.25, 5.6, { ridge: 0.22 });
}
