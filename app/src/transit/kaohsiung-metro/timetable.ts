// All times are Unix seconds. A service day is a calendar day in Taipei.

import { smoothstep } from '../../core/plan';
import { asRecord, isFiniteNumber } from '../../core/readers';
import { taipeiDate } from '../../core/taipei-time';
import { kaohsiungTerminusName } from '../kit/cards/identity';
import { itemsOrEmpty } from '../kit/feed-fields';
import type { TrackPoint } from '../kit/network-data';
import type { NextTrainRow } from '../kit/next-trains';
import type { ArrivalRow } from '../kit/sound/station-audio';
import { INTERCHANGE, KAOHSIUNG_LINES, type KaohsiungLine } from './rail-data';

type Stop = { station: string; distance: number };
type Direction = 0 | 1;

/** In direction 0, trains run in the order of the stops. */
export type TimetablePath = { points: TrackPoint[]; loop?: boolean; stops: Stop[] };

/** The content of /static/data/kaohsiung-timetable.json. */
export type KaohsiungTimetable = {
  /** By date, as YYYYMMDD. True for weekends and holidays. */
  calendar: Record<string, boolean | undefined>;
  /**
   * By line and kind of day. `departures` has a list for each direction, in minutes since midnight of the service day.
   */
  schedules: Record<
    KaohsiungLine,
    Record<string, { departures: number[][]; source: string; updated: string } | undefined>
  >;
  paths: Record<KaohsiungLine, TimetablePath>;
  /**
   * For each line and direction: seconds between a trip's departure in `schedules` and its departure from each stop.
   */
  offsets: Record<KaohsiungLine, number[][]>;
};

/** All trips of one line in one direction on one service day. Stops and distances are in the direction of travel. */
type Service = {
  line: KaohsiungLine;
  direction: Direction;
  kind: string;
  serviceDay: string;
  source: string;
  sourceUpdated: string;
  stops: readonly Stop[];
  offsets: readonly number[];
  /** Departure times of the trips as the schedule lists them, to which the `offsets` are added. */
  listedDepartures: number[];
  createId(listedDeparture: number): string;
};

export type TimetableTrainEstimate = Omit<Service, 'listedDepartures' | 'createId'> & {
  id: string;
  /** Departure time of the trip as the schedule lists it, Unix seconds. */
  reference: number;
  distance: number;
  estimatedSpeed: number;
  /** The run from `previous` to `next`. `endDistance` is the distance of `next` along the line. */
  run: { endDistance: number; lengthM: number; durationS: number };
  previous: string;
  next: string;
  estimatedArrivalAt: number;
  phase: string;
  estimated: true;
  trainId: null;
  observedAt: null;
};

const TIMETABLE_ESTIMATE = 'official-timetable-estimate';
const DAY_S = 86_400;
const TAIPEI_AHEAD_S = 28_800;
const DWELL_S = 20;
const LISTED_AHEAD_S = 10_800;
const AUDIBLE = { aheadS: 30, afterS: 5 };

/** Returns null if the file is missing, of another kind, or incomplete. */
export function readKaohsiungTimetable(file: unknown): KaohsiungTimetable | null {
  const { airport, mode, calendar, schedules, paths, offsets } = asRecord(file);
  function isComplete(line: KaohsiungLine): boolean {
    const stopCount = itemsOrEmpty(asRecord(asRecord(paths)[line])['stops']).length;
    const travelTimes = itemsOrEmpty(asRecord(offsets)[line]); // a list for each direction
    const hasTimeForEachStop = (direction: 0 | 1) =>
      itemsOrEmpty(travelTimes[direction]).filter(isFiniteNumber).length === stopCount;
    return stopCount > 1 && hasTimeForEachStop(0) && hasTimeForEachStop(1);
  }
  if (airport !== 'RCKH' || mode !== TIMETABLE_ESTIMATE || !KAOHSIUNG_LINES.every(isComplete)) return null;
  return { calendar: asRecord(calendar), schedules: asRecord(schedules), paths, offsets } as KaohsiungTimetable;
}

const serviceDateKey = (time: number): string => taipeiDate(time * 1000).replaceAll('-', '');
const serviceDayStart = (now: number): number => Math.floor((now + TAIPEI_AHEAD_S) / DAY_S) * DAY_S - TAIPEI_AHEAD_S;

