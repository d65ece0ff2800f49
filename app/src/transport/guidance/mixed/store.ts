import { asRecord } from '../../../core/readers';
import {
  type JourneyPreview,
  type JourneyRequest,
  validateJourneyPreview,
} from '../../../journeys/routes/journey-responses';
import { parseTransitTime } from '../../../journeys/transit/clock';
import { pageNow } from '../../../runtime/requests/page-clock';
import type { MixedGuidanceContext } from '../../page/parts';
import { createKeptRecord } from '../kept-record';
import { type Course, createCourse, legOf, legsOf } from './course';

const FORGOTTEN_MS = 3_600_000;

/** Whoever is that late has long arrived, and only forgot to say so. */
const isLongOver = (course: Course): boolean =>
  pageNow() > parseTransitTime(legsOf(course).at(-1)!.scheduled_arrival_at) + FORGOTTEN_MS;

/** By the rules that it had to keep when it came. */
function readJourney(value: unknown): JourneyPreview | null {
  try {
    return validateJourneyPreview(value, value as JourneyRequest, parseTransitTime(asRecord(value).server_time) / 1000);
  } catch (cause) {
    console.warn('The guidance before the reload is lost', cause);
    return null;
  }
}

/** Lets a journey under guidance outlive a reload. No position is ever part of it. */
export function createCourseStore() {
  const kept = createKeptRecord('mixed');
  return {
    save(course: Course): void {
      const { owner, context, journey, alternative, leg, boarded, boardedAt, trackingApproved } = course;
      if (legOf(course))
        kept.write({ context, journey, alternative, leg, boarded, boardedAt, trackingApproved }, owner);
      else kept.clear();
    },
    read(owner: string): Course | null {
      const record = kept.read(owner);
      const journey = record && readJourney(record.journey);
      if (!journey) return null;
      const { alternative, leg, boarded, boardedAt, trackingApproved } = record;
      const course: Course = {
        ...createCourse({
          context: asRecord(record.context) as MixedGuidanceContext,
          owner,
          journey,
          alternative: Number(alternative),
        }),
        leg: Number(leg),
        boarded: boarded === true,
        boardedAt: Number(boardedAt),
        trackingApproved: trackingApproved === true,
        shown: false,
        restored: true,
      };
      return journey.alternatives[course.alternative] && legOf(course) && !isLongOver(course) ? course : null;
    },
    clear: kept.clear,
  };
}
