/*
 * Converts the published times of metros and railways to a common form, with station ids such as
 * "TYMC:A1" that carry their system. Metro times come in four shapes, depending on what a source
 * offers: departures per station, whole trips, departures with fixed offsets, or headways with
 * first and last trains. Metro times are in minutes of the service day and railway times in
 * seconds. Rows that need a pattern or a railway station are matched against the network read
 * earlier, and a mismatch there throws an error that names the file.
 */
import type { DayKind } from '../../rail/calendar';
import { codeOf, type RailNetwork, type RailPattern } from '../../rail/network';
import type {
  FixedDurationTrips,
  Headways,
  ListedTrips,
  PublishedTimes,
  RailwayTrain,
  StationTimes,
} from '../../rail/timetable/published';
import type { SourceFolder } from '../source-folder';

const FIRST_MINUTE_OF_DAY = 3 * 60; // departures before this minute belong to the previous service day
const WORKING_DAYS: DayKind[] = ['weekday', 'before_holiday'];
const DAYS_OFF: DayKind[] = ['saturday', 'sunday'];
/**
 * The keys must equal the labels in the source files. The label 假日 covers both days off here but
 * only Saturday in the table of four, so the two tables cannot be swapped.
 */
const DAYS_OF_TWO_TIMETABLES: Record<string, DayKind[]> = { 平日: WORKING_DAYS, 假日: DAYS_OFF };
const DAYS_OF_FOUR_TIMETABLES: Record<string, DayKind[]> = {
  平日: ['weekday'],
  假日前一天: ['before_holiday'],
  假日: ['saturday'],
  周日: ['sunday'],
};
const WITHOUT_TIMETABLE = ['TRTC:BR', 'TMRT:G'];
const AIRPORT_MRT_SERVICES = { 1: 'commuter', 2: 'express' } as const;
// Stations that have another name on the map than in the railway's timetable.
const MAPPED_NAMES: Record<string, string> = { 左營: '左營(舊城)', 新城: '新城 (太魯閣)' };

/** Converts a time such as "06:30" to minutes of the service day, which ends after midnight. */
function minuteOf(clock: string): number {
  // The clock needs two digits for the hour, since the positions are fixed. "06:30" gives 390,
  // while "00:15" gives 15, which is before 180 and so becomes 1455.
  const minute = Number(clock.slice(0, 2)) * 60 + Number(clock.slice(3, 5));
  return minute < FIRST_MINUTE_OF_DAY ? minute + 1440 : minute;
}

export function readMetroTimes(files: SourceFolder, { patterns }: RailNetwork): PublishedTimes {
  return {
    stationTimes: readStationTimes(files),
    listedTrips: readListedTrips(files),
    fixedDurationTrips: readFixedDurationTrips(files, patterns),
    headways: readHeadways(files, patterns),
  };
}

function readStationTimes(files: SourceFolder): StationTimes[] {
  type Row = { station: string; direction: 0 | 1; to: string; day: string; departures: [string, 1 | 2][] };
  const file = 'rail/metro-timetables.json.gz';
  const rows = files.readJson<{ TYMC?: Row[] }>(file).TYMC;
  if (!rows?.length) throw files.createFileError(file, 'holds no times of the Airport MRT');
  // Each row mixes both services, so it is split into one entry per service code, and a service
  // without departures is dropped. Sorting follows the conversion, so that trains after midnight
  // come last: 06:00 and 00:05 with code 1 and 06:07 with code 2 give [360, 1445] for commuter and
  // [367] for express.
  return rows.flatMap(({ station, direction, to, day, departures }) =>
    ([1, 2] as const)
      .map((serviceCode) => ({
        days: DAYS_OF_TWO_TIMETABLES[day],
        station: `TYMC:${station}`,
        direction,
        service: AIRPORT_MRT_SERVICES[serviceCode],
        to: `TYMC:${to}`,
        minutes: departures
          .filter(([, code]) => code === serviceCode)
          .map(([clock]) => minuteOf(clock))
          .sort((left, right) => left - right),
      }))
      .filter(({ minutes }) => minutes.length),
  );
}

