// Not built yet: flights in the scene's search. It lists none.
import type { SearchItem } from '../scene/search-dialog';
import type { TrafficAircraft } from './traffic-aircraft';

export function flightSearchItems(_flights: ReadonlyMap<string, TrafficAircraft>): SearchItem[] {
  return [];
}
