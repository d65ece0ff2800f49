import type { AirportCode } from '../../../app/src/core/capabilities';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { FRAMES, projectorOf } from '../../../data/frames';
import { memoize } from '../../../data/lib/once';
import { createStreetSearch } from '../../../data/streets/street-search';
import { STREETS_REACH_M, streetsOf } from '../../../data/streets/streets';
import { TAXI, WALKER } from '../../../data/streets/travellers';

export type RoadMode = 'walking' | 'taxi';

/**
 * A route may start or end up to this far from the nearest street. The distance is large, because terminals have wide
 * halls.
 */
const STREET_REACH_M = 400;

export const COVERED_AIRPORTS = Object.keys(FRAMES) as AirportCode[];

/** Returns the airport on whose street map a point lies, if any. */
export function findNearbyAirport(point: GeoPoint): AirportCode | undefined {
  return COVERED_AIRPORTS.find((icao) => {
    const { lat: latitude, lon: longitude } = FRAMES[icao].origin;
    return haversineMeters(point, { latitude, longitude }) <= STREETS_REACH_M;
  });
}

export const streetSearchOf = memoize((icao: AirportCode) => ({
  walking: createStreetSearch(streetsOf(icao), WALKER),
  taxi: createStreetSearch(streetsOf(icao), TAXI),
}));

/** Returns the positions on streets near a point, where a route from or to the point may start or end. */
export const findStreetPoints = (icao: AirportCode, mode: RoadMode, { latitude, longitude }: GeoPoint) =>
  streetSearchOf(icao)[mode].findRouteEndpoints(projectorOf(icao)([longitude, latitude]), STREET_REACH_M);
