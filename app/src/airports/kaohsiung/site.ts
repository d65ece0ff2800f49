import type { SceneModel } from '../../scene/contracts/scene-model';
import type { MetroEntrance } from '../../transit/kit/network-data';
import type { KaohsiungMaterials } from './materials';
import type { KaohsiungSceneData } from './scene-data';

/** What the steps of one build share. */
export type KaohsiungSite = {
  data: KaohsiungSceneData;
  groups: SceneModel['groups'];
  materials: KaohsiungMaterials;
  metroEntrances: readonly Pick<MetroEntrance, 'position'>[];
  /** The data fits the app's own landside layout, and the details that were matched to that layout are built. */
  isIntegrated: boolean;
};
