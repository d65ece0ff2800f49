import { planDistance, type ScenePoint } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM, wrapAngle, yawOfHeading } from '../motion-units';
import type { ObservationSample, ObservationTrack } from './observed-aircraft';
import { type Neighbours, repairReport } from './report-repairs';
import { areContinuous, courseOf, hasVelocity, speedOf } from './reports';
import { findStrayReports } from './stray-reports';

type Rejection = 'repeated-horizontal-position' | 'airborne-backwards-position' | 'position-innovation';
export type AcceptedEntry = {
  sample: ObservationSample;
  rejected: false;
  /**
   * Whether the old track was given up and a new one begins here, because this report confirms an earlier one that did
   * not fit the old track.
   */
  reacquired: boolean;
  /** m/s */
  velocity: ScenePoint;
  /** m² */
  variance: ScenePoint;
};
type TrackEntry = AcceptedEntry | { sample: ObservationSample; rejected: true; reason: Rejection };
export type FilteredTrack = {
  /** One entry for each sample of the history, in the same order. */
  entries: readonly TrackEntry[];
  accepted: readonly AcceptedEntry[];
  /** The samples of the accepted entries. */
  samples: readonly ObservationSample[];
  /** Whether the newest report has shown that a report accepted earlier is wrong. */
  isRevised: boolean;
};

const FRESH_VARIANCE = { position: 625, velocity: 100 };
const POSITION_VARIANCE: ScenePoint = [625, 225, 625]; // m²
// (m/s)²; with a larger value, the filter would treat real turns as errors of the reported velocity
const VELOCITY_VARIANCE: ScenePoint = [1, 4, 1];
const ACCELERATION_NOISE = { ground: 4, air: 1 };
const OUTLIER_SCORE = 36;
/** A position is wrong if it lies at least `minM` behind the previous one, although the aircraft has hardly turned. */
const BACKWARDS = { maxGapS: 20, minKmh: 100, maxTurnRad: (20 * Math.PI) / 180, minM: 25, minShare: 0.15 };
/** How close two reports must be for the later one to confirm the earlier one, which did not fit the track. */
const CONFIRMATION = {
  maxGapS: 30,
  minReachM: 100,
  speedFactor: 1.8, // the aircraft may have moved this many times as fast as reported
  positionErrorM: 50,
  heightErrorM: 80,
  maxClimbMps: 25, // up or down
};

/** State of the Kalman filter for one axis. `covariance` is that of position and velocity. */
type AxisState = {
  position: number;
  velocity: number;
  positionVariance: number;
  covariance: number;
  velocityVariance: number;
};

type CachedTrack = FilteredTrack & {
  history: readonly ObservationSample[];
  length: number;
  last: ObservationSample | undefined;
  sceneBearing: number;
};
const filtered = new WeakMap<object, CachedTrack>();

/** Separates plausible reports from implausible ones. The result is kept until there is a new report. */
export function filteredTrack(track: Pick<ObservationTrack, 'history'>, sceneBearing: number): FilteredTrack {
  const { history } = track;
  const last = history.at(-1);
  const known = filtered.get(track);
  if (
    known &&
    known.history === history &&
    known.length === history.length &&
    known.last === last &&
    known.sceneBearing === sceneBearing
  ) {
    return known;
  }
  const entries = filterHistory(history, sceneBearing);
  const accepted = entries.filter((entry): entry is AcceptedEntry => !entry.rejected);
  const samples = accepted.map(({ sample }) => sample);
  const isWrong = ({ observed_at }: ObservationSample) =>
    entries.some(({ rejected, sample }) => rejected && sample.observed_at === observed_at);
  const isRevised = known?.samples.some(isWrong) ?? false;
  const result = { entries, accepted, samples, isRevised, history, length: history.length, last, sceneBearing };
  filtered.set(track, result);
  return result;
}

