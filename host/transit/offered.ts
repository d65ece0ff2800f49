import type { JourneyAlternative } from '../../app/src/journeys/routes/journey-responses';
import type { TransitItinerary } from '../../app/src/journeys/transit/responses';

export type Offer = TransitItinerary | JourneyAlternative;

const MAX_OFFERS = 200;

const offers = new Map<string, Offer>();

/**
 * Stores the routes that were just sent to the app, so that `findOffer` can return them. `idOf` returns the id by which
 * the app will refer to a route.
 */
export function rememberOffers(latest: readonly Offer[], idOf = (offer: Offer, _index: number) => offer.id): void {
  for (const [index, offer] of latest.entries()) {
    const id = idOf(offer, index);
    offers.delete(id);
    offers.set(id, offer);
  }
  for (const id of offers.keys()) if (offers.size > MAX_OFFERS) offers.delete(id);
}

/** Returns a route that was sent to the app. The host uses it to simulate a journey along that route. */
export const findOffer = (id: string): Offer | undefined => offers.get(id);
