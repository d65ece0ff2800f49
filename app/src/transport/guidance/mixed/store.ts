import { asRecord } from '../../../core/readers';
import {
  type JourneyPreview,
  type JourneyRequest,
  validateJourneyPreview,
} from '../../../journeys/routes/journey-responses';
import { parseTransitTime } from '../../../journeys/transit/clock';
import { pageNow } from '../../../runtime/requests/page-clock';
import type { MixedGuidanceContext } from '../../page/parts';
import { createSessionRecord } from '../session-record';
import { createMixedTrip, currentLegOf, legsOf, type MixedTrip } from './trip';

const MAX_OVERDUE_MS = 3_600_000;

/** Whether the planned arrival is so long ago that the journey must be over. */
const hasEndedLongAgo = (trip: MixedTrip): boolean =>
  pageNow() > parseTransitTime(legsOf(trip).at(-1)!.scheduled_arrival_at) + MAX_OVERDUE_MS;

/** Checks a saved journey in the same way as a response from the server. Returns null if it is invalid. */
function parseSavedJourney(saved: unknown): JourneyPreview | null {
  const requestFieldsInJourney = saved as JourneyRequest; // the server repeats the request's fields in its response
  const responseTimeS = parseTransitTime(asRecord(saved).server_time) / 1000;
  try {
    return validateJourneyPreview(saved, requestFieldsInJourney, responseTimeS);
  } catch (cause) {
    console.warn('The guidance before the reload is lost', cause);
    return null;
  }
}

/** Saves the active journey, so that its guidance can continue after a page reload. Positions are never saved. */
export function createMixedTripStore() {
  const sessionRecord = createSessionRecord('mixed');
  return {
    save(trip: MixedTrip): void {
      const { owner, context, journey, alternative, leg, boarded, boardedAt, trackingApproved } = trip;
      if (currentLegOf(trip))
        sessionRecord.write({ context, journey, alternative, leg, boarded, boardedAt, trackingApproved }, owner);
      else sessionRecord.clear();
    },
    read(owner: string): MixedTrip | null {
      const record = sessionRecord.read(owner);
      const journey = record && parseSavedJourney(record.journey);
      if (!journey) return null;
      const { alternative, leg, boarded, boardedAt, trackingApproved } = record;
      const trip: MixedTrip = {
        ...createMixedTrip({
          context: asRecord(record.context) as MixedGuidanceContext,
          owner,
          journey,
          alternative: Number(alternative),
        }),
        leg: Number(leg),
        boarded: boarded === true,
        boardedAt: Number(boardedAt),
        trackingApproved: trackingApproved === true,
        isShown: false,
        isRestored: true,
      };
      return journey.alternatives[trip.alternative] && currentLegOf(trip) && !hasEndedLongAgo(trip) ? trip : null;
    },
    clear: sessionRecord.clear,
  };
}
