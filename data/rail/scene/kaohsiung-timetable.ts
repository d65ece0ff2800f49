import { nearestPointOnPolyline, type PlanPoint, polylineLength } from '../../../app/src/core/plan';
import { nextDate } from '../../../host/world/taipei';
import { round2 } from '../../lib/plan';
import { type DayKind, isDayOff } from '../calendar';
import { codeOf, patternOf } from '../network';
import { OPERATOR_PAGES } from '../operator-pages';
import { timetableDate } from '../timetable/published';
import { tripsOnDayKind } from '../timetable/timetable';
import {
  KAOHSIUNG_LINES,
  type KaohsiungLine,
  kaohsiungLinePaths,
  kaohsiungTransit,
  toSceneStationCode,
} from './kaohsiung';

// All dates that the scene can show, and one more at each end, because it also reads the timetables of the day before
// and the day after.
const CALENDAR = { first: '2024-12-31', last: '2076-01-01' };
const METRO_KINDS = {
  weekday: 'weekday',
  before_holiday: 'before_holiday',
  saturday: 'saturday',
  sunday: 'sunday',
} as const;
const DAY_KINDS: Record<KaohsiungLine, Record<string, DayKind>> = {
  R: METRO_KINDS,
  O: METRO_KINDS,
  C: { weekday: 'weekday', holiday: 'sunday' },
};

/** The timetable in the format of Kaohsiung's scene, with only the stations that exist there. */
export function kaohsiungTimetable() {
  const lines = Object.keys(KAOHSIUNG_LINES) as KaohsiungLine[];
  const mapLines = <Value>(getValue: (line: KaohsiungLine) => Value) =>
    Object.fromEntries(lines.map((line) => [line, getValue(line)])) as Record<KaohsiungLine, Value>;
  const isDayOffByDate: Record<string, boolean> = {};
  for (let date = CALENDAR.first; date <= CALENDAR.last; date = nextDate(date)) {
    isDayOffByDate[date.replaceAll('-', '')] = isDayOff(date);
  }
  return {
    airport: 'RCKH',
    mode: 'official-timetable-estimate',
    calendar: isDayOffByDate,
    schedules: mapLines(schedulesOf),
    paths: mapLines(describePathWithStops),
    offsets: mapLines((line) =>
      departuresByDirection(line, 'weekday').map(([firstTrip]) => secondsAfterStart(firstTrip)),
    ),
  };
}

/** Codes of the line's stations that the scene shows, in running order. */
function shownStationCodesOf(line: KaohsiungLine): string[] {
  const { patterns, lastShownStation } = KAOHSIUNG_LINES[line];
  const codes = patternOf(patterns[0]).stations.map(codeOf);
  return lastShownStation ? codes.slice(0, codes.indexOf(lastShownStation) + 1) : codes;
}

/** Departures of one train at the scene's stations, in seconds from midnight. */
type TripDepartures = number[];

/**
 * Returns each departure in seconds after the start of the minute in which the trip begins, because the schedules give
 * the start of a trip only to the minute.
 */
function secondsAfterStart(trip: TripDepartures): number[] {
  const startMinute = Math.floor(trip[0] / 60);
  return trip.map((departure) => departure - startMinute * 60);
}

/** Returns the line's trips on a kind of day: first those in direction 0, then those in direction 1. */
function departuresByDirection(line: KaohsiungLine, dayKind: DayKind): TripDepartures[][] {
  const codes = shownStationCodesOf(line);
  return KAOHSIUNG_LINES[line].patterns.map((id) =>
    tripsOnDayKind(patternOf(id).system, dayKind)
      .filter(({ pattern }) => pattern?.id === id)
      .map(({ stops }) =>
        stops.filter(({ station }) => codes.includes(codeOf(station))).map(({ departure }) => departure),
      ),
  );
}

function schedulesOf(line: KaohsiungLine) {
  const source = OPERATOR_PAGES[patternOf(KAOHSIUNG_LINES[line].patterns[0]).system];
  return Object.fromEntries(
    Object.entries(DAY_KINDS[line]).map(([scheduleName, dayKind]) => {
      const startMinutes = departuresByDirection(line, dayKind).map((trips) =>
        trips.map(([start]) => Math.floor(start / 60)),
      );
      return [scheduleName, { departures: startMinutes, source, updated: timetableDate() }];
    }),
  );
}

function describePathWithStops(line: KaohsiungLine) {
  const points = kaohsiungLinePaths()[line];
  const plan = points.map(([x, , z]): PlanPoint => [x, z]);
  const positions = new Map(kaohsiungTransit().stations.map(({ id, position }) => [id, position]));
  const stops = shownStationCodesOf(line).map((code, index, codes) => {
    const station = toSceneStationCode(code);
    const isLastStop = index === codes.length - 1;
    const [x, , z] = positions.get(station)!;
    return {
      station,
      distance: round2(isLastStop ? polylineLength(plan) : nearestPointOnPolyline(plan, [x, z]).along),
    };
  });
  return { points, loop: line === 'C', stops };
}
