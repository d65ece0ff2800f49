import type { RunningDirection } from '../network-data';
import type { ArrivalRow } from '../sound/station-audio';

// All times are Unix seconds on the server's clock; one that the feed lacks, or that is absurd, is NaN.

export type AirportMrtType = 'commuter' | 'express';
export type TimelineEntry = { station: string; arrival: number; departure: number };
/** With equal ids the train stands at that station. */
export type TrainSegment = [from: string, to: string];

export type MetroTrainReport = {
  id: string;
  /** The train set; `service_type` is the stopping pattern, and they may differ. */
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
  /** "timetable" when nobody has seen the train. */
  position_basis: string;
  valid_until: number;
  timetable_fetched_at: number;
};

export type AirportLineArrival = ArrivalRow & {
  service_type: AirportMrtType;
  /** A station's id. */
  destination: string;
  platform: string;
  time_basis: string;
};

/** The body of /api/metro at Taoyuan. */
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

const LIVE_FOR_S = 90;
const TIMETABLE_AGE_S = { min: -120, max: 7200 };
const JUST_ARRIVED_S = 30;

export const isTimetableBased = (train: Pick<MetroTrainReport, 'position_basis'>): boolean =>
  train.position_basis === 'timetable';

/** `answeredAt` is when the last good answer came, however old what it tells. */
export const isAnswerFresh = (now: number, answeredAt: number): boolean => now - answeredAt <= LIVE_FOR_S;

export const isFeedLive = (feed: MetroReport, now: number, answeredAt: number): boolean =>
  feed.status === 'live_estimated' && now - feed.observed_at <= LIVE_FOR_S && isAnswerFresh(now, answeredAt);

export function isTrainReportValid(
  train: MetroTrainReport,
  feed: MetroReport,
  now: number,
  answeredAt: number,
): boolean {
  if (!isTimetableBased(train)) {
    return isFeedLive(feed, now, answeredAt) && now - train.observed_at <= LIVE_FOR_S;
  }
  const age = now - train.timetable_fetched_at;
  return now < train.valid_until && age >= TIMETABLE_AGE_S.min && age <= TIMETABLE_AGE_S.max;
}

/** Between which stations a train is: as reported, or by its timeline, and then written into `into`. */
export function segmentAt(train: MetroTrainReport, now: number, into: TrainSegment = ['', '']): TrainSegment | null {
  if (!isTimetableBased(train)) return train.segment;
  const { timeline } = train;
  for (let i = 0; i < timeline.length; i++) {
    const stop = timeline[i];
    const stands = stop.arrival <= now && now < stop.departure;
    if (!stands && !(i + 1 < timeline.length && stop.departure <= now && now < timeline[i + 1].arrival)) continue;
    into[0] = stop.station;
    into[1] = timeline[stands ? i : i + 1].station;
    return into;
  }
  return null;
}

/** The record with the segment of that moment; null outside a timetable train's timeline. */
export function timetableSegment(train: MetroTrainReport, now: number): MetroTrainReport | null {
  if (!isTimetableBased(train)) return train;
  const segment = segmentAt(train, now);
  return segment && { ...train, segment };
}

export function nextStop(
  train: MetroTrainReport,
  estimate: { next: string } | null,
  now: number,
): TimelineEntry | null {
  const [from, to] = segmentAt(train, now) ?? train.segment;
  const ahead = train.timeline.filter(
    ({ station, arrival }) => !(from === to && station === from) && arrival >= now - JUST_ARRIVED_S,
  );
  return ahead.find(({ station }) => station === estimate?.next) ?? ahead[0] ?? null;
}
