import type { RunningDirection } from '../network-data';
import type { ArrivalRow } from '../sound/station-audio';

// All times in this file are Unix seconds on the server's clock. Missing or impossible times are NaN.

export type AirportMrtType = 'commuter' | 'express';
export type TimelineEntry = { station: string; arrival: number; departure: number };
/** Ids of the stations between which a train runs. Equal ids mean that it stands at that station. */
export type TrainSegment = [from: string, to: string];

export type MetroTrainReport = {
  id: string;
  /** The model of the train. Can differ from `service_type`, which says where the train stops. */
  vehicle_type: AirportMrtType;
  service_type: AirportMrtType;
  /** S runs towards the airport and Zhongli, N towards Taipei. */
  direction: RunningDirection;
  sequence: string;
  trip_id: string;
  vehicle_no: string;
  destination_name: string;
  observed_at: number;
  segment: TrainSegment;
  timeline: TimelineEntry[];
  origin: string;
  origin_departure: number;
  /** "timetable" if the position was computed from the timetable, without a live report. */
  position_basis: string;
  valid_until: number;
  timetable_fetched_at: number;
};

export type AirportLineArrival = ArrivalRow & {
  service_type: AirportMrtType;
  /** Id of the train's last station. */
  destination: string;
  platform: string;
  time_basis: string;
};

/** The response of /api/metro for Taoyuan. */
export type MetroReport = {
  /** "live_estimated", "timetable_estimated", "stale" or "loading". */
  status: string;
  message: string;
  trains: MetroTrainReport[];
  arrivals: Record<string, AirportLineArrival[]>;
  station_names: Record<string, string>;
  observed_at: number;
  fetched_at: number;
  server_time: number;
  source: string;
};

const MAX_LIVE_AGE_S = 90;
const TIMETABLE_AGE_S = { min: -120, max: 7200 };
const JUST_ARRIVED_S = 30;

export const isTimetableBased = (train: Pick<MetroTrainReport, 'position_basis'>): boolean =>
  train.position_basis === 'timetable';

/** Whether the last response, received at `receivedAt`, is recent. The positions in it can be older. */
export const isResponseFresh = (now: number, receivedAt: number): boolean => now - receivedAt <= MAX_LIVE_AGE_S;

export const isFeedLive = (feed: MetroReport, now: number, receivedAt: number): boolean =>
  feed.status === 'live_estimated' && now - feed.observed_at <= MAX_LIVE_AGE_S && isResponseFresh(now, receivedAt);

export function isTrainReportValid(
  train: MetroTrainReport,
  feed: MetroReport,
  now: number,
  receivedAt: number,
): boolean {
  if (!isTimetableBased(train)) {
    return isFeedLive(feed, now, receivedAt) && now - train.observed_at <= MAX_LIVE_AGE_S;
  }
  const age = now - train.timetable_fetched_at;
  return now < train.valid_until && age >= TIMETABLE_AGE_S.min && age <= TIMETABLE_AGE_S.max;
}

/** Returns the stations between which a train runs. For timetable-based trains, writes them into `into`. */
export function segmentAt(train: MetroTrainReport, now: number, into: TrainSegment = ['', '']): TrainSegment | null {
  if (!isTimetableBased(train)) return train.segment;
  const { timeline } = train;
  for (let i = 0; i < timeline.length; i++) {
    const stop = timeline[i];
    const isStanding = stop.arrival <= now && now < stop.departure;
    const isBetweenStops = i + 1 < timeline.length && stop.departure <= now && now < timeline[i + 1].arrival;
    if (!isStanding && !isBetweenStops) continue;
    into[0] = stop.station;
    into[1] = timeline[isStanding ? i : i + 1].station;
    return into;
  }
  return null;
}

/**
 * For a timetable-based train, returns its report with the segment on which it runs at `now`, or null before and after
 * its trip. Returns other reports unchanged.
 */
export function timetableSegment(report: MetroTrainReport, now: number): MetroTrainReport | null {
  if (!isTimetableBased(report)) return report;
  const segment = segmentAt(report, now);
  return segment && { ...report, segment };
}

export function nextStop(
  train: MetroTrainReport,
  estimate: { next: string } | null,
  now: number,
): TimelineEntry | null {
  const [from, to] = segmentAt(train, now) ?? train.segment;
  const currentStation = from === to ? from : undefined;
  const stopsAhead = train.timeline.filter(
    ({ station, arrival }) => station !== currentStation && arrival >= now - JUST_ARRIVED_S,
  );
  return stopsAhead.find(({ station }) => station === estimate?.next) ?? stopsAhead[0] ?? null;
}
