// Estimates the positions of airport line trains near their terminus A1, Taipei Main Station. All times are Unix
// seconds.
import { MathUtils } from 'three';
import {
  isTimetableBased,
  type MetroTrainReport,
  segmentAt,
  type TimelineEntry,
  type TrainSegment,
} from '../kit/airport-line/report';
import { estimateTrainPosition, type TrainEstimate, type TrainProgress } from '../kit/airport-line/train-estimate';
import { distanceSign } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import { TERMINUS_ID } from './rail-data';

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

/**
 * A train's departure from the previous station and its arrival at the next are used only if they are at most this long
 * before or after the time at which the train was observed in between.
 */
const PLAUSIBLE_DEPARTURE = { beforeS: 600, afterS: 60 };
const PLAUSIBLE_ARRIVAL = { beforeS: 60, afterS: 600 };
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
  const [from, to] = segment;
  const previousTimes = previous?.key === key ? previous : undefined;
  const departure = keepPlausible(stops.get(from)?.departure, observedAt, PLAUSIBLE_DEPARTURE);
  const arrival = keepPlausible(stops.get(to)?.arrival, observedAt, PLAUSIBLE_ARRIVAL);
  const times = completeTimes(departure ?? previousTimes?.departure, arrival ?? previousTimes?.arrival, observedAt);
  return { key, trip, ...times, stops };
}

/** Returns a time if it lies within a window around the observation, otherwise undefined. */
function keepPlausible(
  time: number | undefined,
  observedAt: number,
  { beforeS, afterS }: { beforeS: number; afterS: number },
): number | undefined {
  if (time === undefined) return undefined;
  return time >= observedAt - beforeS && time <= observedAt + afterS ? time : undefined;
}

/**
 * Fills in the unknown times of a run between two stations. If both are unknown, assumes that the train was half way
 * when it was observed.
 */
function completeTimes(
  knownDeparture: number | undefined,
  knownArrival: number | undefined,
  observedAt: number,
): { departure: number; arrival: number } {
  const assumedArrival = knownArrival ?? observedAt + USUAL_SEGMENT_S / 2;
  const departure = knownDeparture ?? assumedArrival - USUAL_SEGMENT_S;
  const isArrivalPossible = knownArrival !== undefined && knownArrival > departure;
  return { departure, arrival: isArrivalPossible ? knownArrival : departure + USUAL_SEGMENT_S };
}

const reusedSegment: TrainSegment = ['', ''];
const reusedProgress: TrainProgress = { segment: reusedSegment, timeline: [], observed_at: 0, direction: 'S' };
const isTerminus = ({ station }: TimelineEntry) => station === TERMINUS_ID;

export function estimateOnPath(
  report: MetroTrainReport,
  path: TrackPath,
  timing: SegmentTiming | undefined,
  time: number,
  into: TrainEstimate = { distance: 0, state: '', next: '' },
): TrainEstimate | null {
  const segment = segmentAt(report, time, reusedSegment);
  if (!segment) return null;
  const from = path.anchor(segment[0]);
  const to = path.anchor(segment[1]);
  const isScheduled = isTimetableBased(report);
  if (from === undefined || to === undefined) {
    return isScheduled && segment.includes(TERMINUS_ID)
      ? estimateOutsideScene(report, segment, path, time, into)
      : null;
  }
  if (isScheduled || segment[0] === segment[1]) {
    reusedProgress.segment = segment;
    reusedProgress.timeline = report.timeline;
    reusedProgress.observed_at = report.observed_at;
    reusedProgress.direction = report.direction;
    return estimateTrainPosition(reusedProgress, path, time, into);
  }
  if (!timing || (to - from) * distanceSign(report.direction) <= 0) return null;
  const { departure, arrival } = timing;
  into.distance =
    from + (to - from) * MathUtils.clamp((time - departure) / Math.max(1, arrival - departure), 0, MAX_PROGRESS);
  into.next = segment[1];
  if (time > arrival + OVERDUE_S) into.state = '等候區間更新';
  else into.state = arrival - time < COMING_IN_S ? '進站中' : '行駛中';
  return into;
}

/**
 * Estimates the position of a train between A1 and a station outside the scene, from the time until, or since, its stop
 * at A1.
 */
function estimateOutsideScene(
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
  const metresFromTerminus = OFF_SCENE_SPEED * Math.max(0, secondsFromTerminus);
  into.distance = (path.anchor(TERMINUS_ID) ?? Number.NaN) + metresFromTerminus;
  into.state = isApproaching && secondsFromTerminus < COMING_IN_S ? '進站中' : '班次時刻推定';
  into.next = isApproaching ? TERMINUS_ID : segment[1];
  return Number.isFinite(into.distance) ? into : null;
}
