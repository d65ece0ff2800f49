import { kilometresBetween, PLACES } from '../places';
import { HOUR, MINUTE } from '../taipei';

type Hop = { from: string; to: string };

/**
 * Values for estimating the time from gate to gate: a speed for the distance, and additional time for climb, approach
 * and taxiing.
 */
const GATE_TO_GATE = { jet: { kmh: 830, extraS: 35 * MINUTE }, turboprop: { kmh: 510, extraS: 20 * MINUTE } };
const ROUNDED_TO_S = 5 * MINUTE;

const HOME_AIRLINES = new Set(['AE', 'B7', 'BR', 'CI', 'DA', 'IT', 'JX']);
// Time that an aircraft spends at its destination before it flies back. `domestic` holds for flights within Taiwan.
const AWAY_S = { international: 70 * MINUTE, domestic: 40 * MINUTE };

/** Time that a foreign aircraft spends in Taiwan before it flies back. */
export const TIME_IN_TAIWAN_S = 65 * MINUTE;

export const isTaiwan = (iata: string): boolean => PLACES.get(iata)?.zone === 'Asia/Taipei';
export const isWithinTaiwan = ({ from, to }: Hop): boolean => isTaiwan(from) && isTaiwan(to);
export const isHomeAirline = (airline: string): boolean => HOME_AIRLINES.has(airline);

/** Estimates the time of a flight from gate to gate, in seconds. The result is rounded to five minutes. */
export function gateToGateSeconds(hop: Hop): number {
  const { kmh, extraS } = isWithinTaiwan(hop) ? GATE_TO_GATE.turboprop : GATE_TO_GATE.jet;
  const km = kilometresBetween(PLACES.get(hop.from)!, PLACES.get(hop.to)!);
  return Math.round(((km / kmh) * HOUR + extraS) / ROUNDED_TO_S) * ROUNDED_TO_S;
}

/** Returns the time from an aircraft's departure in Taiwan until it is back, in seconds. */
export const roundTripSeconds = (hop: Hop): number =>
  2 * gateToGateSeconds(hop) + (isWithinTaiwan(hop) ? AWAY_S.domestic : AWAY_S.international);
