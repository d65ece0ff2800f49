/*
 * Models two museums from proportions of the site's width and depth, so that the plan scales with
 * the mapped outline while heights are fixed in metres. Both start with a prism of that outline
 * and stack blocks on it, each resting on the height where the one below ends.
 */
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  AS_DETAIL,
  addColonnade,
  addStepFlight,
  addWindowRows,
  closedRow,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  rectRing,
  ringAtHeight,
} from '../kit';

/** The Fine Arts Museum: white tubes stacked crosswise, each glazed at both ends. */
export const fineArts: LandmarkModel = (builder, { ring, holes, width: w, depth: d }) => {
  builder.prism('white', ring, 0, 9, holes);
  const mullions = [-0.25, 0, 0.25];
  for (const z of [-0.22 * d, 0, 0.22 * d]) {
    builder.block('white', 0.84 * w, 5.1, 0.12 * d, 0, 9, z);
    // The tube ends at 0.42 of the width. The extra 0.04 lets the pane, 0.12 thick, stand out by
    // 0.1 instead of vanishing in the wall.
    for (const x of BOTH_SIDES.map((end) => end * (0.42 * w + 0.04))) {
      builder.block('darkGlass', 0.12, 3.5, 0.085 * d, x, 9.8, z);
      for (const share of mullions) builder.block('silver', 0.24, 3.5, 0.16, x, 9.8, z + share * 0.085 * d, AS_DETAIL);
    }
  }
  for (const x of [-0.22 * w, 0.22 * w]) {
    // The upper tubes run along z and rest on the lower ones, whose top is at 9 + 5.1 = 14.1.
    builder.block('white', 0.2 * w, 6.3, 0.78 * d, x, 14.1, 0);
    for (const z of BOTH_SIDES.map((end) => end * (0.39 * d + 0.04))) {
      builder.block('glass', 0.16 * w, 4.3, 0.12, x, 15, z);
      for (const share of mullions) builder.block('silver', 0.16, 4.3, 0.24, x + share * 0.16 * w, 15, z, AS_DETAIL);
    }
  }
  builder.block('darkGlass', 0.34 * w, 13.6, 0.12 * d, 0, 2, 0.31 * d);
  builder.block('white', 0.45 * w, 1.05, 0.19 * d, 0, 15.2, 0.365 * d);
};

export const palaceMuseum: LandmarkModel = (builder, { ring, width: w, depth: d }) => {
  builder.prism('stone', ring, 0, 4);
  builder.block('warmWhite', 0.88 * w, 20.8, 0.76 * d, 0, 4, -0.03 * d);
  addColonnade(builder, { width: 0.46 * w, height: 8.3, z: 0.389 * d, y: 4.2, depth: 0.08 * d, count: 8 });
  addStepFlight(builder, 0.38 * w, 0.16 * d, 4.2, 18, 0.37 * d);
  addGreenRoof(builder, 0.9 * w, 0.79 * d, [0, 24.8, -0.03 * d], 4);

  // The pavilions stand on top of the main roof, which starts at 24.8 and is 4 high. A change to
  // either number has to be carried over to `y`.
  const [y, z, depth] = [28.8, -0.025 * d, 0.25 * d];
  const middlePavilion = { x: 0, width: 0.26 * w, height: 5.6, windows: 7, roofHeight: 3.5 };
  const sidePavilion = { width: 0.16 * w, height: 3.65, windows: 5, roofHeight: 2.5 };
  const pavilions = [{ ...sidePavilion, x: -0.272 * w }, middlePavilion, { ...sidePavilion, x: 0.272 * w }];
  for (const { x, width, height, windows, roofHeight } of pavilions) {
    builder.block('warmWhite', width, height, depth, x, y, z);
    addWindowRows(builder, width, depth, 29.5, 1, 0.9 * height, { count: windows, x, z });
    addGreenRoof(builder, 1.12 * width, 1.19 * depth, [x, y + height, z], roofHeight);
  }
};

function addGreenRoof(
  builder: LandmarkShapeBuilder,
  width: number,
  depth: number,
  [x, y, z]: Point,
  height: number,
): void {
  const eaves = ringAtHeight(rectRing(width, depth, x, z), y);
  // The top is drawn in more in depth than in width, which leaves a long, flat ridge area for the
  // stone cap.
  const top = ringAtHeight(rectRing(0.77 * width, 0.55 * depth, x, z), y + height);
  builder.loft('greenTile', [eaves, top]);
  builder.cap('stone', top);
  // The reversed order of corners turns this cap to face down, closing the roof from below.
  builder.cap('greenTile', eaves.toReversed());
  // Both rings list their corners in the same order, so equal indices join each eaves corner to
  // the one above it.
  for (const corner of indices(4)) builder.bar('gold', eaves[corner], top[corner], 0.45);
  builder.rail('gold', closedRow(top), 0.36);
}
