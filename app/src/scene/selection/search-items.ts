import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';
import { openSearchDialog, type SearchDialog, type SearchItem } from './search-dialog';

/** Rivers and sports grounds are landscape; the exits of a metro station are found through it. */
const UNLISTED_KINDS = new Set(['river', 'sports', 'metro_exit']);

/** Plain mapped buildings have no name by which anybody would look for them. */
const isListed = ({ id, kind, city_landmark }: SceneFeature) =>
  !id.startsWith('OSM-') && !UNLISTED_KINDS.has(kind) && (kind !== 'landmark' || city_landmark || id === 'PEGASUS');

/** The scene's own features; places and stations join later. */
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

/** The page's search dialog over the features and over what every layer shows at that moment. */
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
