import type { ArrivalPlan } from '../../aircraft/motion/runway/arrival-continuation';
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import type { StandFit } from '../../aircraft/placement/stand-placement';
import type { ServicePlan } from './turnaround';

/**
 * Returns the services for an aircraft that has reached its stand. They depend on the time since its scheduled arrival.
 */
export const arrivedServicePlan = (secondsToArrival: number): ServicePlan => ({
  phase: '到站地勤推估',
  marshal: Math.abs(secondsToArrival) < 120,
  baggage: secondsToArrival > -1200 && secondsToArrival < -60,
  fuel: secondsToArrival > -900 && secondsToArrival < -180,
});

const STANDS_M = 0.35;
const GUIDED_M = 85;

/**
 * Returns the services for an aircraft that is taxiing to its stand in the simulation. Null while its route is not
 * complete. `now` is the page clock, in seconds.
 */
export function arrivingServicePlan(
  {
    layout,
    length,
    distance,
    parkedAt,
  }: Partial<Pick<ArrivalPlan, 'length' | 'distance' | 'parkedAt'>> & {
    layout?: Partial<StandFit>;
  },
  now: number,
): ServicePlan | null {
  if (!layout?.u || !Number.isFinite(length) || !Number.isFinite(distance)) return null;
  const remaining = length! - distance!;
  const parkedS = typeof parkedAt === 'number' ? now - OBSERVATION_DISPLAY_DELAY - parkedAt : null;
  return {
    phase: remaining > STANDS_M ? '進位引導推估' : '到站地勤推估',
    marshal: remaining < GUIDED_M && (parkedS === null || parkedS < 90),
    baggage: parkedS !== null && parkedS > 60,
    fuel: parkedS !== null && parkedS > 120,
    layout: layout as StandFit,
  };
}