function readListedTrips(files: SourceFolder): ListedTrips[] {
  type Row = { line: string; weekdays: number[]; trips: [string, number | null][][] };
  function kindsOf(weekday: number): DayKind[] {
    // Weekdays count from 0 for Sunday to 6 for Saturday. Any day between them stands for both
    // kinds of working day, so the caller removes the duplicates: 1 to 5 give ten kinds, of which
    // two remain.
    if (weekday === 0) return ['sunday'];
    return weekday === 6 ? ['saturday'] : WORKING_DAYS;
  }
  // The minutes leave out the last stop and are thus one shorter than the stations. Number turns
  // null into 0, so only that last stop can go without a minute.
  return files.readJson<Row[]>('rail/taipei-metro-trips.json.gz').map(({ line, weekdays, trips }) => ({
    days: [...new Set(weekdays.flatMap(kindsOf))],
    line,
    trips: trips.map((stops) => ({
      stations: stops.map(([code]) => `TRTC:${code}`),
      minutes: stops.slice(0, -1).map(([, minute]) => Number(minute)),
    })),
  }));
}

function readFixedDurationTrips(files: SourceFolder, patterns: RailPattern[]): FixedDurationTrips[] {
  type Row = { line: string; stations: string[]; offsets: number[]; departures: Record<string, number[]> };
  const file = 'rail/kaohsiung-departures.json';
  return files.readJson<Row[]>(file).flatMap(({ line, stations, offsets, departures }) => {
    const isLightRail = line === 'C';
    const system = isLightRail ? 'KLRT' : 'KRTC';
    // The whole station list must agree in order, not just the line, because the offsets are
    // applied to the pattern's stations by position. The opposite direction therefore needs a
    // pattern of its own.
    const pattern = patterns.find((p) => p.system === system && p.stations.map(codeOf).join() === stations.join());
    if (!pattern) throw files.createFileError(file, `lists other stations for line ${line} than its pattern`);
    const daysByTimetable = isLightRail ? DAYS_OF_TWO_TIMETABLES : DAYS_OF_FOUR_TIMETABLES;
    // Goes through the expected timetables, not those in the file, so that a missing or empty one
    // stops the import. Each row yields two entries for the light rail and four for the other
    // lines.
    return Object.entries(daysByTimetable).map(([timetable, days]) => {
      if (!departures[timetable]?.length)
        throw files.createFileError(file, `has no departures of line ${line} on ${timetable}`);
      return { days, pattern: pattern.id, offsetsS: offsets, minutes: departures[timetable] };
    });
  });
}

function readHeadways(files: SourceFolder, patterns: RailPattern[]): Headways[] {
  type Frequency = { line: string; day: string; headways: [string, string, number, number][] };
  const operators = files.readJson<Record<string, { frequency: Frequency[] }>>('rail/metro-travel-times.json');
  const findFirstAndLastTrains = createFirstAndLastTrainFinder(files);
  return patterns
    .filter(({ system, line }) => WITHOUT_TIMETABLE.includes(`${system}:${line}`))
    .flatMap((pattern) => {
      // Looked up once per pattern and repeated in the entry of each timetable. Both lists follow
      // the pattern's stations without the terminus.
      const firstAndLastTrains = findFirstAndLastTrains(pattern);
      return operators[pattern.system].frequency
        .filter(({ line }) => line === pattern.line)
        .map(({ day, headways }) => ({
          days: DAYS_OF_TWO_TIMETABLES[day],
          pattern: pattern.id,
          periods: headways
            .map(([start, end, shortest, longest]) => ({ from: minuteOf(start), to: minuteOf(end), shortest, longest }))
            .sort((left, right) => left.from - right.from),
          first: firstAndLastTrains.map(({ first }) => first),
          last: firstAndLastTrains.map(({ last }) => last),
        }));
    });
}

