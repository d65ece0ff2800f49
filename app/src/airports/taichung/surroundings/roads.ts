/*
 * Applies Taichung's settings to the shared builder for mapped roads and supplies the step that
 * turns the pavement and paint of a tile into meshes. The caller provides the roads, the height
 * function and the paving material; the material of the markings is created here once and serves
 * all tiles.
 */
import type { Material, Object3D } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import {
  buildMappedRoadsInSlices,
  type MappedRoadOptions,
  type MappedRoadSettings,
} from '../../../scene/blocks/roads/mapped-roads';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { facts } from '../facts';
import { createPlainMaterial } from '../site';
import { addMergedMesh } from './draping';

const LOOK: MappedRoadSettings = {
  tileM: 1000,
  maxSegmentM: 20,
  ramp: facts.roads,
  dashes: { minRoadWidthM: 10, minSegmentM: 8, startM: 0 },
  hasSolidBridges: false,
  piers: { name: 'Estimated supports under mapped bridges', color: 0xa2a9a6, widthM: 0.8, firstM: 40, everyM: 60 },
};
const MARKINGS_VISIBLE_WITHIN_M = 1500;

/** Draws the public roads on the terrain, with one mesh for each square kilometre. */
export function* buildTaichungRoadsInSlices(
  group: Object3D,
  { material, ...roads }: Omit<MappedRoadOptions, 'settings' | 'pave'> & { material: Material },
): SlicedBuild<void> {
  const markings = createPlainMaterial(0xd9d9cf, 0.95);
  yield* buildMappedRoadsInSlices(group, {
    ...roads,
    settings: LOOK,
    // A tile may have no paint, in which case there is no marking mesh to hide at a distance. The
    // pavement mesh is returned to the road builder.
    pave(pavement, paint, tile) {
      const lines = addMergedMesh(group, paint, markings, `Mapped Taichung road markings ${tile}`);
      if (lines) hideBeyond(MARKINGS_VISIBLE_WITHIN_M, lines);
      return addMergedMesh(group, pavement, material, `Mapped Taichung road tile ${tile}`);
    },
  });
}
