import { isMinorBuilding, type SceneFeature } from '../contracts/scene-data';
import { featureDisplayName } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';
import { openSearchDialog, type SearchDialog, type SearchItem } from './search-dialog';

/**
 * Kinds that the search leaves out: rivers and sports grounds are landscape, and metro exits are found by their
 * station.
 */
const UNLISTED_KINDS = new Set(['river', 'sports', 'metro_exit']);

/** Ids of landmarks at the airport itself. Those of the city have `city_landmark`. */
const AIRPORT_LANDMARKS = new Set(['PEGASUS']);

/** Whether the search finds the feature. */
function isListed(feature: SceneFeature): boolean {
  const { id, kind, city_landmark } = feature;
  if (isMinorBuilding(feature) || UNLISTED_KINDS.has(kind)) return false;
  return kind !== 'landmark' || Boolean(city_landmark) || AIRPORT_LANDMARKS.has(id);
}

/** Returns the search items for the airport's own features. Other code adds places and stations later. */
export function createFeatureSearchItems({ data, model, capabilities }: SceneContext): SearchItem[] {
  const cityCode = capabilities.scene_builder === 'songshan' ? '台北地標' : '高雄地標';
  return [...data.features, ...(model.cityLandmarkFeatures ?? [])].filter(isListed).map((feature) => ({
    id: feature.id,
    title: featureDisplayName(model, feature),
    code: feature.city_landmark ? cityCode : (feature.ref ?? feature.id),
    keywords: feature.kind === 'bus' || feature.transport_guide ? busKeywords(feature) : '',
    type: 'feature',
  }));
}

const busKeywords = ({ routes = [] }: SceneFeature) =>
  `公車 客運 巴士 bus coach ${routes.flatMap(({ number, direction, operator }) => [number, direction, operator]).join(' ')}`;

/** Binds the search dialog. It finds features, and whatever the layers contain at the time of the search. */
export function bindSceneSearch({ layers, searchItems, entitySelection }: SceneContext): SearchDialog {
  return openSearchDialog(
    () => [
      ...(layers.nationalRail?.search() ?? []),
      ...searchItems,
      ...(layers.metro?.search() ?? []),
      ...(layers.apm?.search() ?? []),
      ...(layers.traffic?.search() ?? []),
      ...(layers.observations?.search() ?? []),
    ],
    ({ type, id }) => entitySelection.selectEntity(type, id),
  );
}
