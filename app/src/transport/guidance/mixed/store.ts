import { asRecord, type Fields } from '../../../core/readers';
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

/** Returns the request that led to a journey. The server's response repeats the fields of the request. */
function requestOf(journey: Fields): JourneyRequest {
  const { request_id, airport, origin, destination, departure_time } = journey;
  return { request_id, airport, origin, destination, departure_time } as JourneyRequest;
}

/**
 * Checks that a saved journey is complete, in the same way as when the server sent it. It may have expired since then,
 * so the check uses the time of the response. Returns null if the journey is invalid.
 */
function validateSavedJourney(saved: unknown): JourneyPreview | null {
  const savedJourney = asRecord(saved);
  const originalRequest = requestOf(savedJourney);
  const respondedAtS = parseTransitTime(savedJourney.server_time) / 1000;
  try {
    return validateJourneyPreview(savedJourney, originalRequest, respondedAtS);
  } catch (cause) {
    console.warn('The guidance before the reload is lost', cause);
    return null;
  }
}

/** Saves the active journey, so that its guidance can continue after a page reload. Positions are never saved. */
export function createMixedTripStore() {
  const sessionRecord = createSessionRecord('mixed');

  function save(trip: MixedTrip): void {
    const isComplete = currentLegOf(trip) === undefined;
    if (isComplete) {
      sessionRecord.clear();
      return;
    }
    const { userId, context, journey, alternativeIndex, legIndex, boarded, boardedAt, trackingApproved } = trip;
    const record = {
      context,
      journey,
      alternative: alternativeIndex,
      leg: legIndex,
      boarded,
      boardedAt,
      trackingApproved,
    };
    sessionRecord.write(record, userId);
  }

  /** Returns the saved journey of this user, or null if there is none that can continue. */
  function read(userId: string): MixedTrip | null {
    const record = sessionRecord.read(userId);
    const journey = record && validateSavedJourney(record.journey);
    if (!journey) return null;
    const context = asRecord(record.context) as MixedGuidanceContext;
    const trip: MixedTrip = {
      ...createMixedTrip({ context, userId, journey, alternativeIndex: Number(record.alternative) }),
      legIndex: Number(record.leg),
      boarded: record.boarded === true,
      boardedAt: Number(record.boardedAt),
      trackingApproved: record.trackingApproved === true,
      isShown: false,
      isRestored: true,
    };
    const hasCurrentLeg = journey.alternatives[trip.alternativeIndex]?.legs[trip.legIndex] !== undefined;
    return hasCurrentLeg && !hasEndedLongAgo(trip) ? trip : null;
  }

  return { save, read, clear: sessionRecord.clear };
}
