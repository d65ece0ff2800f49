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
/** `address` is the transponder's, in lower-case hex. `airline` is an ICAO code. */
export type KnownAircraft = { address: string; registration: string; type: string; airline: string };
/** Airline and airports are ICAO codes. */
export type DomesticFlight = { airline: string; number: number; from: string; to: string };

/**
 * Airports are IATA codes. Times are "HH:MM" in each airport's local time, and end in "+1" for an arrival on the next
 * day.
 */
export type WeeklyFlight = {
  code: string;
  from: string;
  to: string;
  departure: string;
  arrival: string;
  /** Seven characters for Monday to Sunday: the day's number from 1 to 7, or "." for a day without this flight. */
  days: string;
  terminal?: string;
  partners?: string[];
};

/**
 * One row of an airport's board, with IATA codes and Taipei time: a departure from this airport or an arrival at it.
 * `type` is the ICAO designator, which only Taoyuan's board has.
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

const createTableReader =
  <Row>(name: string, folder = 'flights') =>
  () =>
    readRecord<Row[]>(`${folder}/${name}.json`).content;

export const readDestinations = createTableReader<Destination>('destinations');
export const readAirlines = createTableReader<Airline>('airlines');
export const readKnownAircraft = createTableReader<KnownAircraft>('aircraft');
export const readDomesticFlights = createTableReader<DomesticFlight>('domestic');
export const readInternationalWeek = createTableReader<WeeklyFlight>('international-week');
export const readLongestRunways = createTableReader<LongestRunway>('runways');

/** The boards for each day. Taoyuan's board was only recorded on the Tuesday, and serves for both days. */
const BOARD_NAMES = {
  monday: ['tuesday-rctp', 'monday-rcss', 'monday-rckh', 'monday-rcmq'],
  tuesday: ['tuesday-rctp', 'tuesday-rcss', 'tuesday-rckh', 'tuesday-rcmq'],
};

/** Returns the flights on the boards of all four airports on a recorded day. */
export const readBoards = (day: keyof typeof BOARD_NAMES): RecordedFlight[] =>
  BOARD_NAMES[day].flatMap((name) => createTableReader<RecordedFlight>(name, 'boards')());
