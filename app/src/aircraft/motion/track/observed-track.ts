import { MathUtils } from 'three';
import {
  type AircraftPose,
  copyAircraftPose,
  createAircraftPose,
  POSE_GROUND_Y,
  resetAircraftPose,
  type ScenePoint,
} from '../aircraft-pose';
import { cubicDistance, isNumber, KMH_PER_MPS, MAX_END_SPEED_RATIO, wrapAngle, yawOfHeading } from '../motion-units';
import { observedPitch } from './attitude';
import { type AcceptedEntry, type FilteredTrack, filteredTrack } from './filter';
import { MAX_OFFSET_SLOPE, offsetShareFromSpeedDifference, remainingOffsetShare, speedFadingTime } from './join-curve';
import { isMoving, isSamePlace } from './observation-deduper';
import type { MotionJoin, ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';
import { areContinuous, hasVelocity, indexOfNextReport, MAX_GAP_S } from './reports';

const HISTORY = { samples: 16, seconds: 120, apartS: 0.05, drawnS: 50 };
/**
 * After its last report, an aircraft continues at the same velocity for `steady` seconds, and then slows down during
 * `slowing` seconds.
 */
export const PREDICTION_S = { steady: 12, slowing: 4 };
const MAX_ROLL = MathUtils.degToRad(25);
/** Maximum angle between nose and course of a fast aircraft. No wind causes more. */
const MAX_CRAB = MathUtils.degToRad(30);
const FAST_KMH = 100;
/** An aircraft this fast on the ground does not turn, so its nose points where it moves. */
const FAST_ON_GROUND_KMH = 40;
/** A slower movement does not show the aircraft's direction. */
const MIN_COURSE_MPS = 0.5;
const LOWEST_FLIGHT_M = 10;
const FASTEST_TAXI_KMH = 60;
/** Below this height the estimated pitch fades out. */
const PITCH_FADE_M = 3;

// A new report may show that the aircraft is not where it is drawn. The difference is blended away at a limited speed.
const BLEND = {
  maxFrameGapS: 2,
  maxOffsetM: 1500,
  // Maximum distance of a blend for an aircraft that was drawn at a wrong position, that waited, or that was not
  // reported for a while. From farther away, it jumps.
  maxFromWrongPositionM: 300,
  // Maximum distance of a blend for an aircraft that was slowed down in the air, because reports were missing.
  maxAfterSlowingM: 40,
  negligibleM: 0.3, // a report that moves the track by less does not restart a running blend
  // no blend begins if the position differs by less than `negligibleM`, and the velocity by less than this
  negligibleMps: 1,
  // If the aircraft was drawn at another velocity than the running blend had planned, a new blend begins. Smaller
  // differences than this are normal in turns.
  maxSpeedErrorMps: 3,
  minSeconds: 4,
  minCorrectionMps: 8.3,
  correctionShare: 0.35, // maximum speed of a correction, as a share of the aircraft's own speed
  maxClimbMps: 5, // up or down, in addition to the aircraft's own climb
  velocitySpanS: 0.05, // interval in which the track's own velocity is measured
};
const reusedLaterPose = createAircraftPose();

// ── History ──

type AppendOptions = {
  /** Whether the scene draws received positions only. */
  observedOnly?: boolean;
  /** Whether to start a new history if the receiver has changed, or after a long gap. */
  resetOnDiscontinuity?: boolean;
};

export function appendObservation(
  track: ObservationTrack,
  report: PositionReport,
  { observedOnly = false, resetOnDiscontinuity = false }: AppendOptions = {},
): void {
  const source = report.source ?? undefined;
  const newest = track.history.at(-1);
  const restart =
    (observedOnly || resetOnDiscontinuity) &&
    newest !== undefined &&
    (newest.source !== source || report.observed_at - newest.observed_at >= MAX_GAP_S);
  if (restart) {
    if (track.renderState) track.motionOutput = copyAircraftPose(track.renderState);
    track.motionJoin = undefined;
    track.motionVelocity = undefined;
  }

  const history = restart ? [] : [...track.history];
  for (const received of [...(report.samples ?? []), report]) {
    const sample = sampleOf(received, source);
    if (!sample || (restart && sample.source !== source)) continue;
    const last = history.at(-1);
    if (last && (sample.observed_at - last.observed_at <= HISTORY.apartS || repeatsPosition(last, sample))) continue;
    history.push(sample);
  }
  track.history = history.filter(({ observed_at }) => observed_at >= report.observed_at - HISTORY.seconds);
  while (track.history.length > HISTORY.samples) {
    const dropped = isOldestStillNeeded(track.history) ? indexOfMostCloselySpaced(track.history) : 0;
    track.history = track.history.filter((_, index) => index !== dropped);
  }
}

/** Whether aircraft cannot be drawn without the oldest sample, because the others cover too short a time. */
function isOldestStillNeeded(history: readonly ObservationSample[]): boolean {
  const [, secondOldest] = history;
  const newest = history[history.length - 1];
  const coveredWithoutOldestS = newest.observed_at - secondOldest.observed_at;
  return coveredWithoutOldestS < HISTORY.drawnS;
}

/** Returns the index of the sample whose two neighbours are closest together in time. */
function indexOfMostCloselySpaced(history: readonly ObservationSample[]): number {
  const gapAround = (index: number) => history[index + 1].observed_at - history[index - 1].observed_at;
  let densest = 1;
  for (let index = 2; index < history.length - 1; index += 1) {
    if (gapAround(index) <= gapAround(densest)) densest = index;
  }
  return densest;
}

/** Copies a report with undefined for all unknown values. Returns null if it is unusable. */
function sampleOf(received: ObservationSample, source: string | undefined): ObservationSample | null {
  if (!received || !isNumber(received.observed_at) || !Array.isArray(received.position)) return null;
  if (received.position.length !== 3 || !received.position.every(isNumber)) return null;
  return {
    position: [...received.position],
    observed_at: received.observed_at,
    on_ground: received.on_ground ?? undefined,
    heading: received.heading ?? undefined,
    track: received.track ?? undefined,
    speed_kmh: received.speed_kmh ?? undefined,
    vertical_rate: received.vertical_rate ?? undefined,
    roll: received.roll ?? undefined,
    source: received.source ?? source,
  };
}

/** Whether a report only repeats the position of the previous one, although the aircraft moves. */
const repeatsPosition = (last: ObservationSample, next: ObservationSample): boolean =>
  isMoving(last) && isMoving(next) && last.on_ground === next.on_ground && isSamePlace(last.position, next.position);

// ── Poses ──

/**
 * Returns the direction of the nose as reported, or the direction of movement if the reported heading must be wrong.
 */
function displayYaw(sample: ObservationSample, sceneBearing: number): number | null {
  const { heading, track } = sample;
  const course = isNumber(heading) && !mustPointAlongTrack(sample) ? heading : track;
  return isNumber(course) ? yawOfHeading(course, sceneBearing) : null;
}

/** Whether an aircraft is so fast that its nose points where it moves, whatever heading is reported. */
function mustPointAlongTrack({ heading, track, on_ground, speed_kmh }: ObservationSample): boolean {
  if (!isNumber(heading) || !isNumber(track)) return false;
  const speed = speed_kmh ?? 0;
  if (on_ground) return speed >= FAST_ON_GROUND_KMH;
  const isFastInAir = on_ground === false && speed >= FAST_KMH;
  return isFastInAir && Math.abs(wrapAngle(MathUtils.degToRad(heading - track))) > MAX_CRAB;
}

/**
 * Returns the pose at `time`, interpolated linearly between the reports before and after it, even if these are
 * implausible. Returns null without reports. Fills and returns `into`, so that frames can reuse a record.
 */
export function interpolatedPose(
  track: Pick<ObservationTrack, 'history'>,
  time: number,
  sceneBearing: number,
  into: AircraftPose = createAircraftPose(),
): AircraftPose | null {
  const { history } = track;
  if (history.length === 0) return null;
  const index = indexOfNextReport(history, time);
  const from = history[Math.max(0, index - 1)];
  const pose = writeReportedPose(from, sceneBearing, into);
  if (index === 0) {
    pose.waiting = history.length === 1;
    return pose;
  }
  const to = history[index];
  if (!to || !areContinuous(from, to)) {
    pose.waiting = true;
    return pose;
  }

  const timeShare = MathUtils.clamp((time - from.observed_at) / (to.observed_at - from.observed_at), 0, 1);
  for (let axis = 0; axis < 3; axis += 1) {
    pose.position[axis] = MathUtils.lerp(from.position[axis], to.position[axis], timeShare);
  }
  pose.yaw = blendYaw(pose.yaw, displayYaw(to, sceneBearing), timeShare);
  pose.ground = to.on_ground === true && (from.on_ground === true || timeShare === 1);
  pose.time = time;
  return pose;
}

function writeReportedPose(sample: ObservationSample, sceneBearing: number, into: AircraftPose): AircraftPose {
  const pose = resetAircraftPose(into);
  for (let axis = 0; axis < 3; axis += 1) pose.position[axis] = sample.position[axis];
  pose.yaw = displayYaw(sample, sceneBearing);
  pose.roll = MathUtils.degToRad(sample.roll ?? 0);
  pose.ground = sample.on_ground === true;
  pose.time = sample.observed_at;
  pose.speed = sample.speed_kmh ?? 0;
  pose.predicted = false;
  pose.waiting = false;
  return pose;
}

const blendYaw = (from: number | null, to: number | null, share: number): number | null =>
  from === null || to === null ? from : from + wrapAngle(to - from) * share;

/**
 * Returns the pose on a smooth curve through the accepted reports. After the last one, the motion is predicted for a
 * short time.
 */
export function smoothedPose(
  track: Pick<ObservationTrack, 'history' | 'model' | 'feedOutageS'>,
  time: number,
  sceneBearing: number,
  into: AircraftPose = createAircraftPose(),
): AircraftPose | null {
  const { accepted, samples, entries } = filteredTrack(track, sceneBearing);
  if (accepted.length === 0) return null;
  const index = indexOfNextReport(samples, time);
  const pose = resetAircraftPose(into);
  pose.predicted = false;
  pose.waiting = false;

  if (index > 0 && index < accepted.length) {
    const [from, to] = [accepted[index - 1], accepted[index]];
    const isContinuous = areContinuous(from.sample, to.sample) || isContinuouslyAirborneBetween(entries, from, to);
    writePoseBetween(from, to, isContinuous, time, sceneBearing, track.model, pose);
  } else {
    const nearestEntry = accepted[Math.max(0, index - 1)];
    const { sample: report } = nearestEntry;
    const { sample: latestReport } = entries[entries.length - 1];
    // The prediction lasts longer if there are later reports from the air with wrong positions, because they show that
    // the aircraft still flies.
    const isStillFlying = !report.on_ground && !latestReport.on_ground && areContinuous(report, latestReport);
    const unansweredS = report.on_ground ? 0 : (track.feedOutageS ?? 0);
    const steadySeconds =
      PREDICTION_S.steady + unansweredS + (isStillFlying ? latestReport.observed_at - report.observed_at : 0);
    // Before the first report, the path of a flying aircraft is extended backwards. An aircraft on the ground stands
    // still.
    const secondsAhead = Math.max(report.on_ground ? 0 : -Infinity, time - report.observed_at);
    writeCoasting(nearestEntry, { secondsAhead, steadySeconds }, sceneBearing, track.model, pose);
    pose.waiting ||= accepted.length === 1;
  }
  return pose;
}

/**
 * Continues from a report at its velocity for `steadySeconds`, and then slows down to a stop, because nothing more is
 * known.
 */
function writeCoasting(
  { sample: lastReport, velocity }: AcceptedEntry,
  { secondsAhead, steadySeconds }: { secondsAhead: number; steadySeconds: number },
  sceneBearing: number,
  model: string | undefined,
  pose: AircraftPose,
): void {
  const slowingSeconds = PREDICTION_S.slowing;
  const stopsAfter = steadySeconds + slowingSeconds;
  const slowingShare = MathUtils.clamp((secondsAhead - steadySeconds) / slowingSeconds, 0, 1);
  const secondsWhileSlowing = slowingSeconds * (slowingShare - slowingShare ** 3 + slowingShare ** 4 / 2);
  const secondsAtFullSpeed = Math.min(secondsAhead, steadySeconds) + secondsWhileSlowing;
  for (let axis = 0; axis < 3; axis += 1) {
    pose.position[axis] = lastReport.position[axis] + velocity[axis] * secondsAtFullSpeed;
  }
  pose.position[1] = Math.max(POSE_GROUND_Y, pose.position[1]);
  pose.yaw = displayYaw(lastReport, sceneBearing);
  pose.pitch = observedPitch(lastReport, model) * pitchFactorNearGround(pose);
  pose.ground = lastReport.on_ground === true;
  pose.time = lastReport.observed_at + Math.min(secondsAhead, stopsAfter);
  pose.predicted = secondsAhead > 0;
  pose.waiting = secondsAhead >= stopsAfter;
  const speedShare = 1 - 3 * slowingShare ** 2 + 2 * slowingShare ** 3;
  pose.speed = pose.predicted
    ? Math.hypot(velocity[0], velocity[2]) * KMH_PER_MPS * speedShare
    : (lastReport.speed_kmh ?? 0);
}

/**
 * Whether all reports between two accepted ones say that the aircraft is flying, without a long gap. This includes
 * reports that were rejected because of a wrong position.
 */
function isContinuouslyAirborneBetween(
  entries: FilteredTrack['entries'],
  from: AcceptedEntry,
  to: AcceptedEntry,
): boolean {
  for (let index = entries.indexOf(from); entries[index] !== to; index += 1) {
    const [report, nextReport] = [entries[index].sample, entries[index + 1].sample];
    if (nextReport.on_ground || !areContinuous(report, nextReport)) return false;
  }
  return true;
}

/**
 * Writes the pose between two reports. If they do not belong to one uninterrupted movement, the aircraft stays at the
 * earlier one.
 */
function writePoseBetween(
  from: AcceptedEntry,
  to: AcceptedEntry,
  isContinuous: boolean,
  time: number,
  sceneBearing: number,
  model: string | undefined,
  pose: AircraftPose,
): void {
  const { sample: earlier } = from;
  const { sample: later } = to;
  const earlierYaw = displayYaw(earlier, sceneBearing);
  const isPending = to.reacquired && time < later.observed_at;
  if (isPending || !isContinuous) {
    for (let axis = 0; axis < 3; axis += 1) pose.position[axis] = earlier.position[axis];
    pose.yaw = earlierYaw;
    pose.ground = earlier.on_ground === true;
    pose.time = earlier.observed_at;
    pose.waiting = true;
    pose.reacquisitionPending = to.reacquired;
    return;
  }

  const timeShare = MathUtils.clamp((time - earlier.observed_at) / (later.observed_at - earlier.observed_at), 0, 1);
  writeCubic(PLAN, from, to, timeShare, pose);
  writeCubic(HEIGHT, from, to, timeShare, pose);
  const speedMps = Math.hypot(velocityHere[0], velocityHere[2]);
  const laterYaw = displayYaw(later, sceneBearing);
  if (earlierYaw !== null && laterYaw !== null) pose.yaw = blendYaw(earlierYaw, laterYaw, timeShare);
  else pose.yaw = speedMps > MIN_COURSE_MPS ? Math.atan2(-velocityHere[2], velocityHere[0]) : null;
  pose.speed = speedMps * KMH_PER_MPS;
  pose.time = time;
  pose.ground = isOnGroundBetween(earlier, later, timeShare);
  writeTilt(earlier, later, timeShare, model, pose);
}

/** Whether an aircraft is on the ground between two reports. Between ground and air, it counts as flying. */
function isOnGroundBetween(earlier: ObservationSample, later: ObservationSample, timeShare: number): boolean {
  if (timeShare === 0 && earlier.on_ground) return true;
  if (timeShare === 1 && later.on_ground) return true;
  return earlier.on_ground === true && later.on_ground === true;
}

/** Writes the pitch and roll of a flying aircraft. */
function writeTilt(
  earlier: ObservationSample,
  later: ObservationSample,
  timeShare: number,
  model: string | undefined,
  pose: AircraftPose,
): void {
  if (!pose.ground) {
    const pitchBlend = MathUtils.smoothstep(timeShare, 0, 1);
    const pitch = MathUtils.lerp(observedPitch(earlier, model), observedPitch(later, model), pitchBlend);
    pose.pitch = pitch * pitchFactorNearGround(pose);
  }
  const areBothOnGround = earlier.on_ground === true && later.on_ground === true;
  if (!areBothOnGround && isNumber(earlier.roll) && isNumber(later.roll)) {
    const roll = MathUtils.degToRad(MathUtils.lerp(earlier.roll, later.roll, timeShare));
    pose.roll = MathUtils.clamp(roll, -MAX_ROLL, MAX_ROLL);
  }
}

const PLAN = [0, 2] as const;
const HEIGHT = [1] as const;
const velocityHere: ScenePoint = [0, 0, 0]; // m/s

/**
 * Writes the position on a cubic curve between two reports, and the velocity there to `velocityHere`. The curve has the
 * reported velocities at its ends, but reduced where it would otherwise lead backwards. x and z are reduced by the same
 * factor, so that the shape of a turn does not depend on its direction.
 */
function writeCubic(
  axes: readonly number[],
  { sample: earlier, velocity: startVelocity }: AcceptedEntry,
  { sample: later, velocity: endVelocity }: AcceptedEntry,
  timeShare: number,
  { position }: AircraftPose,
): void {
  const gap = later.observed_at - earlier.observed_at;
  let meanSpeedSquared = 0;
  let startAlongMean = 0;
  let endAlongMean = 0;
  for (const axis of axes) {
    const meanMps = (later.position[axis] - earlier.position[axis]) / gap;
    meanSpeedSquared += meanMps * meanMps;
    startAlongMean += startVelocity[axis] * meanMps;
    endAlongMean += endVelocity[axis] * meanMps;
    velocityHere[axis] = meanMps;
    position[axis] = earlier.position[axis];
  }
  if (meanSpeedSquared < 1e-12) return;
  // How much of each end velocity points backwards, as a share of the mean velocity (0 or negative). It is
  // subtracted below, so that the curve never runs back.
  const startBackwards = Math.min(0, startAlongMean / meanSpeedSquared);
  const endBackwards = Math.min(0, endAlongMean / meanSpeedSquared);
  let endSpeedsSquared = 0;
  for (const axis of axes) {
    const startMps = startVelocity[axis] - startBackwards * velocityHere[axis];
    const endMps = endVelocity[axis] - endBackwards * velocityHere[axis];
    endSpeedsSquared += startMps * startMps + endMps * endMps;
  }
  const usedShare = Math.min(1, MAX_END_SPEED_RATIO * Math.sqrt(meanSpeedSquared / endSpeedsSquared));
  const rest = 1 - timeShare;
  for (const axis of axes) {
    const meanMps = velocityHere[axis];
    const startMps = usedShare * (startVelocity[axis] - startBackwards * meanMps);
    const endMps = usedShare * (endVelocity[axis] - endBackwards * meanMps);
    position[axis] += cubicDistance(timeShare, gap, startMps, meanMps, endMps);
    velocityHere[axis] =
      rest * (1 - 3 * timeShare) * startMps + 6 * timeShare * rest * meanMps + timeShare * (3 * timeShare - 2) * endMps;
  }
}

const pitchFactorNearGround = ({ position }: AircraftPose): number =>
  MathUtils.clamp((position[1] - POSE_GROUND_Y) / PITCH_FADE_M, 0, 1);

// ── Drawn motion ──

/** Returns the pose to draw: the smooth track, blended with what was drawn before, so that nothing jumps. */
export function observedMotionPose(
  track: ObservationTrack,
  time: number,
  sceneBearing: number,
  into: AircraftPose = createAircraftPose(),
): AircraftPose | null {
  const pose = smoothedPose(track, time, sceneBearing, into);
  if (!pose) return null;
  const filtered = filteredTrack(track, sceneBearing);
  const { accepted, entries } = filtered;
  const [firstEntry] = accepted;
  const isBeforeFirstReport = time < firstEntry.sample.observed_at;
  if (!track.motionOutput && isBeforeFirstReport && !canExtrapolateBackTo(time, firstEntry)) return null;
  const newest = accepted[accepted.length - 1];
  const lastReportAt = entries[entries.length - 1].sample.observed_at; // even if its position was rejected
  const groundY = pose.position[1];

  // The ground guide may have drawn the aircraft beside its track. At take-off, the aircraft returns to the track.
  const isLeavingGuide = track.renderState?.groundGuided === true && !pose.ground;
  const previous = isLeavingGuide ? track.renderState : track.motionOutput;
  // The blend begins with the velocity at which the ground guide moved the aircraft.
  if (isLeavingGuide && previous) track.motionVelocity = writeVelocity(previous, track.motionVelocity);
  const elapsed = previous ? time - (track.motionTime ?? Number.NaN) : Number.NaN;
  const isContinuous = elapsed >= 0 && elapsed < BLEND.maxFrameGapS;
  if (previous && !isContinuous) {
    track.motionJoin = undefined;
    track.motionVelocity = undefined;
    pose.reanchored = true;
  }

  const newTrackAt = findNewTrackStart(accepted, time, track);
  if (newTrackAt !== null) {
    track.motionJoin = undefined;
    track.motionReacquisition = newTrackAt;
    if (previous) pose.reanchored = true;
  }
  // If two successive reports cannot belong to one movement, the aircraft waits at the earlier one.
  const isHeld = pose.waiting && !pose.predicted && time > pose.time;
  if (isHeld) {
    track.motionJoin = undefined;
    if (previous) copyPositionAndAttitude(previous, pose);
  }
  if (pose.ground) track.motionJoin = undefined;

  // A new report changes the track even if its position was rejected, because it proves that the aircraft still flies.
  const hasTrackChanged =
    isLeavingGuide ||
    newest.sample.observed_at !== track.motionStamp ||
    lastReportAt !== track.motionReportedAt ||
    hasPassedReport(accepted, track.motionTime, time);
  const mayBlend = isContinuous && !pose.ground && newTrackAt === null && !isHeld;
  if (previous && mayBlend && hasTrackChanged) {
    const maxDistanceM = maxDistanceWithoutJump(track, previous, filtered);
    updateBlendToTrack(track, pose, previous, { time, sceneBearing, elapsed, maxDistanceM });
  }
  if (track.motionJoin) applyBlend(track, track.motionJoin, pose, time);
  if (pose.ground) pose.position[1] = groundY;

  // Measured across a jump, the velocity would be far too high. On the ground, any new report may cause a jump.
  const isDrawnVelocityWrong = !previous || pose.reanchored || pose.ground;
  if (!isDrawnVelocityWrong) measureMotionVelocity(track, previous, pose, elapsed);
  else if (pose.ground || isHeld) track.motionVelocity = writeVelocity(pose, track.motionVelocity);
  else track.motionVelocity = writeTrackVelocity(track, pose, time, sceneBearing, track.motionVelocity);

  track.motionOutput = copyAircraftPose(pose, track.motionOutput);
  track.motionTime = time;
  track.motionStamp = newest.sample.observed_at;
  track.motionReportedAt = lastReportAt;
  return pose;
}

/** Stores the velocity of the drawn aircraft, measured between two successive poses. */
export function measureMotionVelocity(
  track: ObservationTrack,
  { position: from }: AircraftPose,
  { position: to }: AircraftPose,
  seconds: number,
): void {
  if (!(seconds > 0)) return;
  track.motionVelocity ??= [0, 0, 0];
  for (let axis = 0; axis < 3; axis += 1) track.motionVelocity[axis] = (to[axis] - from[axis]) / seconds;
}

/**
 * Whether the first report shows where the aircraft was at an earlier moment. It does not if it has no velocity, if the
 * aircraft would have flown too low before, or if it rolls too fast to be taxiing.
 */
function canExtrapolateBackTo(time: number, { sample: firstReport, velocity }: AcceptedEntry): boolean {
  if (firstReport.on_ground) return (firstReport.speed_kmh ?? 0) <= FASTEST_TAXI_KMH;
  const earlierY = firstReport.position[1] + velocity[1] * (time - firstReport.observed_at);
  return hasVelocity(firstReport) && earlierY >= POSE_GROUND_Y + LOWEST_FLIGHT_M;
}

/**
 * The track filter sometimes gives up the old track and begins a new one. Returns the time of the report where it last
 * did so, or null if the drawn motion has already reacted to that. When old reports drop out of the history, a new
 * track may also seem to begin at a report that was drawn long ago. This is ignored.
 */
function findNewTrackStart(
  accepted: readonly AcceptedEntry[],
  time: number,
  {
    motionReacquisition: lastHandledAt = -Infinity,
    motionTime: lastFrameAt = -Infinity,
    motionStamp: newestReportAtLastFrame = -Infinity,
  }: ObservationTrack,
): number | null {
  const newTrackAt = lastNewTrackStart(accepted, time);
  if (newTrackAt === null || newTrackAt <= lastHandledAt) return null;
  const wasKnownInLastFrame = newTrackAt <= newestReportAtLastFrame && newTrackAt <= lastFrameAt;
  return wasKnownInLastFrame ? null : newTrackAt;
}

/** Returns the time of the last report up to `time` at which a new track began, or null if there was none. */
function lastNewTrackStart(accepted: readonly AcceptedEntry[], time: number): number | null {
  for (let index = accepted.length - 1; index >= 0; index -= 1) {
    const { reacquired, sample } = accepted[index];
    if (reacquired && sample.observed_at <= time) return sample.observed_at;
  }
  return null;
}

/** Whether a report lies between two render times. The velocity of the track may change there. */
function hasPassedReport(accepted: readonly AcceptedEntry[], since = Infinity, time: number): boolean {
  for (const { sample } of accepted) if (sample.observed_at > since && sample.observed_at <= time) return true;
  return false;
}

/** Returns the maximum distance over which the drawn aircraft glides to its new track. From farther away, it jumps. */
function maxDistanceWithoutJump(
  { renderState: lastDrawn, motionStamp }: ObservationTrack,
  previousPose: AircraftPose,
  { accepted, isRevised }: FilteredTrack,
): number {
  const hadSlowedDownInAir = !previousPose.ground && previousPose.speed < FAST_KMH;
  if (hadSlowedDownInAir) return BLEND.maxAfterSlowingM;
  const wasHeldAtLastReport = previousPose.waiting || lastDrawn?.lastObserved;
  const wasPositionWrong = isRevised || wasHeldAtLastReport;
  if (wasPositionWrong) return BLEND.maxFromWrongPositionM;
  // A single new report that continues the track only corrects the position, so the aircraft glides there from any
  // distance. After several new reports, or on a new track, it may really have moved far.
  const { reacquired: hasNewTrack } = accepted[accepted.length - 1];
  const isOnlyCorrection = !hasNewTrack && !hasSeveralNewReports(accepted, motionStamp);
  return isOnlyCorrection ? Infinity : BLEND.maxOffsetM;
}

/** Whether more than one report is newer than the last one that was drawn. */
function hasSeveralNewReports(accepted: readonly AcceptedEntry[], lastDrawnAt = -Infinity): boolean {
  if (accepted.length < 2) return false;
  const { sample: secondNewest } = accepted[accepted.length - 2];
  return secondNewest.observed_at > lastDrawnAt;
}

function copyPositionAndAttitude(source: AircraftPose, target: AircraftPose): void {
  for (let axis = 0; axis < 3; axis += 1) target.position[axis] = source.position[axis];
  target.yaw = source.yaw;
  target.pitch = source.pitch;
  target.roll = source.roll;
  target.ground = source.ground; // must fit the copied height, or the aircraft would be put on the ground
}

/**
 * Starts a blend from the position drawn last to the track. Keeps the running blend if it already starts there. If the
 * position is more than `maxDistanceM` from the track, the aircraft jumps instead.
 */
function updateBlendToTrack(
  track: ObservationTrack,
  pose: AircraftPose,
  previous: AircraftPose,
  { time, sceneBearing, elapsed, maxDistanceM }: Record<'time' | 'sceneBearing' | 'elapsed' | 'maxDistanceM', number>,
): void {
  const offset = offsetFromTrack(track, pose, previous, elapsed);
  const velocityDifference = velocityDifferenceFromTrack(track, pose, time, sceneBearing);
  const runningBlend = track.motionJoin;
  if (runningBlend && matchesDrawnMotion(runningBlend, offset, velocityDifference, time, elapsed)) return;
  track.motionJoin = undefined;
  const distance = Math.hypot(...offset);
  if (distance > maxDistanceM) {
    pose.reanchored = true;
    return;
  }
  const isAtSameSpeed = !velocityDifference || Math.hypot(...velocityDifference) < BLEND.negligibleMps;
  if (distance < BLEND.negligibleM && isAtSameSpeed) return;
  track.motionJoin = createBlend(pose, previous, offset, velocityDifference ?? [0, 0, 0], time);
}

/** Returns how far from the track the aircraft would be in this frame if it continued as it was drawn. */
const offsetFromTrack = (
  { motionVelocity: drawnVelocity }: ObservationTrack,
  { position: trackPosition }: AircraftPose,
  { position: previousPosition }: AircraftPose,
  seconds: number,
): ScenePoint =>
  previousPosition.map(
    (value, axis) => value + (drawnVelocity?.[axis] ?? 0) * seconds - trackPosition[axis],
  ) as ScenePoint;

/** Returns the velocity of the drawn motion minus that of the track, m/s. Null if the aircraft has no velocity yet. */
function velocityDifferenceFromTrack(
  track: ObservationTrack,
  pose: AircraftPose,
  time: number,
  sceneBearing: number,
): ScenePoint | null {
  const { motionVelocity: drawnVelocity, motionTime: drawnAt } = track;
  const [firstReport] = filteredTrack(track, sceneBearing).samples;
  // Until the time of its first report, an aircraft on the ground is drawn standing at the reported position, so there
  // is no velocity to continue with.
  const wasMeasuredAfterFirstReport = drawnAt! - BLEND.velocitySpanS > firstReport.observed_at;
  if (!drawnVelocity || !wasMeasuredAfterFirstReport) return null;
  const trackVelocity = writeTrackVelocity(track, pose, time, sceneBearing);
  return drawnVelocity.map((mps, axis) => mps - trackVelocity[axis]) as ScenePoint;
}

function createBlend(
  pose: AircraftPose,
  previous: AircraftPose,
  offset: ScenePoint,
  velocityDifference: ScenePoint,
  time: number,
): MotionJoin {
  const turn = previous.yaw === null || pose.yaw === null ? 0 : wrapAngle(previous.yaw - pose.yaw);
  const hasTurnedSuddenly = pose.speed >= FAST_KMH && Math.abs(turn) > MAX_CRAB;
  const maxCorrectionMps = Math.max(BLEND.minCorrectionMps, (BLEND.correctionShare * pose.speed) / KMH_PER_MPS);
  // Speed at which the drawn height already approaches that of the track, m/s.
  const closingMps = Math.max(0, -Math.sign(offset[1]) * velocityDifference[1]);
  return {
    at: time,
    offset,
    velocityDifference,
    velocityFadeS: speedFadingTime(Math.hypot(...velocityDifference)),
    yaw: hasTurnedSuddenly ? 0 : turn,
    pitch: previous.pitch - pose.pitch,
    roll: previous.roll - pose.roll,
    duration: Math.max(
      BLEND.minSeconds,
      (MAX_OFFSET_SLOPE * Math.hypot(...offset)) / maxCorrectionMps,
      (MAX_OFFSET_SLOPE * Math.abs(offset[1])) / Math.max(1, BLEND.maxClimbMps - closingMps),
    ),
  };
}

/**
 * Whether a running blend still matches the drawn position and speed, so that no new one is needed. The drawn speed is
 * known only as an average between two frames, so the blend's speed is averaged, too.
 */
function matchesDrawnMotion(
  blend: MotionJoin,
  actualOffset: ScenePoint,
  actualVelocityDifference: ScenePoint | null,
  time: number,
  elapsed: number,
): boolean {
  const frameS = elapsed || BLEND.velocitySpanS; // no time has elapsed if the same moment is drawn again
  for (let axis = 0; axis < 3; axis += 1) {
    const offsetInLastFrame = remainingOffsetOf(blend, axis, time - frameS);
    const offsetTwoFramesAgo = remainingOffsetOf(blend, axis, time - 2 * frameS);
    const expectedMps = (offsetInLastFrame - offsetTwoFramesAgo) / frameS;
    const expectedOffset = offsetInLastFrame + expectedMps * elapsed;
    const isAtExpectedPosition = Math.abs(actualOffset[axis] - expectedOffset) < BLEND.negligibleM;
    const hasExpectedSpeed =
      !actualVelocityDifference || Math.abs(actualVelocityDifference[axis] - expectedMps) < BLEND.maxSpeedErrorMps;
    if (!isAtExpectedPosition || !hasExpectedSpeed) return false;
  }
  return true;
}

/** Returns how far the drawn position still is from the track along one axis. */
function remainingOffsetOf(blend: MotionJoin, axis: number, time: number): number {
  const { offset, duration, velocityDifference, velocityFadeS } = blend;
  const elapsed = time - blend.at;
  const positionPart = offset[axis] * remainingOffsetShare(elapsed / duration);
  const velocityPart =
    velocityDifference[axis] * velocityFadeS * offsetShareFromSpeedDifference(elapsed / velocityFadeS);
  return positionPart + velocityPart;
}

function applyBlend(track: ObservationTrack, blend: MotionJoin, pose: AircraftPose, time: number): void {
  const elapsed = time - blend.at;
  const weight = remainingOffsetShare(elapsed / blend.duration);
  for (let axis = 0; axis < 3; axis += 1) pose.position[axis] += remainingOffsetOf(blend, axis, time);
  pose.position[1] = Math.max(POSE_GROUND_Y, pose.position[1]);
  if (pose.yaw !== null) pose.yaw += blend.yaw * weight;
  pose.pitch += blend.pitch * weight;
  pose.roll += blend.roll * weight;
  if (elapsed >= Math.max(blend.duration, blend.velocityFadeS)) track.motionJoin = undefined;
}

/** Lets the next pose start at the reported position, without a blend. */
export function resetMotion(track: ObservationTrack): void {
  track.motionTime = undefined;
}

/**
 * Lets the aircraft's drawn motion continue from the pose at which a simulation ended. `lastReportAt` is the time of
 * the newest report that the simulation had used.
 */
export function seedMotionOutput(
  track: ObservationTrack,
  pose: AircraftPose,
  time: number,
  lastReportAt: number | undefined,
): void {
  track.motionOutput = copyAircraftPose(pose, track.motionOutput);
  track.motionTime = time;
  track.motionStamp = lastReportAt;
  track.motionJoin = undefined;
  track.motionVelocity = writeVelocity(pose, track.motionVelocity);
}

/** Writes the track's velocity at `time` to `into`, in m/s. `position` must be the track's position at that time. */
function writeTrackVelocity(
  track: ObservationTrack,
  { position }: AircraftPose,
  time: number,
  sceneBearing: number,
  into: ScenePoint = [0, 0, 0],
): ScenePoint {
  const after = smoothedPose(track, time + BLEND.velocitySpanS, sceneBearing, reusedLaterPose)!;
  for (let axis = 0; axis < 3; axis += 1) into[axis] = (after.position[axis] - position[axis]) / BLEND.velocitySpanS;
  return into;
}

/** Returns the horizontal velocity in the direction of the nose, m/s. */
function writeVelocity(pose: AircraftPose, into: ScenePoint = [0, 0, 0]): ScenePoint {
  const speed = Math.max(0, pose.speed / KMH_PER_MPS);
  const yaw = pose.yaw ?? 0;
  into[0] = Math.cos(yaw) * speed;
  into[1] = 0;
  into[2] = -Math.sin(yaw) * speed;
  return into;
}

export const speedReferenceLabel = ({ speed_reference }: Pick<PositionReport, 'speed_reference'>): string =>
  speed_reference === 'reported' ? '回報速度' : '地速';
