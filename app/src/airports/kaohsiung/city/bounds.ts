import type { PlanBounds } from '../../../core/plan';
import type { KaohsiungCityData } from './records';

/** Beyond Gangshan, to which the feature table reaches. */
const NORTH_EDGE_Z = -24_942.54;

/** Where the city has blocks and lamps. */
export function workingBounds({ meta: { bounds } }: KaohsiungCityData): PlanBounds {
  const [minX, maxX, , maxZ] = bounds;
  return [minX, maxX, NORTH_EDGE_Z, maxZ];
}
