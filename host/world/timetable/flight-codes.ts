import { AIRLINES } from '../places';
import type { Service } from './timetable';

/** Returns the airline's part of a flight code: BR for BR192. */
export const airlineOf = (code: string): string => code.slice(0, 2);

/** Returns the number in a flight code: 192 for BR192. */
export const numberOf = (code: string): number => Number.parseInt(code.slice(2), 10);

/** Returns the fields of a service that follow from its flight code. The airline must be in `AIRLINES`. */
export function identityOf(code: string): Pick<Service, 'code' | 'airline' | 'callsign'> {
  const airline = AIRLINES.get(airlineOf(code))!;
  return { code, airline: airline.iata, callsign: `${airline.icao}${numberOf(code)}` };
}
