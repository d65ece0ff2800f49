import { MathUtils } from 'three';
import { planDistance } from '../aircraft-pose';
import { isNumber, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { courseOf, MAX_GAP_S, speedOf } from './reports';

// Sometimes a receiver reports an aircraft far from its true position, even several times in a row or at the beginning.
// Comparing two neighbouring reports does not show which of them is wrong. Therefore the plausible path with the most
// reports is searched. Reports that are not on it are called strays.

/**
 * The most by which a report that does not fit can lower the score of a path: `scoreShare` of that score, but at least
 * `min` and at most `max`. If it were less, a path that jumps to a wrong newest report would always beat one that
 * leaves this report out.
 */
const MAX_MISFIT_COST = { min: 2, scoreShare: 1 / 2, max: 5 };

/**
 * A plausible path through the reports up to `last`. `score` is the number of its reports less the cost of its jumps,
 * and `course` the last reported one.
 */
type Path = { score: number; previousPath?: Path; last: ObservationSample; course: number | null };

/**
 * Returns the reports that do not lie on the most plausible path. A new report is not called stray until later ones
 * contradict it.
 */
export function findStrayReports(
  history: readonly ObservationSample[],
  sceneBearing: number,
): ReadonlySet<ObservationSample> {
  const paths: Path[] = [];
  for (const report of history) paths.push(findBestPathTo(report, paths, sceneBearing));
  let best = paths[0];
  for (const path of paths) {
    const joinsSeveralReports = path.previousPath !== undefined;
    if (joinsSeveralReports && path.score >= best.score) best = path;
  }

  const strays = new Set(history);
  for (let path: Path | undefined = best; path; path = path.previousPath) strays.delete(path.last);
  return strays;
}

/** Returns the best path that ends at a report. It continues one of the paths to earlier reports, or begins here. */
function findBestPathTo(report: ObservationSample, earlierPaths: readonly Path[], sceneBearing: number): Path {
  const course = courseOf(report);
  const newPath: Path = { score: 1, last: report, course };
  const { scoreShare, min, max } = MAX_MISFIT_COST;
  let best = newPath;
  for (const previousPath of earlierPaths) {
    const maxMisfitCost = MathUtils.clamp(previousPath.score * scoreShare, min, max);
    const misfitCost = Math.min(misfitOf(previousPath, report, sceneBearing) ** 2, maxMisfitCost);
    const score = previousPath.score + 1 - misfitCost;
    const isBetter = score > newPath.score && score >= best.score;
    if (isBetter) best = { score, previousPath, last: report, course: course ?? previousPath.course };
  }
  return best;
}

// A report is off its path if it is farther from the expected position than `minM` plus this share of the distance that
// the aircraft has covered. Smaller errors are left to the filter.
const MAX_ERROR = { minM: 200, distanceShare: 0.35 };
const GROUND_MPS = { max: 80, maxInTurn: 20 };
const STRAIGHT_COSINE = 0.9; // the aircraft goes straight on if the cosine of its turn is at least this
// just after a landing, an aircraft covers at least this share of the distance that its reported speeds suggest
const MIN_SHARE_AFTER_LANDING = 0.5;
const UNKNOWN = 0.9; // misfit of a report after a long gap, when the aircraft may be anywhere

/**
 * Returns how badly a report fits the path before it and the reported speeds. From 1 on, the aircraft can hardly have
 * moved there.
 */
function misfitOf({ last: from, course: previousCourse }: Path, to: ObservationSample, sceneBearing: number): number {
  const gap = to.observed_at - from.observed_at;
  if (gap >= MAX_GAP_S) return UNKNOWN;
  const isAirborne = !from.on_ground && !to.on_ground;
  const reports = isGroundVelocityStale(from, to) ? [withoutVelocity(from), withoutVelocity(to)] : [from, to];
  const reportedCourses = reports.map(courseOf).filter((course) => course !== null);
  const courses = reportedCourses.length === 0 && previousCourse !== null ? [previousCourse] : reportedCourses;
  const yaws = courses.map((course) => yawOfHeading(course, sceneBearing));
  const turn = yaws.length === 2 ? yaws[1] - yaws[0] : 0;
  const isStraight = Math.cos(turn) >= STRAIGHT_COSINE;

  const reportedSpeeds = reports.filter(({ speed_kmh }) => isNumber(speed_kmh)).map(speedOf);
  const distance = planDistance(from.position, to.position);
  const maxMps = isAirborne || isStraight ? GROUND_MPS.max : GROUND_MPS.maxInTurn;
  const speeds = reportedSpeeds.length ? reportedSpeeds : [Math.min(distance / gap, maxMps)];
  const fastestMps = Math.max(...speeds);
  const maxErrorM = MAX_ERROR.minM + MAX_ERROR.distanceShare * fastestMps * gap;

  const mayHaveTurnedAnywhere = yaws.length === 0 || (!isAirborne && fastestMps < GROUND_MPS.maxInTurn);
  if (mayHaveTurnedAnywhere) return Math.max(0, distance - fastestMps * gap) / maxErrorM;
  const expected = expectedMovement(speeds, yaws, gap);
  const misfit = distanceFromExpected(from, to, expected) / maxErrorM;
  const isOnRunway = !isAirborne && yaws.length === 2 && isStraight;
  if (!isOnRunway) return misfit;
  // Runways are straight, so any distance from the straight line is an error.
  const [expectedDx, expectedDz] = expected;
  const lengthM = Math.hypot(expectedDx, expectedDz) || 1;
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  const asideM = Math.abs(dx * expectedDz - dz * expectedDx) / lengthM;
  return Math.max(misfit, asideM / (MAX_ERROR.minM + lengthM * Math.abs(Math.sin(turn))));
}

/**
 * Returns how far an aircraft moves along x and z at its mean speed, if it spends the same time on each of the `yaws`.
 */
function expectedMovement(speeds: readonly number[], yaws: readonly number[], seconds: number): [x: number, z: number] {
  const meanMps = speeds.reduce((sum, speed) => sum + speed) / speeds.length;
  const metresPerStep = meanMps * (seconds / yaws.length);
  let x = 0;
  let z = 0;
  for (const yaw of yaws) {
    x += metresPerStep * Math.cos(yaw);
    z -= metresPerStep * Math.sin(yaw);
  }
  return [x, z];
}

/**
 * Returns how far the later report is from where the aircraft was expected: at the end of the expected movement. On the
 * ground it may be anywhere on the way there, because it may have braked.
 */
function distanceFromExpected(
  from: ObservationSample,
  to: ObservationSample,
  [expectedDx, expectedDz]: readonly [number, number],
): number {
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  if (!to.on_ground) return Math.hypot(dx - expectedDx, dz - expectedDz);
  const minShare = from.on_ground ? 0 : MIN_SHARE_AFTER_LANDING;
  // Share of the expected movement after which the aircraft would be nearest to the reported position.
  const nearestShare = (dx * expectedDx + dz * expectedDz) / (expectedDx ** 2 + expectedDz ** 2 || 1);
  const coveredShare = MathUtils.clamp(nearestShare, minShare, 1);
  return Math.hypot(dx - coveredShare * expectedDx, dz - coveredShare * expectedDz);
}

const withoutVelocity = (report: ObservationSample): ObservationSample => ({
  ...report,
  speed_kmh: undefined,
  track: undefined,
});

/**
 * Whether a report only repeats the speed and course of the previous one. After a landing, some receivers keep sending
 * the last values from the air. Of speed, course and heading, only the heading is right then.
 */
function isGroundVelocityStale(from: ObservationSample, to: ObservationSample): boolean {
  const areOnGround = from.on_ground === true && to.on_ground === true;
  const isTooFastToTaxi = speedOf(to) > GROUND_MPS.maxInTurn;
  const hasSameVelocity = from.speed_kmh === to.speed_kmh && from.track === to.track;
  return areOnGround && isTooFastToTaxi && hasSameVelocity;
}
