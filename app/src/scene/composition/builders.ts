import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { SceneModel } from '../contracts/scene-model';
import type { SceneInputs } from '../start/scene-inputs';

/**
 * Returns a function that builds the airport in time slices. On a phone that takes seconds, in which the loading screen
 * must stay animated.
 */
export function createModelBuilder(inputs: SceneInputs): () => Promise<SceneModel> {
  return async () => {
    const startedAt = performance.now();
    const modelBuild = await inputs.airportDefinition.loadModelBuild(inputs);
    const model = await finishInSlices(modelBuild);
    performance.measure('build the airport', { start: startedAt }); // read by tools/page-meter.ts
    return model;
  };
}
