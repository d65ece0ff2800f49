import type { TaoyuanTerrainPair } from '../../airports/taoyuan/surroundings/terrain';
import { appFetch } from '../../runtime/requests/app-fetch';
import { createCoachLayer } from '../../transit/buses/coach-layer';
import { createTrainOverlapCuller } from '../../transit/kit/train-overlaps';
import { selectMetroLayer } from '../contracts/providers';
import type { SceneContext } from '../start/scene-context';
import { lighting } from './aircraft-layers';

/** A page loads only its own metro's code. */
const METRO_PROVIDERS = {
  taoyuan: async () => (await import('../../transit/taoyuan-metro/layer')).createTaoyuanMetroLayer,
  wenhu: async () => (await import('../../transit/taipei-metro/layer')).createWenhuMetroLayer,
  kaohsiung: async () => (await import('../../transit/kaohsiung-metro/layer')).createKaohsiungMetroLayer,
};

export function addCoaches(context: SceneContext): void {
  const { data, model, camera, busNetwork, layers, things, chosen } = context;
  layers.coaches = createCoachLayer({
    airport: model,
    frame: data.meta,
    camera,
    network: busNetwork,
    fetcher: appFetch,
    labels: document.getElementById('labels'),
    choose: chosen.choose,
  });
  things.unshift(...layers.coaches.things);
}

export async function addMetro(context: SceneContext, terrain: TaoyuanTerrainPair | undefined): Promise<void> {
  const { airport, capabilities, metroData, model, scene, camera, layers, motion, selection, things, chosen } = context;
  const departureRoad = airport === 'RCKH' ? model.features.get('DEPARTURE-ROAD') : undefined;
  const name = capabilities.ready.includes('metro') ? capabilities.metro_provider : null;
  const providers = name ? { [name]: await METRO_PROVIDERS[name]?.() } : {};
  layers.metro = await selectMetroLayer(capabilities, providers, {
    data: metroData,
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lighting(context).isNight,
    terrainHeight: terrain?.terrain.height ?? model.city?.terrain?.height,
    airportFeatures: model.features,
    roadObjects: departureRoad ? [departureRoad] : [],
    onClose: selection.closeDetail,
    choose: chosen.choose,
  });
  things.unshift(...layers.metro.things);
  layers.cullTrainOverlaps = createTrainOverlapCuller();
}

export async function addPeopleMover(context: SceneContext): Promise<void> {
  const { capabilities, scene, camera, layers, motion, selection, things, chosen } = context;
  if (!capabilities.apm) return;
  const { createApmLayer } = await import('../../transit/people-mover/layer');
  layers.apm = createApmLayer({
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lighting(context).isNight,
    onClose: selection.closeDetail,
    choose: chosen.choose,
  });
  things.unshift(...layers.apm.things);
}
