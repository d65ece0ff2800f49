import { POSE_GROUND_Y, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { areContinuous, courseOf, speedOf } from './reports';

// Receivers omit values, repeat old ones, and get some wrong. These are corrected with the help of the reports before
// and after.

export type Neighbours = {
  /** The last accepted report before the one to repair, itself repaired. */
  before?: ObservationSample;
  /**
   * The nearest earlier report with speed and course, as received. An aircraft that was first reported in the air may
   * have none: then it is the first later report with both.
   */
  reportWithVelocity?: ObservationSample;
  /** The next report, as received. */
  after?: ObservationSample;
  sceneBearing: number;
};
type Repair = (sample: ObservationSample, neighbours: Neighbours) => ObservationSample;

const REPAIRS: readonly Repair[] = [
  correctFalseLanding,
  dropStaleVelocity,
  fillInVelocity,
  correctStaleSpeed,
  addPushbackHeading,
];

/** Returns the corrected report. */
export const repairReport = (report: ObservationSample, neighbours: Neighbours): ObservationSample =>
  REPAIRS.reduce((sample, repair) => repair(sample, neighbours), report);

/**
 * Corrects a report from the ground if the aircraft would have had to dive there, unless the next report is from the
 * ground, too.
 */
function correctFalseLanding(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  const isReportedAsLanded = sample.on_ground && before && !before.on_ground && areContinuous(before, sample);
  if (!isReportedAsLanded || after?.on_ground) return sample;
  const next = after && areContinuous(sample, after) ? after : undefined;
  const isFlightConfirmed = next !== undefined;
  if (!wouldHaveDived(before, sample, isFlightConfirmed)) return sample;
  const [x, , z] = sample.position;
  return { ...sample, on_ground: false, position: [x, expectedHeight(before, next, sample), z] };
}

/**
 * `minMps` is the lowest descent rate that counts as a dive: twice that of any approach. The reported height may be too
 * high by `errorM`, unless the next report confirms that the aircraft still flies.
 */
const DIVE = { minMps: 8, errorM: 60 };

/** Whether the aircraft would have had to dive to be on the ground at the time of the later report. */
function wouldHaveDived(flying: ObservationSample, landed: ObservationSample, isFlightConfirmed: boolean): boolean {
  const steepestDescentM = (landed.observed_at - flying.observed_at) * DIVE.minMps;
  return flying.position[1] - POSE_GROUND_Y >= steepestDescentM + (isFlightConfirmed ? 0 : DIVE.errorM);
}

/** Returns the height of a flying aircraft between two reports, or after the first one if there is no second. */
function expectedHeight(
  before: ObservationSample,
  next: ObservationSample | undefined,
  { observed_at }: ObservationSample,
): number {
  const climbMps = next
    ? (next.position[1] - before.position[1]) / (next.observed_at - before.observed_at)
    : (before.vertical_rate ?? 0) * MPS_PER_FPM;
  return before.position[1] + climbMps * (observed_at - before.observed_at);
}

/** Whether the aircraft is on the ground. After a landing, `on_ground` may be set late, so the height counts, too. */
const isOnGround = ({ on_ground, position }: ObservationSample): boolean =>
  on_ground === true || position[1] <= POSE_GROUND_Y;

/** Returns the mean speed that an aircraft needs to get from one report to the next, m/s. */
const meanSpeedBetween = (earlier: ObservationSample, later: ObservationSample): number =>
  planDistance(earlier.position, later.position) / (later.observed_at - earlier.observed_at);

const SPEED_TOLERANCE_MPS = 3; // a correct speed differs by less than this from the mean speed between the positions

/**
 * Removes speed and course from a report on the ground if they are out of date. After a landing, some receivers keep
 * sending the last values from the air.
 */
function dropStaleVelocity(sample: ObservationSample, { before, reportWithVelocity }: Neighbours): ObservationSample {
  if (!isOnGround(sample) || !before || !reportWithVelocity || !areContinuous(before, sample)) return sample;
  const matchesDistanceCovered = Math.abs(meanSpeedBetween(before, sample) - speedOf(sample)) < SPEED_TOLERANCE_MPS;
  if (matchesDistanceCovered || !hasSameVelocity(sample, reportWithVelocity)) return sample;
  // If `track` is missing, the repeated course is in `heading`, so that is removed as well.
  const isHeadingRepeated = !isNumber(sample.track) && sample.heading === reportWithVelocity.heading;
  return {
    ...sample,
    speed_kmh: undefined,
    track: undefined,
    heading: isHeadingRepeated ? undefined : sample.heading,
  };
}

/** Whether a report has the speed and course of an earlier one. Missing values count as the same. */
function hasSameVelocity(sample: ObservationSample, earlier: ObservationSample): boolean {
  const course = courseOf(sample);
  const isSameSpeed = !isNumber(sample.speed_kmh) || sample.speed_kmh === earlier.speed_kmh;
  return isSameSpeed && (course === null || course === courseOf(earlier));
}

const MAX_SPEED_MPS = { air: 350, ground: 110 };
const MIN_MOVEMENT_M = 4; // a shorter distance between two reports may be an error of the receiver

/** Calculates a missing speed or course from the reports before and after. */
function fillInVelocity(
  sample: ObservationSample,
  { before, reportWithVelocity, after, sceneBearing }: Neighbours,
): ObservationSample {
  const course = courseOf(sample);
  if (course !== null && isNumber(sample.speed_kmh)) return sample;
  // A neighbour that cannot be used is replaced by the report itself.
  const from = before && isMovementPlausible(before, sample) ? before : sample;
  const to = after && isMovementPlausible(sample, after) ? after : sample;
  if (from === to) {
    if (!reportWithVelocity || sample.on_ground) return sample;
    return {
      ...sample,
      speed_kmh: sample.speed_kmh ?? reportWithVelocity.speed_kmh,
      track: course ?? courseOf(reportWithVelocity),
    };
  }

  const hasMoved = planDistance(from.position, to.position) >= MIN_MOVEMENT_M;
  const [vx, vz] = estimateVelocity(sample, from, to, sceneBearing);
  const speedMps = hasMoved ? Math.min(maxSpeedAt(sample, from, to), Math.hypot(vx, vz)) : 0;
  const track = hasMoved ? (sceneBearing - (Math.atan2(-vz, vx) * 180) / Math.PI + 720) % 360 : courseOf(from);
  return {
    ...sample,
    speed_kmh: sample.speed_kmh ?? speedMps * KMH_PER_MPS,
    ...(course === null && { track }),
  };
}

function isMovementPlausible(earlier: ObservationSample, later: ObservationSample): boolean {
  const maxMps = earlier.on_ground || later.on_ground ? MAX_SPEED_MPS.ground : MAX_SPEED_MPS.air;
  const maxDistanceM = maxMps * (later.observed_at - earlier.observed_at);
  return areContinuous(earlier, later) && planDistance(earlier.position, later.position) < maxDistanceM;
}

/**
 * Returns the highest speed that an aircraft can have had at `sample`, judged by the reports before and after it, m/s.
 * In the air there is no limit. On the ground, an aircraft that accelerates evenly from a standstill, or brakes to one,
 * has at most twice its average speed.
 */
function maxSpeedAt(sample: ObservationSample, previous: ObservationSample, next: ObservationSample): number {
  if (!isOnGround(sample)) return Infinity;
  const meanBefore = previous === sample ? Infinity : meanSpeedBetween(previous, sample);
  const meanAfter = next === sample ? Infinity : meanSpeedBetween(sample, next);
  return 2 * Math.min(meanBefore, meanAfter);
}

/**
 * Estimates the velocity at a report along x and z from the reports before and after it, m/s. The nearer one has more
 * weight. One of them may be the report itself, and is ignored then.
 */
function estimateVelocity(
  sample: ObservationSample,
  previous: ObservationSample,
  next: ObservationSample,
  sceneBearing: number,
): [x: number, z: number] {
  if (previous === sample) return estimateVelocityFromNeighbour(sample, next, sceneBearing);
  if (next === sample) return estimateVelocityFromNeighbour(sample, previous, sceneBearing);
  const secondsSincePrevious = sample.observed_at - previous.observed_at;
  const secondsUntilNext = next.observed_at - sample.observed_at;
  const totalSeconds = secondsSincePrevious + secondsUntilNext;
  const [beforeX, beforeZ] = estimateVelocityFromNeighbour(sample, previous, sceneBearing);
  const [afterX, afterZ] = estimateVelocityFromNeighbour(sample, next, sceneBearing);
  return [
    (beforeX * secondsUntilNext + afterX * secondsSincePrevious) / totalSeconds,
    (beforeZ * secondsUntilNext + afterZ * secondsSincePrevious) / totalSeconds,
  ];
}

/**
 * Derives the speed at one of two reports from that at the other. If an aircraft accelerates evenly, its mean speed
 * between them is the mean of the two. This is also true of each component of its velocity.
 */
const speedAtOtherEnd = (meanMps: number, mpsAtOneEnd: number): number => 2 * meanMps - mpsAtOneEnd;

/** Estimates the velocity at a report from one of its neighbours. */
function estimateVelocityFromNeighbour(
  sample: ObservationSample,
  neighbour: ObservationSample,
  sceneBearing: number,
): [x: number, z: number] {
  const isEarlier = neighbour.observed_at < sample.observed_at;
  const [first, second] = isEarlier ? [neighbour, sample] : [sample, neighbour];
  const gap = second.observed_at - first.observed_at;
  const meanX = (second.position[0] - first.position[0]) / gap;
  const meanZ = (second.position[2] - first.position[2]) / gap;
  const areBothInAir = !isOnGround(neighbour) && !isOnGround(sample);
  const course = courseOf(neighbour);
  // On the ground, speed changes too quickly to derive it from the neighbouring report.
  if (!areBothInAir || course === null || !isNumber(neighbour.speed_kmh)) return [meanX, meanZ];
  const yaw = yawOfHeading(course, sceneBearing);
  const speed = speedOf(neighbour);
  return [speedAtOtherEnd(meanX, speed * Math.cos(yaw)), speedAtOtherEnd(meanZ, -speed * Math.sin(yaw))];
}

// Speeds are corrected if the positions show a mean speed of at least `minMeanMps`. If the reported speed differs by
// more than `maxErrorMps` from the one that the positions require, a position is wrong, not the speed.
const STALE_SPEED = { minMeanMps: 22, minErrorMps: 8, maxErrorMps: 30 };

/**
 * Corrects the speed of a fast aircraft if it comes from an older message than the position. That is so if the
 * distances to the report before and to the one after both require another speed.
 */
function correctStaleSpeed(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  if (!before || !after || !areContinuous(before, sample) || !areContinuous(sample, after)) return sample;
  const meanBefore = meanSpeedBetween(before, sample);
  const meanAfter = meanSpeedBetween(sample, after);
  if (Math.min(meanBefore, meanAfter) < STALE_SPEED.minMeanMps) return sample;
  const reportedSpeed = speedOf(sample);
  const expectedFromBefore = speedAtOtherEnd(meanBefore, speedOf(before));
  const expectedFromAfter = speedAtOtherEnd(meanAfter, speedOf(after));
  const errorBefore = expectedFromBefore - reportedSpeed;
  const errorAfter = expectedFromAfter - reportedSpeed;
  const haveSameSign = errorBefore * errorAfter > 0;
  const errorMps = Math.min(Math.abs(errorBefore), Math.abs(errorAfter));
  const isStale = haveSameSign && errorMps >= STALE_SPEED.minErrorMps && errorMps <= STALE_SPEED.maxErrorMps;
  if (!isStale) return sample;
  return { ...sample, speed_kmh: (reportedSpeed + Math.sign(errorBefore) * errorMps) * KMH_PER_MPS };
}

const PUSHED = { belowKmh: 12, aheadM: 10 };

/**
 * Adds the heading of an aircraft that is pushed back: a slow one that moves against the direction in which its nose
 * pointed before.
 */
function addPushbackHeading(sample: ObservationSample, { before, sceneBearing }: Neighbours): ObservationSample {
  const { on_ground, heading, track, speed_kmh, position } = sample;
  if (!on_ground || isNumber(heading) || !isNumber(track) || !isNumber(before?.heading)) return sample;
  const yaw = yawOfHeading(before.heading, sceneBearing);
  const [x, , z] = before.position;
  const ahead = (position[0] - x) * Math.cos(yaw) - (position[2] - z) * Math.sin(yaw);
  const isTailFirst = Math.cos(yawOfHeading(track, sceneBearing) - yaw) < 0 && ahead < PUSHED.aheadM;
  return isTailFirst && (speed_kmh ?? 0) < PUSHED.belowKmh ? { ...sample, heading: (track + 180) % 360 } : sample;
}
