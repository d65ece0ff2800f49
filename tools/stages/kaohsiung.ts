/*
 * Assembles the whole Kaohsiung airport in a fixed order and returns it with the chosen cameras.
 * Every step after the build works on the same model object, so each one sees what the earlier
 * ones left there. Facades come first, then the merging of meshes, then the surroundings and the
 * lighting, and the switch to day or night comes last.
 */
import { addKaohsiungAirportLighting } from '../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../app/src/airports/kaohsiung/build-kaohsiung';
import { mergeKaohsiungMeshesInSlices } from '../../app/src/airports/kaohsiung/draw-together';
import { attachKaohsiungSurroundings } from '../../app/src/airports/kaohsiung/surroundings/surroundings';
import { finishNow } from '../../app/src/scene/blocks/geometry/sliced-build';
import { applyFacilityFacades } from '../../app/src/scene/render/facility-facades';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// Kaohsiung's airport without its city. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=tower,hangar`: only some of the views below
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres
// - `--night`

const VIEWS: Record<string, Omit<StageView, 'name'>> = {
  tower: { position: [-770, 55, -400], target: [-849, 30, -494] },
  hangar: { position: [-1300, 35, 320], target: [-1394, 6, 466] },
  nasc: { position: [-1440, 35, 170], target: [-1560, 8, 255] },
  worksite: { position: [-390, 35, 850], target: [-313, 12, 765] },
  road: { position: [-730, 26, 770], target: [-900, 8, 660] },
  domestic: { position: [-680, 24, 770], target: [-580, 3, 712] },
  bridge: { position: [-815, 12, 462], target: [-843, 4, 430] },
  'car-park': { position: [-1120, 50, 800], target: [-1030, 0, 710] },
  landside: { position: [-830, 900, 701], target: [-830, 0, 700] },
};

export default async function kaohsiungStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const data = await (await fetch('/build/packages/RCKH/airport.json')).json();
  const model = buildKaohsiung(data);
  applyFacilityFacades(model, data);
  // The merge is written to run in slices, and `finishNow` runs them all before going on. The
  // surroundings are attached after it, so they are not part of this merge.
  finishNow(mergeKaohsiungMeshesInSlices(model));
  attachKaohsiungSurroundings(model, data);
  addKaohsiungAirportLighting(model, data);
  model.night(night);
  // The `landside` camera stands 900 m up and only 1 m off its target in z. That small offset
  // keeps it from looking exactly straight down, where the up direction of the picture would be
  // undefined.
  const views = chooseViews(query, VIEWS);
  return { object: model.root, views, shadowReach: 500 };
}
