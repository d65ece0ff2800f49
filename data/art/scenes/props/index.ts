import type { Object3D } from 'three';
import { cockpit } from './cockpit';
import { departuresHall } from './departures-hall';
import { shop } from './shop';
import { spotters } from './spotters';
import { viaductWithTrain } from './viaduct';

/** What the scenes lack and a picture needs. Those with a place of their own ignore the one given. */
export const props = {
  cockpit,
  departuresHall,
  shop,
  spotters,
  viaduct: () => viaductWithTrain(false),
  viaductLit: () => viaductWithTrain(true),
} satisfies Record<string, () => Object3D>;

export type PropName = keyof typeof props;
