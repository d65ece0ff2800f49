import { MathUtils } from 'three';
import { planDistance } from '../aircraft-pose';
import { isNumber, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { courseOf, MAX_GAP_S, speedOf } from './reports';

// Sometimes a receiver reports an aircraft far from its true position, even several times in a row or at the beginning.
// Comparing two neighbouring reports does not show which of them is wrong. Therefore the longest plausible path through
// all reports is searched. Reports that are not on it are called strays.

/**
 * How much a jump lowers the score of a path: by half of the number of reports before it, within limits. With a lower
 * cost, the newest position would always win.
 */
const JUMP = { min: 2, share: 1 / 2, max: 5 };

/**
 * A plausible path through the reports up to `last`. `score` is the number of its reports less the cost of its jumps,
 * and `course` the last reported one.
 */
type Path = { score: number; before?: Path; last: ObservationSample; course: number | null };

/**
 * Returns the reports that do not lie on the most plausible path. The newest reports belong to that path until later
 * ones disagree.
 */
export function findStrayReports(
  history: readonly ObservationSample[],
  bearing: number,
): ReadonlySet<ObservationSample> {
  const paths: Path[] = [];
  for (const report of history) paths.push(findBestPathTo(report, paths, bearing));
  let best = paths[0];
  for (const path of paths) if (path.score > 1 && path.score >= best.score) best = path;

  const strays = new Set(history);
  for (let path: Path | undefined = best; path; path = path.before) strays.delete(path.last);
  return strays;
}

/** Returns the best path that ends at a report. It continues one of the paths to earlier reports, or begins here. */
function findBestPathTo(report: ObservationSample, earlierPaths: readonly Path[], bearing: number): Path {
  const course = courseOf(report);
  const newPath: Path = { score: 1, last: report, course };
  let best = newPath;
  for (const before of earlierPaths) {
    const costOfJump = MathUtils.clamp(before.score * JUMP.share, JUMP.min, JUMP.max);
    const costOfMisfit = misfitOf(before, report, bearing) ** 2;
    const score = before.score + 1 - Math.min(costOfMisfit, costOfJump);
    const isBetter = score > newPath.score && score >= best.score;
    if (isBetter) best = { score, before, last: report, course: course ?? before.course };
  }
  return best;
}

const ERROR = { minM: 200, speedShare: 0.35 }; // shorter jumps are left to the filter
const GROUND_MPS = { max: 80, straight: 20 }; // above `straight`, aircraft on the ground do not turn
const IN_LINE = 0.9; // cosine
// just after a landing, an aircraft covers at least this share of the distance that its reported speeds suggest
const MIN_SHARE_AFTER_LANDING = 0.5;
const UNKNOWN = 0.9; // misfit of a report after a long gap, when the aircraft may be anywhere

/**
 * Returns how badly a report fits the path before it and the reported speeds. From 1 on, the aircraft can hardly have
 * moved there.
 */
function misfitOf({ last: from, course: previousCourse }: Path, to: ObservationSample, bearing: number): number {
  const gap = to.observed_at - from.observed_at;
  if (gap >= MAX_GAP_S) return UNKNOWN;
  const isAirborne = !from.on_ground && !to.on_ground;
  const reports = repeatsVelocity(from, to) ? [withoutVelocity(from), withoutVelocity(to)] : [from, to];
  const reportedCourses = reports.map(courseOf).filter((course) => course !== null);
  const courses = reportedCourses.length === 0 && previousCourse !== null ? [previousCourse] : reportedCourses;
  const yaws = courses.map((course) => yawOfHeading(course, bearing));
  const turn = yaws.length === 2 ? yaws[1] - yaws[0] : 0;
  const isStraight = Math.cos(turn) >= IN_LINE;

  const reportedSpeeds = reports.filter(({ speed_kmh }) => isNumber(speed_kmh)).map(speedOf);
  const distance = planDistance(from.position, to.position);
  const maxMps = isAirborne || isStraight ? GROUND_MPS.max : GROUND_MPS.straight;
  const speeds = reportedSpeeds.length ? reportedSpeeds : [Math.min(distance / gap, maxMps)];
  const fastestMps = Math.max(...speeds);
  const errorM = ERROR.minM + ERROR.speedShare * fastestMps * gap;

  const mayHaveTurnedAnywhere = yaws.length === 0 || (!isAirborne && fastestMps < GROUND_MPS.straight);
  if (mayHaveTurnedAnywhere) return Math.max(0, distance - fastestMps * gap) / errorM;
  const [expectedX, expectedZ] = expectedMovement(speeds, yaws, gap);
  const misfit = distanceFromMovement(from, to, expectedX, expectedZ) / errorM;
  const isOnRunway = !isAirborne && yaws.length === 2 && isStraight;
  if (!isOnRunway) return misfit;
  // Runways are straight, so any distance from the straight line is an error.
  const lengthM = Math.hypot(expectedX, expectedZ) || 1;
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  const asideM = Math.abs(dx * expectedZ - dz * expectedX) / lengthM;
  return Math.max(misfit, asideM / (ERROR.minM + lengthM * Math.abs(Math.sin(turn))));
}

/** Returns how far the aircraft moves along x and z at its mean speed, if each direction lasts equally long. */
function expectedMovement(speeds: readonly number[], yaws: readonly number[], seconds: number): [x: number, z: number] {
  const meanMps = speeds.reduce((sum, speed) => sum + speed) / speeds.length;
  const metresPerYaw = meanMps * (seconds / yaws.length);
  let x = 0;
  let z = 0;
  for (const yaw of yaws) {
    x += metresPerYaw * Math.cos(yaw);
    z -= metresPerYaw * Math.sin(yaw);
  }
  return [x, z];
}

/**
 * Returns how far the later report is from where the aircraft was expected: at the end of the movement [x, z]. On the
 * ground it may be anywhere on the way there, because it may have braked.
 */
function distanceFromMovement(from: ObservationSample, to: ObservationSample, x: number, z: number): number {
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  if (!to.on_ground) return Math.hypot(dx - x, dz - z);
  const minShare = from.on_ground ? 0 : MIN_SHARE_AFTER_LANDING;
  // Share of the way after which the aircraft would be closest to the report
  const nearestShare = (dx * x + dz * z) / (x ** 2 + z ** 2 || 1);
  const coveredShare = MathUtils.clamp(nearestShare, minShare, 1);
  return Math.hypot(dx - coveredShare * x, dz - coveredShare * z);
}

const withoutVelocity = (report: ObservationSample): ObservationSample => ({
  ...report,
  speed_kmh: undefined,
  track: undefined,
});

/**
 * Whether a report repeats the speed and course of the previous one. While an aircraft taxies, some receivers repeat
 * the last values from the air. Then only its heading is right.
 */
const repeatsVelocity = (from: ObservationSample, to: ObservationSample): boolean =>
  from.on_ground === true &&
  to.on_ground === true &&
  speedOf(to) > GROUND_MPS.straight &&
  from.speed_kmh === to.speed_kmh &&
  from.track === to.track;