/**
 * Returns a function that gives the departures of the first and the last train at each station of a pattern except its
 * terminus, in minutes after midnight. They are null where none are published.
 */
function createFirstAndLastTrainFinder(files: SourceFolder) {
  type Row = [station: string, to: string, type: number, days: string, first: string, last: string];
  // Read once here, so that the returned function can serve many patterns without decompressing
  // the file again.
  const rowsBySystem = files.readJson<Record<string, Row[]>>('rail/metro-first-last.json.gz');
  return ({ system, stations }: RailPattern): { first: number | null; last: number | null }[] => {
    const codes = stations.map(codeOf);
    const terminus = codes.at(-1);
    return codes.slice(0, -1).map((code) => {
      // The destination tells the two directions apart at the same station. Rows for trains that
      // end short of the pattern's terminus do not match.
      const row = rowsBySystem[system].find(([station, to]) => station === code && to === terminus);
      // The nulls keep the list in step with the stations; leaving the entry out would shift all
      // later ones.
      if (!row) return { first: null, last: null };
      const [, , , , first, last] = row;
      return { first: minuteOf(first), last: minuteOf(last) };
    });
  };
}

export function readRailwayTrains(files: SourceFolder, { stations }: RailNetwork): RailwayTrain[] {
  type HighSpeed = { train: string; direction: 0 | 1; stops: [string, string, string][] };
  type Conventional = { train: string; carName: string; typeName: string; stops: Stop[] };
  type Stop = { name: string; arrSec: number; depSec: number };
  const highSpeedFile = 'rail/hsr-timetable-2026-07-09.json';
  const conventionalFile = 'rail/tra-timetable-2026-07-09.json.gz';
  const knownStations = new Set(stations.map(({ id }) => id));
  function checkStation(file: string, station: string): string {
    if (!knownStations.has(station)) throw files.createFileError(file, `names the unknown station ${station}`);
    return station;
  }
  // Numbers lose their leading zeros, so "0803" becomes "803". The clock times are converted to
  // seconds to agree with the other railway, and an arrival at 00:10 becomes 87000, which keeps it
  // after the stops before midnight.
  const highSpeed = files.readJson<HighSpeed[]>(highSpeedFile).map(
    ({ train, direction, stops }): RailwayTrain => ({
      system: 'THSR',
      number: String(Number(train)),
      direction,
      stops: stops.map(([code, arrival, departure]) => [
        checkStation(highSpeedFile, `THSR:${code}`),
        minuteOf(arrival) * 60,
        minuteOf(departure) * 60,
      ]),
    }),
  );
  // These times are already in seconds and pass unchanged. Stations are identified by name, so a
  // name that differs on the map must be replaced before the check, or the import would stop at
  // 左營.
  const conventional = files.readJson<{ trains: Conventional[] }>(conventionalFile).trains.map(
    ({ train, typeName, carName, stops }): RailwayTrain => ({
      system: 'TRA',
      number: train,
      serviceClass: trainClassOf(typeName, carName),
      stops: stops.map(({ name, arrSec, depSec }) => [
        checkStation(conventionalFile, `TRA:${MAPPED_NAMES[name] ?? name}`),
        arrSec,
        depSec,
      ]),
    }),
  );
  return [...highSpeed, ...conventional];
}

/**
 * Returns the class of a train as passengers know it. The source names the type of train, and adds notes on its cars.
 */
function trainClassOf(category: string, nameWithNotes: string): string {
  // Other types keep the name up to its first bracket, so "莒光(…)" becomes "莒光".
  if (category !== '自強') return nameWithNotes.replace(/\(.*/, '');
  if (nameWithNotes.includes('3000')) return '自強(3000)';
  // The opening bracket is part of the search, so that only a note that begins with this character
  // counts.
  if (nameWithNotes.includes('(普')) return '普悠瑪';
  return nameWithNotes.includes('(太') ? '太魯閣' : category;
}
