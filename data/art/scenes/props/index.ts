import type { Object3D } from 'three';
import { buildCockpit } from './cockpit';
import { buildDeparturesHall } from './departures-hall';
import { buildShop } from './shop';
import { buildSpotters } from './spotters';
import { buildViaduct } from './viaduct';

/**
 * Objects that only some pictures need, and that the airports' scenes lack. Viaducts are built at their place in
 * Taoyuan's scene, the others at the origin.
 */
export const props = {
  cockpit: buildCockpit,
  departuresHall: buildDeparturesHall,
  shop: buildShop,
  spotters: buildSpotters,
  viaduct: buildViaduct,
} satisfies Record<string, () => Object3D>;

export type PropName = keyof typeof props;
