import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { SceneModel } from '../contracts/scene-model';
import type { SceneInputs } from '../start/scene-inputs';

/** The airport's builder, run in slices: a build takes seconds on a phone, during which the loading screen moves on. */
export function chooseBuilder(inputs: SceneInputs): () => Promise<SceneModel> {
  return async () => {
    const start = performance.now();
    const model = await finishInSlices(await inputs.traits.loadModelBuild(inputs));
    performance.measure('build the airport', { start }); // the bench keeps it in view
    return model;
  };
}
