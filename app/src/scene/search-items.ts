// Not built yet: what the search finds in a scene.
import type { SceneContext } from './scene-context';
import { openSearchDialog, type SearchDialog, type SearchItem } from './search-dialog';

/** The scene's own features; places and stations join later. */
export const createFeatureSearchItems = (_context: SceneContext): SearchItem[] => [];

/** The page's search dialog over the features and over what every layer shows at that moment. */
export const bindSceneSearch = (context: SceneContext): SearchDialog =>
  openSearchDialog(
    () => context.searchItems,
    ({ id }) => context.selection.selectFeature(id),
  );
