import { planDistance } from '../aircraft-pose';
import { isNumber, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { headingOf, MAX_GAP_S, speedOf } from './reports';

// Now and then a receiver places an aircraft far from where it is, several times in a row, or at first sight. No single
// neighbour tells which of two places is wrong: the longest way that an aircraft can have taken through them does.

/** What a leap costs, in reports: half of those before it. Else the newest place would always win. */
const LEAP = { min: 2, share: 1 / 2, max: 5 };

/** `course`: where it was last said to go. */
type Way = { worth: number; before?: Way; last: ObservationSample; course: number | null };

/** The reports that lie beside the way of the others. The newest count until later ones tell otherwise. */
export function strayReports(history: readonly ObservationSample[], bearing: number): ReadonlySet<ObservationSample> {
  const ways: Way[] = [];
  let best: Way | undefined;
  for (const last of history) {
    const course = headingOf(last);
    let way: Way = { worth: 1, last, course };
    for (const before of ways) {
      const leap = Math.min(LEAP.max, Math.max(LEAP.min, before.worth * LEAP.share));
      const worth = before.worth + 1 - Math.min(leap, strain(before, last, bearing) ** 2);
      if (worth > 1 && worth >= way.worth) way = { worth, before, last, course: course ?? before.course };
    }
    ways.push(way);
    if (!best || (way.worth > 1 && way.worth >= best.worth)) best = way;
  }
  const strays = new Set(history);
  for (let way = best; way; way = way.before) strays.delete(way.last);
  return strays;
}

const ERROR = { minM: 200, speedShare: 0.35 }; // smaller leaps the filter judges
const GROUND_MPS = { max: 80, straight: 20 }; // faster than the second it goes straight on
const IN_LINE = 0.9; // cosine
const LANDS = 0.5; // of the way at its reported speeds
const UNKNOWN = 0.9; // after so long it may be anywhere, which proves nothing

/** How badly a report fits the way before it and the speeds told: from 1 on an aircraft can hardly have come there. */
function strain({ last: from, course }: Way, to: ObservationSample, bearing: number): number {
  const gap = to.observed_at - from.observed_at;
  if (gap >= MAX_GAP_S) return UNKNOWN;
  const distance = planDistance(from.position, to.position);
  const pair = repeatsVelocity(from, to)
    ? [from, to].map((report) => ({ ...report, speed_kmh: undefined, track: undefined }))
    : [from, to];
  const known = pair.filter(({ speed_kmh }) => isNumber(speed_kmh));
  const told = pair.map(headingOf).filter((value) => value !== null);
  const yaws = (told.length || course === null ? told : [course]).map((value) => yawOfHeading(value, bearing));
  const [first, last = first] = yaws;
  const isAirborne = !from.on_ground && !to.on_ground;
  const maxMps = !isAirborne && Math.cos(last - first) < IN_LINE ? GROUND_MPS.straight : GROUND_MPS.max;
  const speeds = known.length ? known.map(speedOf) : [Math.min(distance / gap, maxMps)];
  const fastest = Math.max(...speeds);
  const error = ERROR.minM + ERROR.speedShare * fastest * gap;

  if (!yaws.length || (!isAirborne && fastest < GROUND_MPS.straight))
    return Math.max(0, distance - fastest * gap) / error;
  const [dx, dz] = [to.position[0] - from.position[0], to.position[2] - from.position[2]];
  const way = (speeds.reduce((sum, speed) => sum + speed) / speeds.length) * (gap / yaws.length);
  let [x, z] = [0, 0];
  for (const yaw of yaws) {
    x += way * Math.cos(yaw);
    z -= way * Math.sin(yaw);
  }
  // Whoever brakes comes less far than receivers say that repeat his speed, but not at once after the air.
  const min = from.on_ground ? 0 : LANDS;
  const share = !to.on_ground ? 1 : Math.min(1, Math.max(min, (dx * x + dz * z) / (x ** 2 + z ** 2 || 1)));
  const off = Math.hypot(dx - share * x, dz - share * z) / error;
  if (isAirborne || yaws.length < 2 || Math.cos(last - first) < IN_LINE) return off;
  // Runways are straight.
  const length = Math.hypot(x, z) || 1;
  const aside = Math.abs(dx * z - dz * x) / length;
  return Math.max(off, aside / (ERROR.minM + length * Math.abs(Math.sin(last - first))));
}

/** Some receivers repeat speed and course from the air for as long as an aircraft taxies: then only its nose tells. */
const repeatsVelocity = (from: ObservationSample, to: ObservationSample): boolean =>
  from.on_ground === true &&
  to.on_ground === true &&
  speedOf(to) > GROUND_MPS.straight &&
  from.speed_kmh === to.speed_kmh &&
  from.track === to.track;
