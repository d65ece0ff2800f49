import type { ArrivalPlan } from '../../aircraft/motion/runway/arrival-continuation';
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import type { StandFit } from '../../aircraft/placement/stand-placement';
import type { ServicePlan } from './turnaround';

/** When the services take place, in seconds after the scheduled arrival. */
const AFTER_ARRIVAL_S = { marshalUntil: 120, baggageFrom: 60, baggageUntil: 1200, fuelFrom: 180, fuelUntil: 900 };
/** When the services of a simulated arrival take place, in seconds after the aircraft has parked. */
const AFTER_PARKING_S = { marshalUntil: 90, baggageFrom: 60, fuelFrom: 120 };

/**
 * Returns the services for an aircraft that has reached its stand. They depend on the time since its scheduled arrival.
 */
export function arrivedServicePlan(secondsToArrival: number): ServicePlan {
  const secondsSinceArrival = -secondsToArrival;
  return {
    phase: '到站地勤推估',
    marshal: Math.abs(secondsSinceArrival) < AFTER_ARRIVAL_S.marshalUntil,
    baggage: secondsSinceArrival > AFTER_ARRIVAL_S.baggageFrom && secondsSinceArrival < AFTER_ARRIVAL_S.baggageUntil,
    fuel: secondsSinceArrival > AFTER_ARRIVAL_S.fuelFrom && secondsSinceArrival < AFTER_ARRIVAL_S.fuelUntil,
  };
}

const STANDING_WITHIN_M = 0.35;
/** The marshaller guides an aircraft on the last metres of its way. */
const GUIDED_M = 85;

/** How far an aircraft has come on its way to its stand. */
type ArrivalProgress = Partial<Pick<ArrivalPlan, 'length' | 'distance' | 'parkedAt'>> & { layout?: Partial<StandFit> };

/**
 * Returns the services for an aircraft that taxies to its stand in the simulation. Returns null until the route to the
 * stand has been computed. `now` is the page clock, in seconds.
 */
export function arrivingServicePlan(
  { layout, length, distance, parkedAt }: ArrivalProgress,
  now: number,
): ServicePlan | null {
  if (!layout?.u || !Number.isFinite(length) || !Number.isFinite(distance)) return null;
  const remaining = length! - distance!;
  const secondsParked = typeof parkedAt === 'number' ? now - OBSERVATION_DISPLAY_DELAY - parkedAt : 0;
  return {
    phase: remaining > STANDING_WITHIN_M ? '進位引導推估' : '到站地勤推估',
    marshal: remaining < GUIDED_M && secondsParked < AFTER_PARKING_S.marshalUntil,
    baggage: secondsParked > AFTER_PARKING_S.baggageFrom,
    fuel: secondsParked > AFTER_PARKING_S.fuelFrom,
    layout: layout as StandFit,
  };
}
