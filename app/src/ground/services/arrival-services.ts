import type { ArrivalPlan } from '../../aircraft/motion/runway/arrival-continuation';
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import type { StandFit } from '../../aircraft/placement/stand-placement';
import type { ServicePlan } from './turnaround';

type Period = { from: number; until: number };

/**
 * When the services of an aircraft on its stand take place, in seconds after its scheduled arrival. Some aircraft
 * arrive early, so the marshaller is there before that time, too.
 */
const AFTER_SCHEDULED_ARRIVAL_S = {
  marshal: { from: -120, until: 120 },
  baggage: { from: 60, until: 1200 },
  fuel: { from: 180, until: 900 },
} satisfies Record<string, Period>;
/** When the services of a simulated arrival take place, in seconds after the aircraft has parked. */
const AFTER_PARKING_S = { marshalUntil: 90, baggageFrom: 60, fuelFrom: 120 };

const PHASE = { guidance: '進位引導推估', atStand: '到站地勤推估' };

const isDuring = (seconds: number, { from, until }: Period): boolean => seconds > from && seconds < until;

/** Returns the services for an aircraft that has reached its stand. */
export function planForArrivedAircraft(secondsToScheduledArrival: number): ServicePlan {
  const secondsSinceScheduledArrival = -secondsToScheduledArrival;
  return {
    phase: PHASE.atStand,
    marshal: isDuring(secondsSinceScheduledArrival, AFTER_SCHEDULED_ARRIVAL_S.marshal),
    baggage: isDuring(secondsSinceScheduledArrival, AFTER_SCHEDULED_ARRIVAL_S.baggage),
    fuel: isDuring(secondsSinceScheduledArrival, AFTER_SCHEDULED_ARRIVAL_S.fuel),
  };
}

const STANDING_WITHIN_M = 0.35;
/** The marshaller guides an aircraft on the last metres of its way. */
const GUIDED_M = 85;

/**
 * How far an aircraft has come on its route to its stand. `length` is that of the whole route, and `distance` the part
 * that the aircraft has covered. `layout` is its parking position.
 */
type ArrivalProgress = Partial<Pick<ArrivalPlan, 'length' | 'distance' | 'parkedAt'>> & { layout?: Partial<StandFit> };
type ProgressOnKnownRoute = ArrivalProgress & { layout: StandFit; length: number; distance: number };

const isRouteKnown = (progress: ArrivalProgress): progress is ProgressOnKnownRoute =>
  Boolean(progress.layout?.u) && Number.isFinite(progress.length) && Number.isFinite(progress.distance);

/**
 * Returns the services for an aircraft that taxies to its stand in the simulation. Returns null until the route to the
 * stand has been computed. `now` is the page clock, in seconds.
 */
export function planForArrivingAircraft(progress: ArrivalProgress, now: number): ServicePlan | null {
  if (!isRouteKnown(progress)) return null;
  const { layout: arrivalStand, length: routeLength, distance: coveredDistance, parkedAt } = progress;
  const remainingM = routeLength - coveredDistance;
  const renderTime = now - OBSERVATION_DISPLAY_DELAY; // the moment that the scene shows; `parkedAt` is one, too
  const secondsParked = typeof parkedAt === 'number' ? renderTime - parkedAt : 0;
  return {
    phase: remainingM > STANDING_WITHIN_M ? PHASE.guidance : PHASE.atStand,
    marshal: remainingM < GUIDED_M && secondsParked < AFTER_PARKING_S.marshalUntil,
    baggage: secondsParked > AFTER_PARKING_S.baggageFrom,
    fuel: secondsParked > AFTER_PARKING_S.fuelFrom,
    layout: arrivalStand,
  };
}
