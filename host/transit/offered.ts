import type { JourneyAlternative } from '../../app/src/journeys/routes/journey-responses';
import type { TransitItinerary } from '../../app/src/journeys/transit/responses';

/** A route that the host has offered: one between metro stations, or one from door to door. */
export type OfferedRoute = TransitItinerary | JourneyAlternative;

const MAX_ROUTES = 200;

/** The routes that were offered last, the oldest first. */
const routesById = new Map<string, OfferedRoute>();

/** Stores a route that was sent to the app. `id` is the one by which the app will refer to the route. */
export function rememberOfferedRoute(id: string, route: OfferedRoute): void {
  routesById.delete(id); // moves a known id to the end of the map, so that it does not count as the oldest one
  routesById.set(id, route);
  const [oldestId] = routesById.keys();
  if (routesById.size > MAX_ROUTES) routesById.delete(oldestId);
}

/**
 * Returns a route that was sent to the app, so that the host can simulate a journey along it. For metro routes, the app
 * may add the airport and a colon before the id.
 */
export function findOfferedRoute(id: string): OfferedRoute | undefined {
  const idWithoutAirport = id.slice(id.indexOf(':') + 1);
  return routesById.get(id) ?? routesById.get(idWithoutAirport);
}
