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
  let best: Path = { score: 1, last: report, course };
  for (const before of earlierPaths) {
    const jumpCost = MathUtils.clamp(before.score * JUMP.share, JUMP.min, JUMP.max);
    const cost = Math.min(jumpCost, misfitOf(before, report, bearing) ** 2);
    const score = before.score + 1 - cost;
    if (score > 1 && score >= best.score) best = { score, before, last: report, course: course ?? before.course };
  }
  return best;
}

const ERROR = { minM: 200, speedShare: 0.35 }; // shorter jumps are left to the filter
const GROUND_MPS = { max: 80, straight: 20 }; // above `straight`, aircraft on the ground do not turn
const IN_LINE = 0.9; // cosine
// just after a landing, an aircraft covers at least this share of the distance that its reported speeds suggest
const LANDS = 0.5;
const UNKNOWN = 0.9; // misfit of a report after a long gap, when the aircraft may be anywhere

/**
 * Returns how badly a report fits the path before it and the reported speeds. From 1 on, the aircraft can hardly have
 * moved there.
 */
function misfitOf({ last: from, course }: Path, to: ObservationSample, bearing: number): number {
  const gap = to.observed_at - from.observed_at;
  if (gap >= MAX_GAP_S) return UNKNOWN;
  const distance = planDistance(from.position, to.position);
  const pair = repeatsVelocity(from, to)
    ? [from, to].map((report) => ({ ...report, speed_kmh: undefined, track: undefined }))
    : [from, to];
  const known = pair.filter(({ speed_kmh }) => isNumber(speed_kmh));
  const reportedCourses = pair.map(courseOf).filter((value) => value !== null);
  const yaws = (reportedCourses.length || course === null ? reportedCourses : [course]).map((value) =>
    yawOfHeading(value, bearing),
  );
  const [first, last = first] = yaws;
  const isAirborne = !from.on_ground && !to.on_ground;
  const maxMps = !isAirborne && Math.cos(last - first) < IN_LINE ? GROUND_MPS.straight : GROUND_MPS.max;
  const speeds = known.length ? known.map(speedOf) : [Math.min(distance / gap, maxMps)];
  const fastest = Math.max(...speeds);
  const error = ERROR.minM + ERROR.speedShare * fastest * gap;

  if (!yaws.length || (!isAirborne && fastest < GROUND_MPS.straight))
    return Math.max(0, distance - fastest * gap) / error;
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  const expectedM = (speeds.reduce((sum, speed) => sum + speed) / speeds.length) * (gap / yaws.length);
  let [x, z] = [0, 0];
  for (const yaw of yaws) {
    x += expectedM * Math.cos(yaw);
    z -= expectedM * Math.sin(yaw);
  }
  // A braking aircraft covers less distance than its repeated speed suggests, but at least a part of it just after the
  // landing.
  const min = from.on_ground ? 0 : LANDS;
  const share = !to.on_ground ? 1 : Math.min(1, Math.max(min, (dx * x + dz * z) / (x ** 2 + z ** 2 || 1)));
  const off = Math.hypot(dx - share * x, dz - share * z) / error;
  if (isAirborne || yaws.length < 2 || Math.cos(last - first) < IN_LINE) return off;
  // The aircraft rolls fast, so it is on a runway. Runways are straight, so any distance from the straight line is an
  // error.
  const length = Math.hypot(x, z) || 1;
  const asideM = Math.abs(dx * z - dz * x) / length;
  return Math.max(off, asideM / (ERROR.minM + length * Math.abs(Math.sin(last - first))));
}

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
