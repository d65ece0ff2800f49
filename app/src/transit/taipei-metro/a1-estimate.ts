// Estimates where trains of the airport line are near their terminus A1. All times are Unix seconds.
import { MathUtils } from 'three';
import {
  isTimetableBased,
  type MetroTrainReport,
  segmentAt,
  type TimelineEntry,
  type TrainSegment,
} from '../kit/airport-line/report';
import { estimateTrainPosition, type TrainEstimate, type TrainProgress } from '../kit/airport-line/train-estimate';
import { directionSign } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import { TERMINUS } from './rail-data';

/**
 * When a live train left the first station of its segment, and when it arrives at the second. `stops` holds all stops
 * that the trip has reported so far.
 */
export type SegmentTiming = {
  key: string;
  trip: string;
  departure: number;
  arrival: number;
  stops: Map<string, TimelineEntry>;
};

const PLAUSIBLE_S = { far: 600, near: 60 };
const USUAL_SEGMENT_S = 300;
const OFF_SCENE_SPEED = 22;
const MAX_PROGRESS = 0.995;
const COMING_IN_S = 25;
const OVERDUE_S = 15;

export function refreshSegmentTiming(report: MetroTrainReport, previous?: SegmentTiming): SegmentTiming {
  const { direction, segment, trip_id: trip, timeline, observed_at: observedAt } = report;
  const key = [direction, ...segment, trip].join('/');
  const stops = new Map(previous?.trip === trip ? previous.stops : []);
  for (const stop of timeline) stops.set(stop.station, stop);
  const earlierTiming = previous?.key === key ? previous : undefined;
  const keepPlausible = (time = Number.NaN, maxAgoS: number, maxAheadS: number) =>
    time >= observedAt - maxAgoS && time <= observedAt + maxAheadS ? time : undefined;
  const reportedArrival =
    keepPlausible(stops.get(segment[1])?.arrival, PLAUSIBLE_S.near, PLAUSIBLE_S.far) ?? earlierTiming?.arrival;
  const reportedDeparture =
    keepPlausible(stops.get(segment[0])?.departure, PLAUSIBLE_S.far, PLAUSIBLE_S.near) ?? earlierTiming?.departure;
  const assumedArrival = reportedArrival ?? observedAt + USUAL_SEGMENT_S / 2;
  const departure = reportedDeparture ?? assumedArrival - USUAL_SEGMENT_S;
  const arrival =
    reportedArrival !== undefined && reportedArrival > departure ? reportedArrival : departure + USUAL_SEGMENT_S;
  return { key, trip, departure, arrival, stops };
}

const scratch: TrainSegment = ['', ''];
const progress: TrainProgress = { segment: scratch, timeline: [], observed_at: 0, direction: 'S' };
const isTerminus = ({ station }: TimelineEntry) => station === TERMINUS;

export function estimateNearTerminus(
  report: MetroTrainReport,
  path: TrackPath,
  timing: SegmentTiming | undefined,
  time: number,
  into: TrainEstimate = { distance: 0, state: '', next: '' },
): TrainEstimate | null {
  const segment = segmentAt(report, time, scratch);
  if (!segment) return null;
  const from = path.anchor(segment[0]);
  const to = path.anchor(segment[1]);
  const isScheduled = isTimetableBased(report);
  if (from === undefined || to === undefined) {
    return isScheduled && segment.includes(TERMINUS) ? placeFromTerminus(report, segment, path, time, into) : null;
  }
  if (isScheduled || segment[0] === segment[1]) {
    progress.segment = segment;
    progress.timeline = report.timeline;
    progress.observed_at = report.observed_at;
    progress.direction = report.direction;
    return estimateTrainPosition(progress, path, time, into);
  }
  if (!timing || (to - from) * directionSign(report.direction) <= 0) return null;
  const { departure, arrival } = timing;
  into.distance =
    from + (to - from) * MathUtils.clamp((time - departure) / Math.max(1, arrival - departure), 0, MAX_PROGRESS);
  into.next = segment[1];
  if (time > arrival + OVERDUE_S) into.state = '等候區間更新';
  else into.state = arrival - time < COMING_IN_S ? '進站中' : '行駛中';
  return into;
}

/**
 * Places a train whose segment begins or ends outside the scene. Its distance follows from the time until, or since,
 * its stop at A1.
 */
function placeFromTerminus(
  { timeline, direction }: MetroTrainReport,
  segment: TrainSegment,
  path: TrackPath,
  time: number,
  into: TrainEstimate,
) {
  const stop = timeline.find(isTerminus);
  if (!stop) return null;
  const isApproaching = direction === 'N';
  const secondsFromTerminus = isApproaching ? stop.arrival - time : time - stop.departure;
  into.distance = (path.anchor(TERMINUS) ?? Number.NaN) + OFF_SCENE_SPEED * Math.max(0, secondsFromTerminus);
  into.state = isApproaching && secondsFromTerminus < COMING_IN_S ? '進站中' : '班次時刻推定';
  into.next = isApproaching ? TERMINUS : segment[1];
  return Number.isFinite(into.distance) ? into : null;
}