function filterHistory(history: readonly ObservationSample[], sceneBearing: number): TrackEntry[] {
  let axes: AxisState[] = [];
  let previous: ObservationSample | undefined;
  let outlier: ObservationSample | undefined;
  let reportWithVelocity = history[0]?.on_ground ? undefined : history.find(hasVelocity);
  const strays = findStrayReports(history, sceneBearing);
  const plausible = history.filter((sample) => !strays.has(sample));

  const accept = (sample: ObservationSample, { reacquired }: { reacquired: boolean }): TrackEntry => {
    if (sample.on_ground) axes[1] = createAxisState(sample.position[1], 0);
    previous = sample;
    outlier = undefined;
    return {
      sample,
      rejected: false,
      reacquired,
      velocity: axes.map(({ velocity }) => velocity) as ScenePoint,
      variance: axes.map(({ positionVariance }) => positionVariance) as ScenePoint,
    };
  };

  return history.map((reported) => {
    const isStray = strays.has(reported);
    const index = plausible.indexOf(reported);
    const neighbours: Neighbours = {
      before: previous,
      reportWithVelocity,
      after: plausible[index + 1],
      sceneBearing,
    };
    const sample = isStray ? reported : repairReport(reported, neighbours);
    if (!isStray && hasVelocity(reported)) reportWithVelocity = reported;
    const { position } = sample;
    const velocity = reportedVelocityOf(sample, sceneBearing);
    const createAxisStates = () => position.map((value, axis) => createAxisState(value, velocity[axis]));

    const gap = previous ? sample.observed_at - previous.observed_at : 0;
    if (!previous || !areContinuous(previous, sample)) {
      if (isStray) return { sample, rejected: true, reason: 'position-innovation' };
      axes = createAxisStates();
      return accept(sample, { reacquired: false });
    }
    if (isRepeatedPosition(previous, sample, gap)) {
      return { sample, rejected: true, reason: 'repeated-horizontal-position' };
    }

    const noise = sample.on_ground ? ACCELERATION_NOISE.ground : ACCELERATION_NOISE.air;
    const predicted = axes.map((axis) => predictAxis(axis, gap, noise));
    const hasChangedGround = previous.on_ground !== sample.on_ground;
    const score = outlierScore(predicted, sample, hasChangedGround);
    const isBackwards = isFlyingBackwards(previous, sample, sceneBearing);
    const isUnexpected = isStray || score > OUTLIER_SCORE || isBackwards;
    // A report that fits the track never confirms an outlier (an earlier report far from the track), even if the two
    // are close together.
    const confirmed = isUnexpected && !isStray && outlier !== undefined && isConfirmedBy(outlier, sample, sceneBearing);

    if (isUnexpected && !confirmed) {
      if (!isStray) outlier = sample;
      return { sample, rejected: true, reason: isBackwards ? 'airborne-backwards-position' : 'position-innovation' };
    }
    const restarts = confirmed || hasChangedGround;
    axes = restarts ? createAxisStates() : predicted;
    if (!restarts) correctByMeasurements(axes, position, velocity);
    return accept(sample, { reacquired: confirmed });
  });
}

/** Returns how far a report is from the predicted position, in relation to the usual errors of both. */
function outlierScore(
  predicted: readonly AxisState[],
  { position }: ObservationSample,
  ignoresHeight: boolean,
): number {
  let score = 0;
  for (let axis = 0; axis < 3; axis += 1) {
    if (axis === 1 && ignoresHeight) continue;
    const error = position[axis] - predicted[axis].position;
    score += error ** 2 / (predicted[axis].positionVariance + POSITION_VARIANCE[axis]);
  }
  return score;
}

/** Returns the reported velocity along the three axes, with undefined for what is missing. */
function reportedVelocityOf(sample: ObservationSample, sceneBearing: number): (number | undefined)[] {
  const { on_ground, vertical_rate, speed_kmh } = sample;
  const course = courseOf(sample);
  const reportedClimb = isNumber(vertical_rate) ? vertical_rate * MPS_PER_FPM : undefined;
  const climb = on_ground ? 0 : reportedClimb;
  if (course === null || !isNumber(speed_kmh)) return [undefined, climb, undefined];
  const yaw = yawOfHeading(course, sceneBearing);
  return [speedOf(sample) * Math.cos(yaw), climb, -speedOf(sample) * Math.sin(yaw)];
}

const REPEATED = { minKmh: 80, minGapS: 1, maxMovementM: 15, maxMovementShare: 0.05 };

/**
 * Whether a fast aircraft is reported at the same position again. Receivers do that when they get its speed, but not
 * its position.
 */
function isRepeatedPosition(earlier: ObservationSample, later: ObservationSample, gap: number): boolean {
  const speedMps = Math.max(speedOf(earlier), speedOf(later));
  if (speedMps * KMH_PER_MPS <= REPEATED.minKmh || gap <= REPEATED.minGapS) return false;
  const maxMovementM = Math.min(REPEATED.maxMovementM, REPEATED.maxMovementShare * speedMps * gap);
  return planDistance(earlier.position, later.position) < maxMovementM;
}

