import type { JourneyAlternative } from '../../app/src/journeys/routes/journey-responses';
import type { TransitItinerary } from '../../app/src/journeys/transit/responses';

export type Offer = TransitItinerary | JourneyAlternative;

const MAX_OFFERS = 200;

const offers = new Map<string, Offer>();

/** Keeps the latest offers. `idOf` returns the id by which the guidance will refer to an offer. */
export function rememberOffers(latest: readonly Offer[], idOf = (offer: Offer, _index: number) => offer.id): void {
  for (const [index, offer] of latest.entries()) {
    const id = idOf(offer, index);
    offers.delete(id);
    offers.set(id, offer);
  }
  for (const id of offers.keys()) if (offers.size > MAX_OFFERS) offers.delete(id);
}

/** Returns the latest offer with this id, so that the host can replay it as a track. */
export const findOffer = (id: string): Offer | undefined => offers.get(id);
