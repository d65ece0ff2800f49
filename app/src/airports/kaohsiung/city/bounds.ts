import type { PlanBounds } from '../../../core/plan';
import type { KaohsiungCityData } from './records';

/** North of Gangshan, the northernmost place in the feature table. */
const NORTH_EDGE_Z = -24_942.54;

/** Returns the area in which the city has buildings and street lamps. */
export function cityBounds({ meta: { bounds } }: KaohsiungCityData): PlanBounds {
  const [minX, maxX, , maxZ] = bounds;
  return [minX, maxX, NORTH_EDGE_Z, maxZ];
}
