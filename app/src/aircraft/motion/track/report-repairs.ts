import { POSE_GROUND_Y, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { courseOf, isConnected, speedOf } from './reports';

// Receivers omit values, repeat old ones, and get some wrong. These are corrected with the help of the reports before
// and after.

type Neighbours = {
  /** The last good report before this one, repaired. */
  before?: ObservationSample;
  /**
   * The last earlier report with speed and course, as received. If there is none yet, and the aircraft was first
   * reported in the air, this is the first report that has them.
   */
  velocityReport?: ObservationSample;
  /** The next report, as received. */
  after?: ObservationSample;
  bearing: number;
};
type Repair = (sample: ObservationSample, neighbours: Neighbours) => ObservationSample;

const REPAIRS: readonly Repair[] = [
  correctGroundFlag,
  dropRepeatedVelocity,
  fillInVelocity,
  correctStaleSpeed,
  addPushbackHeading,
];

/** Returns the corrected report. */
export const repairReport = (report: ObservationSample, neighbours: Neighbours): ObservationSample =>
  REPAIRS.reduce((sample, repair) => repair(sample, neighbours), report);

/**
 * A descent this fast is twice as steep as any approach. Reported heights may be too high by `errorM`, which is allowed
 * for while there is no later report.
 */
const DIVE = { ms: 8, errorM: 60 };

/**
 * Corrects a report from the ground if the aircraft would have had to dive there, unless the next report is from the
 * ground, too.
 */
function correctGroundFlag(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  if (!sample.on_ground || !before || before.on_ground || after?.on_ground || !isConnected(before, sample))
    return sample;
  const since = sample.observed_at - before.observed_at;
  const [x, , z] = sample.position;
  const heightBefore = before.position[1];
  const next = after && isConnected(sample, after) ? after : undefined;
  if (heightBefore - POSE_GROUND_Y < since * DIVE.ms + (next ? 0 : DIVE.errorM)) return sample;
  const climb = next
    ? (next.position[1] - heightBefore) / (next.observed_at - before.observed_at)
    : (before.vertical_rate ?? 0) * MPS_PER_FPM;
  return { ...sample, on_ground: false, position: [x, heightBefore + climb * since, z] };
}

/** Whether the aircraft is on the ground. Some reports say so only later, but have the height already. */
const isDown = ({ on_ground, position }: ObservationSample): boolean =>
  on_ground === true || position[1] <= POSE_GROUND_Y;

const REPEATED_MPS = 3; // if the measured speed differs by more, the reported one is a repetition

/**
 * Removes speed and course that were repeated. Some receivers do that on the ground with the last values from the air.
 */
function dropRepeatedVelocity(sample: ObservationSample, { before, velocityReport }: Neighbours): ObservationSample {
  const { speed_kmh, track, heading } = sample;
  if (!isDown(sample) || !before || !velocityReport || !isConnected(before, sample)) return sample;
  const course = courseOf(sample);
  if (isNumber(speed_kmh) && speed_kmh !== velocityReport.speed_kmh) return sample;
  if (course !== null && course !== courseOf(velocityReport)) return sample;
  const measuredMps = planDistance(before.position, sample.position) / (sample.observed_at - before.observed_at);
  if (Math.abs(measuredMps - speedOf(sample)) < REPEATED_MPS) return sample;
  return {
    ...sample,
    speed_kmh: undefined,
    track: undefined,
    heading: heading === velocityReport.heading && !isNumber(track) ? undefined : heading,
  };
}

const MAX_SPEED_MPS = { air: 350, ground: 110 };
const HAS_COURSE_M = 4; // a shorter distance between two reports may be an error of the receiver

/** Calculates a missing speed or course from the reports before and after. */
function fillInVelocity(
  sample: ObservationSample,
  { before, velocityReport, after, bearing }: Neighbours,
): ObservationSample {
  const course = courseOf(sample);
  if (course !== null && isNumber(sample.speed_kmh)) return sample;
  const isPlausible = (from: ObservationSample, to: ObservationSample) => {
    const fastest = from.on_ground || to.on_ground ? MAX_SPEED_MPS.ground : MAX_SPEED_MPS.air;
    return (
      isConnected(from, to) && planDistance(from.position, to.position) < fastest * (to.observed_at - from.observed_at)
    );
  };
  const from = before && isPlausible(before, sample) ? before : sample;
  const to = after && isPlausible(sample, after) ? after : sample;
  if (from === to) {
    if (!velocityReport || sample.on_ground) return sample;
    return {
      ...sample,
      speed_kmh: sample.speed_kmh ?? velocityReport.speed_kmh,
      track: course ?? courseOf(velocityReport),
    };
  }

  // Both neighbours are used, and the nearer one has more weight.
  const [since, until] = [sample.observed_at - from.observed_at, to.observed_at - sample.observed_at];
  const [velocityBefore, velocityAfter] = [
    reportedVelocity(from, sample, bearing),
    reportedVelocity(to, sample, bearing),
  ];
  const [vx, vz] = [0, 2].map((axis, index) => {
    const meanBefore = (sample.position[axis] - from.position[axis]) / since;
    const meanAfter = (to.position[axis] - sample.position[axis]) / until;
    // Estimates the velocity at this report from each neighbouring one. If the aircraft turns evenly, its mean velocity
    // between two reports is the mean of the velocities at these reports.
    const here = velocityBefore ? 2 * meanBefore - velocityBefore[index] : meanBefore;
    const then = velocityAfter ? 2 * meanAfter - velocityAfter[index] : meanAfter;
    return since && until ? (here * until + then * since) / (since + until) : since ? here : then;
  });
  // On the ground, an aircraft that accelerates evenly from a standstill, or brakes to one, has at most twice its
  // average speed.
  const speedBefore = since ? planDistance(from.position, sample.position) / since : Infinity;
  const speedAfter = until ? planDistance(sample.position, to.position) / until : Infinity;
  const max = isDown(sample) ? 2 * Math.min(speedBefore, speedAfter) : Infinity;
  const moves = planDistance(from.position, to.position) >= HAS_COURSE_M;
  const track = moves ? (bearing - (Math.atan2(-vz, vx) * 180) / Math.PI + 720) % 360 : courseOf(from);
  return {
    ...sample,
    speed_kmh: sample.speed_kmh ?? (moves ? Math.min(max, Math.hypot(vx, vz)) * KMH_PER_MPS : 0),
    ...(course === null && { track }),
  };
}

/**
 * Returns the reported velocity along x and z, m/s, or null if it is missing. Not used on the ground, where speeds
 * change quickly.
 */
function reportedVelocity(neighbour: ObservationSample, sample: ObservationSample, bearing: number): number[] | null {
  const course = courseOf(neighbour);
  if (neighbour === sample || isDown(neighbour) || isDown(sample)) return null;
  if (course === null || !isNumber(neighbour.speed_kmh)) return null;
  const yaw = yawOfHeading(course, bearing);
  return [speedOf(neighbour) * Math.cos(yaw), -speedOf(neighbour) * Math.sin(yaw)];
}

// If the speed differs by more than `maxMps`, it is the position that is wrong.
const STALE = { fromMps: 22, minMps: 8, maxMps: 30 };

/**
 * Corrects the speed of a fast aircraft if it comes from an older message than the position. That is so if the
 * distances to the report before and to the one after both require another speed.
 */
function correctStaleSpeed(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  if (!before || !after || !isConnected(before, sample) || !isConnected(sample, after)) return sample;
  const reportedSpeed = speedOf(sample);
  const meanBefore = planDistance(before.position, sample.position) / (sample.observed_at - before.observed_at);
  const meanAfter = planDistance(sample.position, after.position) / (after.observed_at - sample.observed_at);
  if (Math.min(meanBefore, meanAfter) < STALE.fromMps) return sample;
  // Errors of the reported speed. If the aircraft accelerates evenly, the mean speed between two reports is the mean of
  // the speeds at these reports.
  const errorBefore = 2 * meanBefore - speedOf(before) - reportedSpeed;
  const errorAfter = 2 * meanAfter - speedOf(after) - reportedSpeed;
  const haveSameSign = errorBefore * errorAfter > 0;
  const errorMps = Math.min(Math.abs(errorBefore), Math.abs(errorAfter));
  const isStale = haveSameSign && errorMps >= STALE.minMps && errorMps <= STALE.maxMps;
  if (!isStale) return sample;
  return { ...sample, speed_kmh: (reportedSpeed + Math.sign(errorBefore) * errorMps) * KMH_PER_MPS };
}

const PUSHED = { belowKmh: 12, aheadM: 10 };

/**
 * Adds the heading of an aircraft that is pushed back: a slow one that moves against the direction in which its nose
 * pointed before.
 */
function addPushbackHeading(sample: ObservationSample, { before, bearing }: Neighbours): ObservationSample {
  const { on_ground, heading, track, speed_kmh, position } = sample;
  if (!on_ground || isNumber(heading) || !isNumber(track) || !isNumber(before?.heading)) return sample;
  const yaw = yawOfHeading(before.heading, bearing);
  const [x, , z] = before.position;
  const ahead = (position[0] - x) * Math.cos(yaw) - (position[2] - z) * Math.sin(yaw);
  const isTailFirst = Math.cos(yawOfHeading(track, bearing) - yaw) < 0 && ahead < PUSHED.aheadM;
  return isTailFirst && (speed_kmh ?? 0) < PUSHED.belowKmh ? { ...sample, heading: (track + 180) % 360 } : sample;
}
