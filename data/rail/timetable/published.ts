import { once } from '../../lib/once';
import { readRecord } from '../../lib/records';
import type { DayKind } from '../calendar';

// The operators' published times, in a format for each operator. Minutes and seconds count from midnight of the service
// day and continue after the next midnight. Stations are ids of the rail network.

/** Departures of one kind of train at one station of the Airport MRT, in minutes. */
export type StationTimes = {
  days: DayKind[];
  station: string;
  direction: 0 | 1;
  service: 'commuter' | 'express';
  to: string;
  minutes: number[];
};

/** Trips of the Taipei Metro. `minutes` are the departures at the stations, so the last station has none. */
export type ListedTrips = { days: DayKind[]; line: string; trips: { stations: string[]; minutes: number[] }[] };

/**
 * Trips in Kaohsiung. `minutes` are their departures at the first station, and `offsetsS` the seconds from there to
 * each station, which are the same for all trips.
 */
export type FixedDurationTrips = { days: DayKind[]; pattern: string; offsetsS: number[]; minutes: number[] };

/** Headways of a line without a timetable, in minutes. */
export type Headways = {
  days: DayKind[];
  pattern: string;
  periods: { from: number; to: number; shortest: number; longest: number }[];
  /** First and last departure of the day at each station except the terminus. Null if none is published. */
  first: (number | null)[];
  last: (number | null)[];
};

export type RailwayTrain = {
  system: 'THSR' | 'TRA';
  number: string;
  serviceClass?: string;
  /** Only for High Speed Rail, where 1 is northbound. */
  direction?: 0 | 1;
  stops: [station: string, arrivalS: number, departureS: number][];
};

export type PublishedTimes = {
  stationTimes: StationTimes[];
  listedTrips: ListedTrips[];
  /** Trips of a pattern that all have the same running times. */
  fixedDurationTrips: FixedDurationTrips[];
  headways: Headways[];
};

const METRO_TIMES_RECORD = 'rail/metro-times.pack';
const RAILWAY_TIMES_RECORD = 'rail/railway-times.pack';

export const publishedTimes = once(() => readRecord<PublishedTimes>(METRO_TIMES_RECORD).content);
export const railwayTrains = once(() => readRecord<RailwayTrain[]>(RAILWAY_TIMES_RECORD).content);

/** Date of the published timetables, such as "2026-07-09". */
export const timetableDate = once(() => readRecord(METRO_TIMES_RECORD).sources[0].date);
