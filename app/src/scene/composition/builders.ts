import { buildKaohsiung } from '../../airports/kaohsiung/build-kaohsiung';
import { buildSongshan } from '../../airports/songshan/build-songshan';
import { buildTaoyuanSteps } from '../../airports/taoyuan/build-taoyuan';
import type { SceneBuilderName } from '../../core/capabilities';
import { finishInSlices } from '../blocks/geometry/build-steps';
import { requireProvider } from '../contracts/providers';
import type { AirportSceneData } from '../contracts/scene-data';
import type { SceneModel } from '../contracts/scene-model';
import type { SceneInputs } from '../start/scene-inputs';

type AnyBuilder = (data: AirportSceneData, options?: object) => SceneModel | Promise<SceneModel>;

/** Throws the sentence for the page when the airport's scene cannot be built. */
export function chooseBuilder(inputs: SceneInputs): () => Promise<SceneModel> {
  const builders: Record<SceneBuilderName, AnyBuilder | undefined> = {
    taoyuan: (data) => finishInSlices(buildTaoyuanSteps(data)), // seconds on a phone: the loading screen moves on
    songshan: buildSongshan,
    kaohsiung: buildKaohsiung,
    taichung: inputs.taichung?.buildTaichung,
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
