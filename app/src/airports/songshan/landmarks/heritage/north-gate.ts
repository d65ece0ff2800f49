/*
 * Builds a gate from the ground up: a stone storey pierced by an arched passage, a brick storey
 * sunk slightly into it, and a hip roof. One loop dresses the two long fronts by mirroring z.
 */
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { AS_BODY, AS_DETAIL, addDisc, addHipRoof, edgeFrame, type LandmarkModel } from '../kit';

export const beimen: LandmarkModel = (builder, { width: w, depth: d }) => {
  builder.arch('darkStone', w, 5.9, d, 0, 0, 0, 0.26 * w, 4.1, AS_BODY);
  builder.block('brick', 0.84 * w, 5.4, 0.87 * d, 0, 5.85, 0);
  for (const side of BOTH_SIDES) {
    builder.arch('limestone', 0.43 * w, 4.8, 0.27, 0, 0, 0.506 * side * d, 0.27 * w, 4.15);
    builder.block('stone', 0.255 * w, 0.48, 0.25, 0, 4.46, 0.524 * side * d, AS_DETAIL);
    builder.block('limestone', 0.77 * w, 0.26, 0.27, 0, 5.56, 0.5 * side * d, AS_DETAIL);
    const z = 0.441 * side * d;
    for (const x of [-0.19 * w, 0.19 * w]) builder.block('shade', 0.65, 1.05, 0.14, x, 8.56, z, AS_DETAIL);
    // Swapping the ends along with `side` turns the frame round, so the disc faces outwards on
    // both fronts.
    addDisc(builder, 'shade', edgeFrame([side, z], [-side, z]), 9.1, 0.58, 0);
  }
  addHipRoof(builder, 'tile', 1.13 * w, 1.25 * d, 10.95, 3, { ridge: 0.65, trim: 'stone' });
};
