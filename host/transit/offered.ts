import type { JourneyAlternative } from '../../app/src/journeys/routes/journey-responses';
import type { TransitItinerary } from '../../app/src/journeys/transit/responses';

/** A route that the host has offered: one between metro stations, or one from door to door. */
export type Offer = TransitItinerary | JourneyAlternative;

const MAX_OFFERS = 200;

/** The latest offers by id, the oldest first. */
const offers = new Map<string, Offer>();

/** Stores a route that was sent to the app. `id` is the one by which the app will refer to the route. */
export function rememberOffer(id: string, offer: Offer): void {
  offers.delete(id); // otherwise the new offer would take the place of an old one with the same id
  offers.set(id, offer);
  const [oldestId] = offers.keys();
  if (offers.size > MAX_OFFERS) offers.delete(oldestId);
}

/** Returns a route that was sent to the app. The host uses it to simulate a journey along that route. */
export const findOffer = (id: string): Offer | undefined => offers.get(id);
