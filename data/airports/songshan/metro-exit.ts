import type { PlanPoint } from '../../../app/src/core/plan';

/**
 * Exit 3 of the metro has two roofs. `center` is the mapped centre of both, and `stairs` that of the western one, above
 * the stairs.
 */
export const METRO_EXIT_3 = {
  feature: 'MRT-EXIT-3',
  center: [-93.8, 748.6] as PlanPoint,
  stairs: [-115.8, 748.6] as PlanPoint,
};