/**
 * Returns the kind of day whose schedule applies. The metro runs later on evenings before a day off, so tomorrow
 * matters, too.
 */
function selectScheduleKind({ calendar }: KaohsiungTimetable, dayStart: number, line: KaohsiungLine): string | null {
  const isOff = calendar[serviceDateKey(dayStart)];
  const isOffTomorrow = calendar[serviceDateKey(dayStart + DAY_S)];
  if (isOff === undefined || isOffTomorrow === undefined) return null;
  if (line === 'C') return isOff ? 'holiday' : 'weekday';
  if (isOff) return isOffTomorrow ? 'saturday' : 'sunday';
  return isOffTomorrow ? 'before_holiday' : 'weekday';
}

function servicesOn(timetable: KaohsiungTimetable, dayStart: number, line: KaohsiungLine): Service[] {
  const kind = selectScheduleKind(timetable, dayStart, line);
  const schedule = kind && timetable.schedules[line]?.[kind];
  if (!schedule) return [];
  const { stops } = timetable.paths[line];
  const length = stops[stops.length - 1].distance;
  const serviceDay = serviceDateKey(dayStart);
  return ([0, 1] as const).map((direction) => ({
    line,
    direction,
    kind,
    serviceDay,
    source: schedule.source,
    sourceUpdated: schedule.updated,
    stops: direction
      ? stops.map(({ station, distance }) => ({ station, distance: length - distance })).reverse()
      : stops,
    offsets: timetable.offsets[line][direction],
    listedDepartures: (schedule.departures[direction] ?? []).map((minute) => dayStart + 60 * minute),
    createId: (listedDeparture) => `KHH-TT-${line}-${direction}-${serviceDay}-${(listedDeparture - dayStart) / 60}`,
  }));
}

const serviceCache = new WeakMap<KaohsiungTimetable, { today: number; services: Service[] }>();

/**
 * Returns the trips of yesterday, today and tomorrow. Yesterday's last trains run after midnight. Cached until the day
 * ends.
 */
function servicesAround(timetable: KaohsiungTimetable | null, now: number): Service[] {
  if (!timetable || !Number.isFinite(now)) return [];
  const today = serviceDayStart(now);
  if (serviceCache.get(timetable)?.today !== today) {
    const dayStarts = [today - DAY_S, today, today + DAY_S];
    serviceCache.set(timetable, {
      today,
      services: dayStarts.flatMap((dayStart) =>
        KAOHSIUNG_LINES.flatMap((line) => servicesOn(timetable, dayStart, line)),
      ),
    });
  }
  return serviceCache.get(timetable)!.services;
}

/** Returns an estimate for every trip under way. */
export function estimateKaohsiungTrains(timetable: KaohsiungTimetable | null, now: number): TimetableTrainEstimate[] {
  return servicesAround(timetable, now).flatMap(({ listedDepartures, createId, ...service }) => {
    const firstDepartureOffset = service.offsets[0];
    const lastDepartureOffset = service.offsets[service.offsets.length - 1];
    const isUnderWay = (listedDeparture: number) =>
      now - listedDeparture >= firstDepartureOffset - DWELL_S && now - listedDeparture < lastDepartureOffset;
    return listedDepartures.filter(isUnderWay).map((listedDeparture) => {
      const initialPosition = {
        distance: 0,
        estimatedSpeed: 0,
        run: { endDistance: 0, lengthM: 0, durationS: 0 },
        previous: '',
        next: '',
        estimatedArrivalAt: 0,
        phase: '',
      };
      return advanceEstimate(
        {
          ...service,
          ...initialPosition,
          id: createId(listedDeparture),
          reference: listedDeparture,
          estimated: true,
          trainId: null,
          observedAt: null,
        },
        now,
      );
    });
  });
}

