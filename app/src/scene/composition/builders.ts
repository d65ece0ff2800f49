import type { SceneBuilderName } from '../../core/capabilities';
import { finishInSlices } from '../blocks/geometry/build-steps';
import { requireProvider } from '../contracts/providers';
import type { AirportSceneData } from '../contracts/scene-data';
import type { SceneModel } from '../contracts/scene-model';
import type { SceneInputs } from '../start/scene-inputs';

type AnyBuilder = (data: AirportSceneData, options?: object) => SceneModel | Promise<SceneModel>;

/**
 * Throws the sentence for the page when the airport's scene cannot be built. A page loads only its own builder, and
 * runs it in slices: a build takes seconds on a phone, during which the loading screen moves on.
 */
export function chooseBuilder(inputs: SceneInputs): () => Promise<SceneModel> {
  const builders: Record<SceneBuilderName, AnyBuilder | undefined> = {
    async taoyuan(data) {
      const { buildTaoyuanSteps } = await import('../../airports/taoyuan/build-taoyuan');
      return finishInSlices(buildTaoyuanSteps(data));
    },
    async songshan(data, options) {
      const { buildSongshanSteps } = await import('../../airports/songshan/build-songshan');
      return finishInSlices(buildSongshanSteps(data, options));
    },
    async kaohsiung(data, options) {
      const { buildKaohsiungSteps } = await import('../../airports/kaohsiung/build-kaohsiung');
      return finishInSlices(buildKaohsiungSteps(data, options));
    },
    taichung:
      inputs.taichung && ((data, options) => finishInSlices(inputs.taichung!.buildTaichungSteps(data, options))),
  };
  const build = requireProvider(inputs.capabilities.scene_builder, builders, '機場建模器');
  return async () => {
    const start = performance.now();
    const model = await build(inputs.data, builderOptions(inputs));
    performance.measure('build the airport', { start }); // the bench keeps it in view
    return model;
  };
}

function builderOptions({ airport, songshan, taichung, metroData }: SceneInputs): object | undefined {
  if (taichung?.surroundings) return { surroundings: taichung.surroundings };
  if (airport === 'RCKH') return { metroEntrances: metroData.entrances };
  if (songshan?.landmarkSites) return { landmarkSites: songshan.landmarkSites };
  return undefined;
}
