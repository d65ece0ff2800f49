import type { Object3D } from 'three';
import { buildCockpit } from './cockpit';
import { buildDeparturesHall } from './departures-hall';
import { buildShop } from './shop';
import { buildSpotters } from './spotters';
import { buildViaduct } from './viaduct';

/** Objects that single pictures need and the scenes lack. The viaducts have fixed positions. */
export const props = {
  cockpit: buildCockpit,
  departuresHall: buildDeparturesHall,
  shop: buildShop,
  spotters: buildSpotters,
  viaduct: () => buildViaduct(false),
  viaductLit: () => buildViaduct(true),
} satisfies Record<string, () => Object3D>;

export type PropName = keyof typeof props;