/** Updates a trip's estimate for the time `now`, and returns it. */
export function advanceEstimate(estimate: TimetableTrainEstimate, now: number): TimetableTrainEstimate {
  const { stops, offsets: departureOffsets, reference: listedDeparture, run } = estimate;
  const elapsed = now - listedDeparture;
  let previousIndex = 0;
  while (previousIndex < stops.length - 2 && elapsed >= departureOffsets[previousIndex + 1]) previousIndex++;
  const previous = stops[previousIndex];
  const next = stops[previousIndex + 1];
  const departure = departureOffsets[previousIndex];
  const arrival = departureOffsets[previousIndex + 1] - DWELL_S;
  estimate.previous = previous.station;
  estimate.next = next.station;
  estimate.estimatedArrivalAt = listedDeparture + arrival;
  run.endDistance = next.distance;
  run.lengthM = next.distance - previous.distance;
  run.durationS = Math.max(1, arrival - departure);

  const isStanding = elapsed < departure || elapsed >= arrival;
  const progress = elapsed >= arrival ? 1 : Math.max(0, (elapsed - departure) / run.durationS);
  estimate.phase = isStanding ? '推估停站' : '時刻表推估行駛';
  estimate.distance = previous.distance + run.lengthM * smoothstep(0, 1, progress);
  estimate.estimatedSpeed = Math.max(0, (run.lengthM * smoothstepSlope(progress)) / run.durationS);
  return estimate;
}

/** Derivative of `smoothstep` from 0 to 1. */
const smoothstepSlope = (progress: number): number => 6 * progress * (1 - progress);

function stopIndex({ stops }: Service, stationId: string): number {
  const id = stationId === INTERCHANGE.orangeCode ? INTERCHANGE.id : stationId;
  return stops.findIndex(({ station }) => station === id);
}

/** Returns when the next train of a service departs from a stop. Infinity after the last one. */
function findNextDeparture({ listedDepartures, offsets }: Service, stop: number, now: number): number {
  const departures = listedDepartures.map((listedAt) => listedAt + offsets[stop]);
  return Math.min(...departures.filter((time) => time >= now));
}

/** Returns the next train of each line and direction within three hours. */
export function nextKaohsiungArrivals(
  timetable: KaohsiungTimetable | null,
  stationId: string,
  now: number,
  names: Readonly<Record<string, string>> = {},
): NextTrainRow[] {
  const earliest = new Map<string, NextTrainRow>();
  for (const service of servicesAround(timetable, now)) {
    const { line, direction, stops } = service;
    const index = stopIndex(service, stationId);
    const isCircular = line === 'C';
    const isTerminus = !isCircular && index === stops.length - 1;
    if (index < 0 || isTerminus) continue;
    const departure = findNextDeparture(service, index, now);
    const arrival = departure - DWELL_S;
    const key = line + direction;
    const earliestArrival = earliest.get(key)?.arrival ?? Infinity;
    if (arrival > now + LISTED_AHEAD_S || arrival >= earliestArrival) continue;
    const next = stops[(index + 1) % stops.length].station;
    const destination = kaohsiungTerminusName({ line, direction, next: names[next] || next });
    earliest.set(key, { line, destination, arrival, departure, estimated: true });
  }
  return [...earliest.values()].sort((a, b) => a.line.localeCompare(b.line) || a.arrival - b.arrival);
}

/**
 * Returns the trains whose announcements may be heard at a station: those that approach, stand there or have just
 * departed. Light rail trains are left out, because their stops have no announcements.
 */
export function listStationSoundRows(
  timetable: KaohsiungTimetable | null,
  station: string,
  now: number,
): (ArrivalRow & { line: KaohsiungLine })[] {
  const rows: (ArrivalRow & { line: KaohsiungLine })[] = [];
  for (const service of servicesAround(timetable, now)) {
    const { line, direction, offsets, listedDepartures, createId } = service;
    const index = stopIndex(service, station);
    const hasAnnouncements = line !== 'C';
    if (!hasAnnouncements || index < 0) continue;
    for (const listedDeparture of listedDepartures) {
      const departure = listedDeparture + offsets[index];
      const arrival = departure - DWELL_S;
      const isAudible = arrival <= now + AUDIBLE.aheadS && departure >= now - AUDIBLE.afterS;
      if (!isAudible) continue;
      const trip_id = createId(listedDeparture);
      rows.push({ station, line, direction, trip_id, arrival, departure, time_basis: TIMETABLE_ESTIMATE });
    }
  }
  return rows.sort((a, b) => a.arrival - b.arrival);
}
