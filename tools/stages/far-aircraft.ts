import { Group, PerspectiveCamera } from 'three';
import { updateAircraftLights } from '../../app/src/aircraft/aircraft-lights';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { createVisualLodManager } from '../../app/src/aircraft/visual-lod';
import { renderProfileFor } from '../../app/src/scene/contracts/render-profile';
import type { StageScene } from '../model-picture/page';

// Aircraft in full detail, and beside each the coarse mesh that takes its place when it is small on the screen.
const TYPES = 'A321,B77W,AT76';
const APART_M = 75;
const UPDATES = 200;

export default function farAircraftStage({ query, night }: { query: URLSearchParams; night: boolean }): StageScene {
  const object = new Group();
  const simplified = new Group();
  (query.get('types') ?? TYPES).split(',').forEach((type, i) => {
    for (const [side, parent] of [object, simplified].entries()) {
      const model = buildAircraftModel(type);
      model.position.set(side * APART_M, model.userData.profile.cg, i * APART_M);
      updateAircraftLights(model, { night });
      parent.add(model);
    }
  });
  const camera = new PerspectiveCamera();
  camera.position.set(0, 0, 50_000);
  camera.updateMatrixWorld();
  const profile = renderProfileFor('auto');
  const lod = createVisualLodManager({ root: simplified, camera, profile: () => profile });
  for (let update = 0; update < UPDATES; update++) lod.update(update * 500);
  object.add(simplified);
  return {
    object,
    views: [
      { name: 'close', position: [-40, 60, 230], target: [APART_M / 2, 0, APART_M] },
      { name: 'far', position: [-250, 300, 700], target: [APART_M / 2, 0, APART_M], fov: 45 },
    ],
  };
}
