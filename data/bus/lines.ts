import type { AirportCode } from '../../app/src/core/capabilities';
import { once } from '../lib/once';
import { readRecord } from '../lib/records';
import type { LonLat } from '../rail/network';

/** `sequence` counts from 1 along the whole route, also where the stops before it are not known. */
export type BusLineStop = { name: string; sequence: number; position?: LonLat; atAirport?: true };

/** One direction of a route or of one of its variants. No timetable of any is known. */
export type BusLine = {
  airport: AirportCode;
  /** Of the variant, for both directions: "THB1623-1623A". */
  id: string;
  /** The authority's id, which a route shares with its variants. */
  routeId: string;
  name: string;
  direction: 0 | 1;
  /** Only where it is known; that of a coach was not checked against a list. */
  operator?: string;
  origin?: string;
  destination: string;
  /** The state of its list of stops: a year or a month. */
  date: string;
  stops: BusLineStop[];
  /** The authority's own; never one that we routed. */
  shape?: LonLat[];
};

export const BUS_RECORD = 'buses/lines.pack';

export const busLines = once(() => readRecord<BusLine[]>(BUS_RECORD).content);

export const busLinesOf = (icao: AirportCode): BusLine[] => busLines().filter(({ airport }) => airport === icao);

/** The lines that the newest lists have at the airport's stops. */
export const callingLinesOf = (icao: AirportCode): BusLine[] =>
  busLinesOf(icao).filter(({ stops }) => stops.some(({ atAirport }) => atAirport));

/** Coaches between cities have their licence from the highway bureau. */
export const isCoach = ({ routeId }: BusLine): boolean => routeId.startsWith('THB');
