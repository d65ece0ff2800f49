import { distance, type PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { AircraftPose } from '../aircraft-pose';
import { isNumber, MPS_PER_FPM, yawOfHeading } from '../motion-units';
import { type AcceptedEntry, filteredTrack } from '../track/filter';
import type { ObservationSample, ObservationTrack } from '../track/observed-aircraft';
import { areContinuous, courseOf } from '../track/reports';
import type { RunwayApproachMatch } from './approach-alignment';
import {
  distanceAlongRunway,
  offsetFromCentreLine,
  type Runway,
  runwaysOf,
  TOUCHDOWN_M,
  thresholdDisplacement,
} from './runways';

/** A position relative to a runway, as seen in the direction of travel. */
export type RunwayProjection = {
  runway: Runway;
  start: PlanPoint;
  end: PlanPoint;
  /** Unit vector from `start` to `end`. */
  u: PlanPoint;
  length: number;
  /** Metres from `start`; negative before it. */
  along: number;
  /** Metres to the left of the centre line; negative to the right of it. */
  cross: number;
  yaw: number;
  /** Returns the point on the centre line at a distance from `start`. */
  point(distance: number): PlanPoint;
};

/** Projects a position onto a runway. Returns null for a runway without length. */
export function runwayProjection(runway: Runway, position: readonly number[], yaw: number): RunwayProjection | null {
  const [first, second] = runway.points;
  const length = distance(second, first);
  if (!(length > 0)) return null;
  const isHeadingToFirst = (second[0] - first[0]) * Math.cos(yaw) - (second[1] - first[1]) * Math.sin(yaw) < 0;
  const [start, end] = isHeadingToFirst ? [second, first] : [first, second];
  const u: PlanPoint = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
  const centreLine = { start, u };
  return {
    runway,
    start,
    end,
    u,
    length,
    along: distanceAlongRunway(centreLine, position[0], position[2]),
    cross: offsetFromCentreLine(centreLine, position[0], position[2]),
    yaw: Math.atan2(-u[1], u[0]),
    point: (distance) => [start[0] + u[0] * distance, start[1] + u[1] * distance],
  };
}

/** Returns the position of an aircraft relative to each runway, the nearest centre line first. */
export function runwayCandidates(
  data: Pick<AirportSceneData, 'features'>,
  { position, yaw }: Pick<AircraftPose, 'position' | 'yaw'>,
): RunwayProjection[] {
  if (!isNumber(yaw) || !position?.every(isNumber)) return [];
  return runwaysOf(data)
    .map((runway) => runwayProjection(runway, position, yaw))
    .filter((projection) => projection !== null)
    .sort((left, right) => Math.abs(left.cross) - Math.abs(right.cross));
}

/** Describes an approach to the runway of `projection`. Does not check whether the aircraft really approaches it. */
export function approachMatchOf(projection: RunwayProjection): RunwayApproachMatch {
  const { runway, start, u, length, along, cross } = projection;
  const displacementM = thresholdDisplacement(runway, start === runway.points[0]);
  return {
    runway,
    threshold: start,
    u,
    length,
    along,
    lateral: Math.abs(cross),
    displaced: displacementM,
    touchdownDistance: TOUCHDOWN_M + displacementM,
    weight: 1, // certain
  };
}

const CORRIDOR = { minHalfWidthM: 150, runwayWidths: 2, beforeM: 5500, beyondM: 5000 };

/** Whether a report lies over the runway or its approaches. */
export function onRunwayCorridor({ runway, yaw }: RunwayProjection, { position }: ObservationSample): boolean {
  const projection = runwayProjection(runway, position, yaw);
  if (!projection) return false;
  const { along, cross, length } = projection;
  const maxCrossM = Math.max(CORRIDOR.minHalfWidthM, CORRIDOR.runwayWidths * (runway.width ?? 0));
  return Math.abs(cross) < maxCrossM && along > -CORRIDOR.beforeM && along < length + CORRIDOR.beyondM;
}

// ── What the newest reports show ──

export type RunwayEvidence = {
  entries: readonly AcceptedEntry[];
  /** The samples of `entries`, oldest first. */
  fixes: readonly ObservationSample[];
  /** The second newest and the newest sample. */
  a?: ObservationSample;
  b?: ObservationSample;
  /** Seconds from `a` to `b`. */
  gap: number;
  connected: boolean;
  /** Vertical speed in m/s, measured from `a` to `b`. */
  rise?: number;
  /** Vertical speed in m/s, as reported in `b`. */
  vr?: number;
  /** Whether the newest sample, `b`, is at most 35 s old. */
  fresh: boolean;
  rising: boolean;
  descending: boolean;
  decelerating: boolean;
};

const FRESH_S = 35;
/** Measured heights vary. Aircraft that gain height more slowly than this do not count as climbing. */
export const MIN_CLIMB_MPS = 0.5;
const BRAKING = { minKmh: 5, minKmhPerS: 0.35 };

type CachedEvidence = { acceptedReports: readonly AcceptedEntry[]; evidence: RunwayEvidence };
const evidenceCache = new WeakMap<object, CachedEvidence>();

/**
 * Summarises the accepted reports up to a time. The result is kept until there is a further report, because every frame
 * needs it.
 */
export function runwayEvidence(
  aircraft: Pick<ObservationTrack, 'history'>,
  data: { meta: Pick<AirportSceneData['meta'], 'bearing'> },
  time: number,
): RunwayEvidence {
  const { accepted: acceptedReports } = filteredTrack(aircraft, data.meta.bearing);
  let countUntilNow = acceptedReports.length;
  while (countUntilNow > 0 && acceptedReports[countUntilNow - 1].sample.observed_at > time) countUntilNow -= 1;
  const evidence = cachedSummary(aircraft, acceptedReports, countUntilNow);
  const latestReportAt = evidence.b?.observed_at ?? -Infinity;
  // Only this depends on the time. It is updated in place, so that a frame allocates nothing.
  evidence.fresh = time - latestReportAt <= FRESH_S;
  return evidence;
}

/** Returns the summary of the first `count` reports. */
function cachedSummary(aircraft: object, acceptedReports: readonly AcceptedEntry[], count: number): RunwayEvidence {
  const cached = evidenceCache.get(aircraft);
  const isUpToDate = cached?.acceptedReports === acceptedReports && cached.evidence.entries.length === count;
  if (isUpToDate) return cached.evidence;
  const evidence = summarizeReports(acceptedReports.slice(0, count));
  evidenceCache.set(aircraft, { acceptedReports, evidence });
  return evidence;
}

function summarizeReports(acceptedReports: readonly AcceptedEntry[]): RunwayEvidence {
  const reports = acceptedReports.map(({ sample }) => sample);
  const previousReport = reports.at(-2);
  const latestReport = reports.at(-1);
  const gap = previousReport && latestReport ? latestReport.observed_at - previousReport.observed_at : 0;
  const connected =
    previousReport !== undefined &&
    latestReport !== undefined &&
    areContinuous(previousReport, latestReport) &&
    !acceptedReports.at(-1)!.reacquired;
  const noChange = { rise: undefined, rising: false, descending: false, decelerating: false };
  return {
    entries: acceptedReports,
    fixes: reports,
    a: previousReport,
    b: latestReport,
    gap,
    connected,
    vr: latestReport && verticalMpsOf(latestReport),
    fresh: false, // `runwayEvidence` updates it in every frame
    ...(connected ? describeMotionBetween(previousReport, latestReport) : noChange),
  };
}

/** Returns how height and speed change between two reports. */
function describeMotionBetween(previousReport: ObservationSample, latestReport: ObservationSample) {
  const measuredMps = measuredVerticalMps(previousReport, latestReport);
  const reportedMps = verticalMpsOf(latestReport);
  const isClimbing = measuredMps > MIN_CLIMB_MPS && (reportedMps === undefined || reportedMps >= 0);
  return {
    rise: measuredMps,
    rising: !latestReport.on_ground && isClimbing,
    descending: isDescent(previousReport, latestReport),
    decelerating: isBrakingOnGround(previousReport, latestReport),
  };
}

/** Whether an aircraft on the ground loses speed between two reports. */
export function isBrakingOnGround(previousReport: ObservationSample, latestReport: ObservationSample): boolean {
  const areOnGround = previousReport.on_ground === true && latestReport.on_ground === true;
  const gap = latestReport.observed_at - previousReport.observed_at;
  const lostKmh = (previousReport.speed_kmh ?? Number.NaN) - (latestReport.speed_kmh ?? Number.NaN);
  return areOnGround && lostKmh >= Math.max(BRAKING.minKmh, BRAKING.minKmhPerS * gap);
}

/** An aircraft counts as descending if its vertical speeds are below these limits, m/s. */
const DESCENT = {
  /** For the speed that is measured between the heights of two reports. */
  measured: -0.3,
  /** For the vertical speeds that the two reports state themselves. */
  reportedInLatest: -0.5,
  reportedInPrevious: -30 * MPS_PER_FPM,
  /** Replaces `measured` if both reports state a descent. Allows a small gain, because reported heights are inexact. */
  measuredIfReported: 0.5,
};

/** Whether a flying aircraft descends between two reports. Both must belong to one continuous movement. */
export function isDescent(previousReport: ObservationSample, latestReport: ObservationSample): boolean {
  if (latestReport.on_ground) return false;
  const measuredMps = measuredVerticalMps(previousReport, latestReport);
  const reportedMps = verticalMpsOf(latestReport);
  if (measuredMps < DESCENT.measured && (reportedMps === undefined || reportedMps < 0)) return true;
  const doBothStateDescent =
    (reportedMps ?? 0) < DESCENT.reportedInLatest && (verticalMpsOf(previousReport) ?? 0) < DESCENT.reportedInPrevious;
  return doBothStateDescent && measuredMps < DESCENT.measuredIfReported;
}

/** Returns the vertical speed that follows from the heights of two reports, m/s. */
export const measuredVerticalMps = (previousReport: ObservationSample, latestReport: ObservationSample): number =>
  (latestReport.position[1] - previousReport.position[1]) / (latestReport.observed_at - previousReport.observed_at);

/** Returns the vertical speed that a report states, in m/s, or undefined if it states none. */
export const verticalMpsOf = ({ vertical_rate }: ObservationSample): number | undefined =>
  isNumber(vertical_rate) ? vertical_rate * MPS_PER_FPM : undefined;

export function sampleYaw(sample: ObservationSample, bearing: number): number | null {
  const course = courseOf(sample);
  return course === null ? null : yawOfHeading(course, bearing);
}
