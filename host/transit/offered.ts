import type { JourneyAlternative } from '../../app/src/journeys/routes/journey-answers';
import type { TransitItinerary } from '../../app/src/journeys/transit/answers';

type Offer = TransitItinerary | JourneyAlternative;

const KEPT = 200;

const offers = new Map<string, Offer>();

export function rememberOffers(latest: readonly Offer[]): void {
  for (const offer of latest) {
    offers.delete(offer.id);
    offers.set(offer.id, offer);
  }
  for (const id of offers.keys()) if (offers.size > KEPT) offers.delete(id);
}

/** An itinerary or an alternative as it was last offered under its id, so that the host can replay it as a track. */
export const findOffer = (id: string): Offer | undefined => offers.get(id);
