import type { AirportCode } from '../../app/src/core/capabilities';
import { once } from '../lib/once';
import { readRecord } from '../lib/records';
import type { LonLat } from '../rail/network';

/**
 * A stop of a route. `sequence` is its number on the full route, from 1. Numbers are skipped where our data lacks a
 * stop.
 */
export type BusLineStop = { name: string; sequence: number; position?: LonLat; atAirport?: true };

/** One direction of a route, or of a variant of a route. */
export type BusLine = {
  airport: AirportCode;
  /** Id of the variant, the same for both directions: "THB1623-1623A". */
  id: string;
  /** The transport authority's id, which a route shares with its variants. */
  routeId: string;
  name: string;
  direction: 0 | 1;
  /** Undefined if unknown. Operators of coaches have not been checked against an official list. */
  operator?: string;
  origin?: string;
  destination: string;
  /** Year or month of the list of stops, such as "2026-09". */
  date: string;
  stops: BusLineStop[];
  /** The route's path as the authority published it. */
  shape?: LonLat[];
};

export const BUS_RECORD = 'buses/lines.pack';

export const busLines = once(() => readRecord<BusLine[]>(BUS_RECORD).content);

export const busLinesNear = (icao: AirportCode): BusLine[] => busLines().filter(({ airport }) => airport === icao);

/** The lines that call at the airport's stops, by the latest data. */
export const linesServingAirport = (icao: AirportCode): BusLine[] =>
  busLinesNear(icao).filter(({ stops }) => stops.some(({ atAirport }) => atAirport));

/** Whether the line is an intercity coach. The highway bureau licenses these, and its ids begin with THB. */
export const isCoach = ({ routeId }: BusLine): boolean => routeId.startsWith('THB');
