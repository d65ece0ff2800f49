/*
 * Adds the public transport of a scene: coaches, the metro and the people mover. Each function
 * creates its layer from the shared context, stores it in `layers` and puts the layer's entity
 * sources at the front of the shared list. Clicks are passed on through the context's
 * `selectEntity`. Metro and people mover code is imported only when needed, so those two functions
 * are asynchronous.
 */
import type { TaoyuanTerrainPair } from '../../airports/taoyuan/surroundings/terrain';
import type { SceneCapabilities } from '../../core/capabilities';
import { appFetch } from '../../runtime/requests/app-fetch';
import { createCoachLayer } from '../../transit/buses/coach-layer';
import type { MetroProvider } from '../../transit/kit/metro-layer';
import { createTrainOverlapCuller } from '../../transit/kit/train-overlaps';
import { selectMetroLayer } from '../contracts/providers';
import type { SceneContext } from '../start/scene-context';
import { lightingOptions } from './aircraft-layers';

/** Each function imports its metro's code, so that a page loads only its own. */
const METRO_PROVIDERS: Record<NonNullable<SceneCapabilities['metro_provider']>, MetroProvider> = {
  // The import runs when the provider is called, not when this table is created.
  async taoyuan(options) {
    const { createTaoyuanMetroLayer } = await import('../../transit/taoyuan-metro/layer');
    return createTaoyuanMetroLayer(options);
  },
  async wenhu(options) {
    const { createWenhuMetroLayer } = await import('../../transit/taipei-metro/layer');
    return createWenhuMetroLayer(options);
  },
  async kaohsiung(options) {
    const { createKaohsiungMetroLayer } = await import('../../transit/kaohsiung-metro/layer');
    return createKaohsiungMetroLayer(options);
  },
};

/**
 * Pause between two time slices of planning the coaches' routes. The scene is already running and needs most of each
 * frame.
 */
const SLICE_PAUSE_MS = 16;

/**
 * Returns without waiting for the routes: work that pauses through `yieldControl` goes on after
 * this function has ended. Each pause is a timer, which leaves the main thread free for drawing in
 * between.
 */
export function addCoaches(context: SceneContext): void {
  const { data, model, camera, busNetwork, layers, entitySources, entitySelection } = context;
  layers.coaches = createCoachLayer({
    airport: model,
    frame: data.meta,
    camera,
    network: busNetwork,
    features: data.features,
    fetcher: appFetch,
    labels: document.getElementById('labels'),
    selectEntity: entitySelection.selectEntity,
    slices: { yieldControl: () => new Promise((resolve) => setTimeout(resolve, SLICE_PAUSE_MS)) },
  });
  entitySources.unshift(...layers.coaches.entitySources);
}

/** Adds the metro. `taoyuanTerrain` is the ground around Taoyuan's airport, undefined at other airports. */
export async function addMetro(context: SceneContext, taoyuanTerrain: TaoyuanTerrainPair | undefined): Promise<void> {
  const { capabilities, metroData, model, scene, camera, layers, motion, selection, entitySources, entitySelection } =
    context;
  // Not every model has this road. Without it the metro gets an empty list of road objects.
  const departureRoad = model.features.get('DEPARTURE-ROAD');
  // Taoyuan's ground comes first, then the terrain of the model's city. If there is neither,
  // `terrainHeight` is undefined.
  const nearbyTerrain = taoyuanTerrain?.terrain ?? model.city?.terrain;
  // `layers.metro` stays unset until the provider's code has loaded, so other code must allow for
  // its absence during that time.
  layers.metro = await selectMetroLayer(capabilities, METRO_PROVIDERS, {
    data: metroData,
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lightingOptions(context).isNight,
    terrainHeight: nearbyTerrain?.height,
    airportFeatures: model.features,
    roadObjects: departureRoad ? [departureRoad] : [],
    onClose: selection.closeDetail,
    selectEntity: entitySelection.selectEntity,
  });
  // Must come after the await above, as the sources belong to the finished layer.
  entitySources.unshift(...layers.metro.entitySources);
  layers.cullTrainOverlaps = createTrainOverlapCuller(); // hides metro trains that would be drawn inside one another
}

export async function addPeopleMover(context: SceneContext): Promise<void> {
  const { capabilities, scene, camera, layers, motion, selection, entitySources, entitySelection } = context;
  // Leaves before the import, so an airport without a people mover does not download its code.
  if (!capabilities.apm) return;
  const { createApmLayer } = await import('../../transit/people-mover/layer');
  layers.apm = createApmLayer({
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lightingOptions(context).isNight,
    onClose: selection.closeDetail,
    selectEntity: entitySelection.selectEntity,
  });
  // `unshift` with several arguments keeps their order: sources A and B end up as A, B, followed
  // by the earlier ones.
  entitySources.unshift(...layers.apm.entitySources);
}
