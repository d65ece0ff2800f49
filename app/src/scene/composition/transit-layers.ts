import type { TaoyuanTerrainPair } from '../../airports/taoyuan/surroundings/terrain';
import { appFetch } from '../../runtime/requests/app-fetch';
import { createCoachLayer } from '../../transit/buses/coach-layer';
import { createKaohsiungMetroLayer } from '../../transit/kaohsiung-metro/layer';
import type { MetroSelectionKind } from '../../transit/kit/metro-layer';
import { createTrainOverlapCuller } from '../../transit/kit/train-overlaps';
import { createApmLayer } from '../../transit/people-mover/layer';
import { createWenhuMetroLayer } from '../../transit/taipei-metro/layer';
import { createTaoyuanMetroLayer } from '../../transit/taoyuan-metro/layer';
import type { FollowKind } from '../camera/follow';
import { selectMetroLayer } from '../contracts/providers';
import type { SceneContext } from '../start/scene-context';
import { lighting } from './aircraft-layers';
import { followCallbacks } from './follows';
import { selectFromLayer } from './selections';

const METRO_PROVIDERS = {
  taoyuan: createTaoyuanMetroLayer,
  wenhu: createWenhuMetroLayer,
  kaohsiung: createKaohsiungMetroLayer,
};
const METRO_FOLLOWS = {
  train: 'metro',
  entrance: 'metroEntrance',
  station: 'metroStation',
} satisfies Record<MetroSelectionKind, FollowKind>;

export function addCoaches(context: SceneContext): void {
  const { data, model, camera, busNetwork, layers, motion, selection } = context;
  layers.coaches = createCoachLayer({
    airport: model,
    frame: data.meta,
    camera,
    network: busNetwork,
    fetcher: appFetch,
    labels: document.getElementById('labels'),
    detail: document.getElementById('detail'),
    onFocus: motion.moveCamera,
    onClose: selection.closeDetail,
    onSelect(id) {
      selectFromLayer(context, 'coaches', {
        selection: { type: 'bus-vehicle', id },
        follow: { kind: 'bus', id },
      });
    },
    onFollow: followCallbacks(context, 'coaches').onFollow,
  });
}

export function addMetro(context: SceneContext, terrain: TaoyuanTerrainPair | undefined): void {
  const { airport, capabilities, metroData, model, scene, camera, layers, motion, selection } = context;
  const departureRoad = airport === 'RCKH' ? model.features.get('DEPARTURE-ROAD') : undefined;
  layers.metro = selectMetroLayer(capabilities, METRO_PROVIDERS, {
    data: metroData,
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lighting(context).isNight,
    terrainHeight: terrain?.terrain.height ?? model.city?.terrain?.height,
    airportFeatures: model.features,
    roadObjects: departureRoad ? [departureRoad] : [],
    onClose: selection.closeDetail,
    onSelect(kind, id) {
      selectFromLayer(context, 'metro', {
        selection: { type: 'metro', kind, id },
        follow: { kind: METRO_FOLLOWS[kind], id },
      });
    },
    onFollow: followCallbacks(context, 'metro').onFollow,
  });
  layers.cullTrainOverlaps = createTrainOverlapCuller();
}

export function addPeopleMover(context: SceneContext): void {
  const { capabilities, scene, camera, layers, motion, selection } = context;
  if (!capabilities.apm) return;
  layers.apm = createApmLayer({
    scene,
    camera,
    moveCamera: motion.moveCamera,
    isNight: lighting(context).isNight,
    onClose: selection.closeDetail,
    onSelect(kind, id) {
      selectFromLayer(context, 'apm', {
        selection: { type: 'apm', kind, id },
        follow: { kind: kind === 'train' ? 'apm' : 'apmStation', id },
      });
    },
    onFollow: followCallbacks(context, 'apm').onFollow,
  });
}
