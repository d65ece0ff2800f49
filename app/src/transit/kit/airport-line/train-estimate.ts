import { MathUtils } from 'three';
import {
  type GuidedMotionState,
  type GuidedMotionTarget,
  guidedMotionProfiles,
  runFlatOut,
  speedBefore,
  stepRunning,
} from '../guided-motion';
import { directionSign } from '../network-data';
import { easeRun, type TrackPath } from '../track-path';
import { type MetroTrainReport, segmentAt, type TimelineEntry, type TrainSegment } from './report';

/** `distance` is along the track, `state` a text for the user, `next` the id of the next stop. */
export type TrainEstimate = { distance: number; state: string; next: string };
export type TrainProgress = Pick<MetroTrainReport, 'segment' | 'timeline' | 'observed_at'> & { direction: string };
type Anchors = Pick<TrackPath, 'anchor'>;

const NOMINAL = { speed: 22, minS: 12 };
const BACK_TIMING = { speed: 25, sinceReportS: 60, slackM: 0.1 };
const RAMP_SHARE = 0.12;
/** Only a report lets a train arrive. */
const MAX_PROGRESS = 0.995;
const OVERDUE_S = 15;
const COMING_IN_S = 25;
const STILL_AT_STOP_M = 20;

const anchorOf = (path: Anchors, station: string) => path.anchor(station) ?? Number.NaN;

function entryOf(timeline: readonly TimelineEntry[], station: string): TimelineEntry | undefined {
  for (let i = 0; i < timeline.length; i++) if (timeline[i].station === station) return timeline[i];
  return undefined;
}

/** Where between its two stations a train is; null when the track lacks one, or they lie against its direction. */
export function estimateTrainPosition(
  report: TrainProgress,
  path: Anchors,
  now: number,
  into: TrainEstimate = { distance: 0, state: '', next: '' },
): TrainEstimate | null {
  const { segment, timeline } = report;
  const start = anchorOf(path, segment[0]);
  const end = anchorOf(path, segment[1]);
  const sign = directionSign(report.direction);
  if (!Number.isFinite(start) || !Number.isFinite(end)) return null;
  if (segment[0] === segment[1]) return writeStanding(report, start, now, into);
  if ((end - start) * sign <= 0) return null;

  const from = entryOf(timeline, segment[0]);
  const to = entryOf(timeline, segment[1]);
  const nominalS = Math.max(NOMINAL.minS, Math.abs(end - start) / NOMINAL.speed);
  let arrival = to?.arrival ?? Number.NaN;
  if (Number.isNaN(arrival)) arrival = timeBackFromLaterStop(report, path, end, sign);
  if (Number.isNaN(arrival)) arrival = report.observed_at + nominalS / 2;
  const departure = from && from.departure < arrival ? from.departure : arrival - nominalS;
  const progress = MathUtils.clamp((now - departure) / Math.max(1, arrival - departure), 0, MAX_PROGRESS);
  into.distance = start + (end - start) * (from && to ? easeRun(progress, RAMP_SHARE) : progress);

  into.next = segment[1];
  for (let i = 0; i < timeline.length; i++) {
    const { station } = timeline[i];
    if (station === segment[0] || !((anchorOf(path, station) - into.distance) * sign >= -STILL_AT_STOP_M)) continue;
    into.next = station;
    break;
  }
  if (now > arrival + OVERDUE_S) into.state = '等候區間更新';
  else into.state = to && arrival - now < COMING_IN_S ? '進站中' : '行駛中';
  return into;
}

function writeStanding({ segment, timeline }: TrainProgress, at: number, now: number, into: TrainEstimate) {
  const stop = entryOf(timeline, segment[0]);
  into.distance = at;
  into.state = stop && now > stop.departure + OVERDUE_S ? '等候位置更新' : '停站';
  into.next = segment[0];
  for (let i = timeline.length - 1; i >= 0; i--) if (timeline[i].departure >= now) into.next = timeline[i].station;
  return into;
}

/** When a train passes a station at which it does not stop. */
function timeBackFromLaterStop({ timeline, observed_at }: TrainProgress, path: Anchors, at: number, sign: number) {
  for (let i = 0; i < timeline.length; i++) {
    const { station, arrival } = timeline[i];
    const beyond = (anchorOf(path, station) - at) * sign;
    if (beyond >= -BACK_TIMING.slackM && arrival >= observed_at - BACK_TIMING.sinceReportS) {
      return arrival - Math.abs(beyond) / BACK_TIMING.speed;
    }
  }
  return Number.NaN;
}

const scratch: TrainSegment = ['', ''];

/** Moves a train after its estimate. Some timetables ask for more than it can do: then it is late, and stops at its platform. */
export function stepAirportMrtTrain(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number; sign: number },
  dt: number,
  report: MetroTrainReport,
  path: Anchors,
): GuidedMotionState {
  const profile = guidedMotionProfiles.airportRail;
  const [start = '', stop = ''] = segmentAt(report, target.now, scratch) ?? [];
  const left = entryOf(report.timeline, start)?.departure;
  if (left === undefined || !entryOf(report.timeline, stop)) {
    target.speedLimit = undefined;
    return stepRunning(state, target, dt, profile);
  }
  const end = anchorOf(path, stop);
  target.speedLimit = state && speedBefore((end - state.distance) * target.sign, profile);
  const next = stepRunning(state, target, dt, profile);
  if (next === state || start === stop) return next;
  const fastest = runFlatOut({ ...next }, end, profile, Math.abs(end - anchorOf(path, start)), target.now - left);
  return (next.distance - fastest.distance) * target.sign > 0 ? fastest : next;
}
