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

function isFoundBySearch(feature: SceneFeature): boolean {
  const { id, kind, city_landmark } = feature;
  if (isMinorBuilding(feature) || UNLISTED_KINDS.has(kind)) return false;
  return kind !== 'landmark' || Boolean(city_landmark) || AIRPORT_LANDMARKS.has(id);
}

/**
 * Returns the search items for the airport's features and the city's landmarks. Places and stations are added later.
 */
export function createFeatureSearchItems({ data, model, capabilities }: SceneContext): SearchItem[] {
  const cityLandmarkText = capabilities.scene_builder === 'songshan' ? '台北地標' : '高雄地標';
  return [...data.features, ...(model.cityLandmarkFeatures ?? [])].filter(isFoundBySearch).map((feature) => ({
    id: feature.id,
    title: featureDisplayName(model, feature),
    code: feature.city_landmark ? cityLandmarkText : (feature.ref ?? feature.id),
    keywords: keywordsOf(feature),
    type: 'feature',
  }));
}

function keywordsOf(feature: SceneFeature): string {
  if (feature.kind === 'runway') return '跑道'; // its name is only 05L/23R
  return feature.kind === 'bus' || feature.transport_guide ? busKeywords(feature) : '';
}

const busKeywords = ({ routes = [] }: SceneFeature) =>
  `公車 客運 巴士 bus coach ${routes.flatMap(({ number, direction, operator }) => [number, direction, operator]).join(' ')}`;

/** Makes the search dialog work. It finds features, and what the layers contain at the time of the search. */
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
