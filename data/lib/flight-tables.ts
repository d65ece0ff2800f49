import { readRecord } from './records';

export type Destination = {
  iata: string;
  icao: string;
  name: string;
  nameEn: string;
  city: string;
  country: string;
  latitude: number;
  longitude: number;
};
export type Airline = { iata: string; icao: string; name: string; nameEn: string };
/** `address`: of the transponder, in lower-case hex; `airline`: ICAO code. */
export type KnownAircraft = { address: string; registration: string; type: string; airline: string };
/** Airline and airports by ICAO code. */
export type DomesticFlight = { airline: string; number: number; from: string; to: string };

/** Airports by IATA code, times as "HH:MM" on their own clocks; an arrival on the next day ends in "+1". */
export type WeeklyFlight = {
  code: string;
  from: string;
  to: string;
  departure: string;
  arrival: string;
  /** Seven letters from Monday on, "." where it doesn't fly. */
  days: string;
  terminal?: string;
  partners?: string[];
};

/**
 * One line of a board, by IATA code: a departure or an arrival at its own airport, in Taipei time. `type` is the ICAO
 * designator; only Taoyuan's board says it.
 */
export type RecordedFlight = {
  code: string;
  from: string;
  to: string;
  type?: string;
  terminal?: string;
  partners?: string[];
} & ({ departure: string; arrival?: undefined } | { arrival: string; departure?: undefined });

export type RunwayEndPlace = { name: string; latitude: number; longitude: number };
export type LongestRunway = { airport: string; elevationM: number; ends: [RunwayEndPlace, RunwayEndPlace] };

const table =
  <Row>(name: string, folder = 'flights') =>
  () =>
    readRecord<Row[]>(`${folder}/${name}.json`).content;

export const readDestinations = table<Destination>('destinations');
export const readAirlines = table<Airline>('airlines');
export const readKnownAircraft = table<KnownAircraft>('aircraft');
export const readDomesticFlights = table<DomesticFlight>('domestic');
export const readInternationalWeek = table<WeeklyFlight>('international-week');
export const readLongestRunways = table<LongestRunway>('runways');

/** The boards of a day. Taoyuan's is that of the Tuesday on both. */
export const readBoards = (day: 'monday' | 'tuesday'): RecordedFlight[] =>
  ['tuesday-rctp', `${day}-rcss`, `${day}-rckh`, `${day}-rcmq`].flatMap((name) =>
    table<RecordedFlight>(name, 'boards')(),
  );
