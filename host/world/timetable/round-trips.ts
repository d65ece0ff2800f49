import { kilometresBetween, PLACES } from '../places';
import { HOUR, MINUTE } from '../taipei';

type Hop = { from: string; to: string };

/** Speed from gate to gate, and the additional time for climb, approach and taxiing. */
const BLOCK = { jet: { kmh: 830, extraS: 35 * MINUTE }, turboprop: { kmh: 510, extraS: 20 * MINUTE } };
const STEP_S = 5 * MINUTE;

const HOME_AIRLINES = new Set(['AE', 'B7', 'BR', 'CI', 'DA', 'IT', 'JX']);
// An aircraft stays at its destination for this long before it flies back.
const AWAY_S = { international: 70 * MINUTE, domestic: 40 * MINUTE };

/** Time that a foreign aircraft spends on the ground in Taiwan. */
export const VISIT_S = 65 * MINUTE;

export const isTaiwan = (iata: string): boolean => PLACES.get(iata)?.zone === 'Asia/Taipei';
export const isWithinTaiwan = ({ from, to }: Hop): boolean => isTaiwan(from) && isTaiwan(to);
export const isHomeAirline = (airline: string): boolean => HOME_AIRLINES.has(airline);

/** Estimates the time from gate to gate, in steps of five minutes. */
export function blockSeconds(hop: Hop): number {
  const { kmh, extraS } = isWithinTaiwan(hop) ? BLOCK.turboprop : BLOCK.jet;
  const km = kilometresBetween(PLACES.get(hop.from)!, PLACES.get(hop.to)!);
  return Math.round(((km / kmh) * HOUR + extraS) / STEP_S) * STEP_S;
}

/** Returns the time from the departure in Taiwan until the same aircraft is back. */
export const roundTripSeconds = (hop: Hop): number =>
  2 * blockSeconds(hop) + (isWithinTaiwan(hop) ? AWAY_S.domestic : AWAY_S.international);
