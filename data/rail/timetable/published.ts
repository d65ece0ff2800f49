import { once } from '../../lib/once';
import { readRecord } from '../../lib/records';
import type { DayKind } from '../calendar';

// What the operators publish, each in its own way. Minutes and seconds count from the service day's midnight and go on
// past the next one. Stations are ids of the network.

/** The departures of one kind of train at one station of the Airport MRT. */
export type StationTimes = {
  days: DayKind[];
  station: string;
  direction: 0 | 1;
  service: 'commuter' | 'express';
  to: string;
  minutes: number[];
};

/** Whole trips of Taipei's lines; the last station has no time. */
export type ListedTrips = { days: DayKind[]; line: string; trips: { stations: string[]; minutes: number[] }[] };

/** Kaohsiung: trips that all take the same time, by their departures at the first station. */
export type EvenTrips = { days: DayKind[]; pattern: string; offsetsS: number[]; minutes: number[] };

/** A line without a timetable. `first` and `last` have a minute for each station of the pattern but the last. */
export type Headways = {
  days: DayKind[];
  pattern: string;
  periods: { from: number; to: number; shortest: number; longest: number }[];
  first: (number | null)[];
  last: (number | null)[];
};

export type RailwayTrain = {
  system: 'THSR' | 'TRA';
  number: string;
  serviceClass?: string;
  /** High Speed Rail only: 1 is northbound. */
  direction?: 0 | 1;
  stops: [station: string, arrivalS: number, departureS: number][];
};

export type PublishedTimes = {
  stationTimes: StationTimes[];
  listedTrips: ListedTrips[];
  evenTrips: EvenTrips[];
  headways: Headways[];
};

const METRO_TIMES_RECORD = 'rail/metro-times.pack';
const RAILWAY_TIMES_RECORD = 'rail/railway-times.pack';

export const publishedTimes = once(() => readRecord<PublishedTimes>(METRO_TIMES_RECORD).content);
export const railwayTrains = once(() => readRecord<RailwayTrain[]>(RAILWAY_TIMES_RECORD).content);

/** The day on which the timetables were taken, 2026-07-09. */
export const timetableDate = once(() => readRecord(METRO_TIMES_RECORD).sources[0].date);
