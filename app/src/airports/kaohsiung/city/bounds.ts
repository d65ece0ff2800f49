import type { PlanBounds } from '../../../core/plan';
import type { KaohsiungCityData } from './records';

/** Just north of Gangshan, the northernmost district that is modelled. The map data extends farther. */
const NORTH_EDGE_Z = -24_942.54;

/** Returns the area in which the city has buildings and street lamps. */
export function cityBounds({ meta: { bounds } }: KaohsiungCityData): PlanBounds {
  const [minX, maxX, , maxZ] = bounds;
  return [minX, maxX, NORTH_EDGE_Z, maxZ];
}
