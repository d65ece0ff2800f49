import type { PlanPoint } from '../../../app/src/core/plan';

/** Exit 3 of the metro: the middle of its two roofs, as mapped, and the western one, over the stairs. */
export const METRO_EXIT_3 = {
  feature: 'MRT-EXIT-3',
  center: [-93.8, 748.6] as PlanPoint,
  stairs: [-115.8, 748.6] as PlanPoint,
};
