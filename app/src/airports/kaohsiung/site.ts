import type { SceneModel } from '../../scene/contracts/scene-model';
import type { MetroEntrance } from '../../transit/kit/network-data';
import type { KaohsiungMaterials } from './materials';
import type { KaohsiungSceneData } from './scene-data';

/** The model of the airport while it is being built, with the data and tools that its builders share. */
export type KaohsiungSite = {
  data: KaohsiungSceneData;
  groups: SceneModel['groups'];
  materials: KaohsiungMaterials;
  metroEntrances: readonly Pick<MetroEntrance, 'position'>[];
  /**
   * Whether the app's detailed models of terminals, roads and car parks are built. They fit only data with the landside
   * layout for which they were made.
   */
  usesDetailedModels: boolean;
};