/** Whether an aircraft seems to fly backwards. Then the later report's position is older than its timestamp. */
function isFlyingBackwards(earlier: ObservationSample, later: ObservationSample, sceneBearing: number): boolean {
  if (earlier.on_ground !== false || later.on_ground !== false) return false;
  const gap = later.observed_at - earlier.observed_at;
  const earlierCourse = courseOf(earlier);
  const laterCourse = courseOf(later);
  if (gap <= 0 || gap > BACKWARDS.maxGapS || earlierCourse === null || laterCourse === null) return false;
  const slowerMps = Math.min(speedOf(earlier), speedOf(later));
  const turnRad = Math.abs(wrapAngle(((laterCourse - earlierCourse) * Math.PI) / 180));
  if (slowerMps * KMH_PER_MPS < BACKWARDS.minKmh || turnRad > BACKWARDS.maxTurnRad) return false;
  const yaw = yawOfHeading(earlierCourse, sceneBearing);
  const dx = later.position[0] - earlier.position[0];
  const dz = later.position[2] - earlier.position[2];
  const aheadM = dx * Math.cos(yaw) - dz * Math.sin(yaw);
  return aheadM < -Math.max(BACKWARDS.minM, BACKWARDS.minShare * slowerMps * gap);
}

/** Whether two reports that do not fit the track fit each other. Then the aircraft really is there. */
function isConfirmedBy(outlier: ObservationSample, sample: ObservationSample, sceneBearing: number): boolean {
  const gap = sample.observed_at - outlier.observed_at;
  if (outlier.source !== sample.source || outlier.on_ground !== sample.on_ground) return false;
  if (gap <= 0 || gap >= CONFIRMATION.maxGapS) return false;
  const fastest = Math.max(speedOf(outlier), speedOf(sample));
  const maxDistanceM = Math.max(
    CONFIRMATION.minReachM,
    fastest * gap * CONFIRMATION.speedFactor + CONFIRMATION.positionErrorM,
  );
  const maxClimbM = Math.max(CONFIRMATION.heightErrorM, CONFIRMATION.maxClimbMps * gap);
  return (
    planDistance(outlier.position, sample.position) <= maxDistanceM &&
    Math.abs(sample.position[1] - outlier.position[1]) <= maxClimbM &&
    !isFlyingBackwards(outlier, sample, sceneBearing)
  );
}

// ── One axis of the Kalman filter ──

const createAxisState = (position: number, velocity = 0): AxisState => ({
  position,
  velocity,
  positionVariance: FRESH_VARIANCE.position,
  covariance: 0,
  velocityVariance: FRESH_VARIANCE.velocity,
});

const predictAxis = (
  { position, velocity, positionVariance, covariance, velocityVariance }: AxisState,
  gap: number,
  noise: number,
): AxisState => ({
  position: position + velocity * gap,
  velocity,
  positionVariance: positionVariance + 2 * gap * covariance + gap ** 2 * velocityVariance + (noise * gap ** 4) / 4,
  covariance: covariance + gap * velocityVariance + (noise * gap ** 3) / 2,
  velocityVariance: velocityVariance + noise * gap ** 2,
});

function correctByMeasurements(
  axes: readonly AxisState[],
  position: ScenePoint,
  velocity: readonly (number | undefined)[],
): void {
  axes.forEach((axis, index) => {
    const positionError = position[index] - axis.position;
    const positionTotalVariance = axis.positionVariance + POSITION_VARIANCE[index];
    correctAxis(axis, positionError, positionTotalVariance, axis.positionVariance, axis.covariance);
    const measuredVelocity = velocity[index];
    if (measuredVelocity === undefined) return;
    const velocityError = measuredVelocity - axis.velocity;
    const velocityTotalVariance = axis.velocityVariance + VELOCITY_VARIANCE[index];
    correctAxis(axis, velocityError, velocityTotalVariance, axis.covariance, axis.velocityVariance);
  });
}

/**
 * Corrects an axis by the error of a measured position or velocity. `covarianceWithPosition` and
 * `covarianceWithVelocity` are those of the measured quantity. `totalVariance` includes that of the measurement.
 */
function correctAxis(
  axis: AxisState,
  error: number,
  totalVariance: number,
  covarianceWithPosition: number,
  covarianceWithVelocity: number,
): void {
  axis.position += (covarianceWithPosition / totalVariance) * error;
  axis.velocity += (covarianceWithVelocity / totalVariance) * error;
  axis.positionVariance -= covarianceWithPosition ** 2 / totalVariance;
  axis.covariance -= (covarianceWithPosition * covarianceWithVelocity) / totalVariance;
  axis.velocityVariance -= covarianceWithVelocity ** 2 / totalVariance;
}
