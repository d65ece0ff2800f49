import { POSE_GROUND_Y, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM, yawOfHeading } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';
import { headingOf, isConnected, speedOf } from './reports';

// Receivers leave values out, repeat old ones and get some wrong. What a report should have said, its neighbours tell.

type Neighbours = {
  /** The last good report before it, repaired. */
  before?: ObservationSample;
  /** The last one before it with speed and course, as it came; in the air the first of all until there is one. */
  told?: ObservationSample;
  /** The one right after it, as it came. */
  after?: ObservationSample;
  bearing: number;
};
type Repair = (sample: ObservationSample, neighbours: Neighbours) => ObservationSample;

const REPAIRS: readonly Repair[] = [keepInAir, dropRepeatedVelocity, fillInVelocity, renewSpeed, keepNose];

/** The report as it should have come. */
export const repaired = (report: ObservationSample, neighbours: Neighbours): ObservationSample =>
  REPAIRS.reduce((sample, repair) => repair(sample, neighbours), report);

/** Twice as steep as any approach. Heights may be that much too high, which counts while no later report tells. */
const DIVE = { ms: 8, errorM: 60 };

/** A ground flag to which an aircraft would have had to dive is a slip, unless the next report has it too. */
function keepInAir(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  if (!sample.on_ground || !before || before.on_ground || after?.on_ground || !isConnected(before, sample))
    return sample;
  const since = sample.observed_at - before.observed_at;
  const [x, , z] = sample.position;
  const left = before.position[1];
  const next = after && isConnected(sample, after) ? after : undefined;
  if (left - POSE_GROUND_Y < since * DIVE.ms + (next ? 0 : DIVE.errorM)) return sample;
  const climb = next
    ? (next.position[1] - left) / (next.observed_at - before.observed_at)
    : (before.vertical_rate ?? 0) * MPS_PER_FPM;
  return { ...sample, on_ground: false, position: [x, left + climb * since, z] };
}

/** Its flag may tell that late. */
const isDown = ({ on_ground, position }: ObservationSample): boolean =>
  on_ground === true || position[1] <= POSE_GROUND_Y;

const REPEATED_MPS = 3; // off by more, speed and course are those of the report before

/** On the ground some receivers repeat speed and course from the air: as good as none. */
function dropRepeatedVelocity(sample: ObservationSample, { before, told }: Neighbours): ObservationSample {
  const { speed_kmh, track, heading } = sample;
  if (!isDown(sample) || !before || !told || !isConnected(before, sample)) return sample;
  const course = headingOf(sample);
  if (isNumber(speed_kmh) && speed_kmh !== told.speed_kmh) return sample;
  if (course !== null && course !== headingOf(told)) return sample;
  const covered = planDistance(before.position, sample.position) / (sample.observed_at - before.observed_at);
  if (Math.abs(covered - speedOf(sample)) < REPEATED_MPS) return sample;
  return {
    ...sample,
    speed_kmh: undefined,
    track: undefined,
    heading: heading === told.heading && !isNumber(track) ? undefined : heading,
  };
}

const MAX_SPEED_MPS = { air: 350, ground: 110 };
const HAS_COURSE_M = 4; // a shorter way between two reports may be the receiver's error

/** A report without speed or course doesn't say that the aircraft stands: its neighbours tell what it leaves out. */
function fillInVelocity(sample: ObservationSample, { before, told, after, bearing }: Neighbours): ObservationSample {
  const course = headingOf(sample);
  if (course !== null && isNumber(sample.speed_kmh)) return sample;
  const fits = (from: ObservationSample, to: ObservationSample) => {
    const fastest = from.on_ground || to.on_ground ? MAX_SPEED_MPS.ground : MAX_SPEED_MPS.air;
    return (
      isConnected(from, to) && planDistance(from.position, to.position) < fastest * (to.observed_at - from.observed_at)
    );
  };
  const from = before && fits(before, sample) ? before : sample;
  const to = after && fits(sample, after) ? after : sample;
  if (from === to) {
    if (!told || sample.on_ground) return sample;
    return { ...sample, speed_kmh: sample.speed_kmh ?? told.speed_kmh, track: course ?? headingOf(told) };
  }

  // The nearer neighbour counts for more.
  const [since, until] = [sample.observed_at - from.observed_at, to.observed_at - sample.observed_at];
  const [leaves, comes] = [flownVelocity(from, sample, bearing), flownVelocity(to, sample, bearing)];
  const [vx, vz] = [0, 2].map((axis, index) => {
    const came = (sample.position[axis] - from.position[axis]) / since;
    const goes = (to.position[axis] - sample.position[axis]) / until;
    // Who turns got on between two reports as he flew halfway: at their ends he differs from that by as much.
    const here = leaves ? 2 * came - leaves[index] : came;
    const then = comes ? 2 * goes - comes[index] : goes;
    return since && until ? (here * until + then * since) / (since + until) : since ? here : then;
  });
  // On the ground, who gathers speed evenly from a standstill, or loses it, is at most twice as fast as on his way.
  const came = since ? planDistance(from.position, sample.position) / since : Infinity;
  const goes = until ? planDistance(sample.position, to.position) / until : Infinity;
  const max = isDown(sample) ? 2 * Math.min(came, goes) : Infinity;
  const moves = planDistance(from.position, to.position) >= HAS_COURSE_M;
  const track = moves ? (bearing - (Math.atan2(-vz, vx) * 180) / Math.PI + 720) % 360 : headingOf(from);
  return {
    ...sample,
    speed_kmh: sample.speed_kmh ?? (moves ? Math.min(max, Math.hypot(vx, vz)) * KMH_PER_MPS : 0),
    ...(course === null && { track }),
  };
}

/** m/s along x and z, of a neighbour that tells it. On the ground speeds change from one moment to the next. */
function flownVelocity(neighbour: ObservationSample, sample: ObservationSample, bearing: number): number[] | null {
  const course = headingOf(neighbour);
  if (neighbour === sample || isDown(neighbour) || isDown(sample)) return null;
  if (course === null || !isNumber(neighbour.speed_kmh)) return null;
  const yaw = yawOfHeading(course, bearing);
  return [speedOf(neighbour) * Math.cos(yaw), -speedOf(neighbour) * Math.sin(yaw)];
}

const STALE = { fromMps: 22, minMps: 8, maxMps: 30 }; // off by more, it is the place that is wrong

/**
 * A fast aircraft's position may come with the speed of an older message. That shows when an even change of speed from
 * the report before, and one to the report after, both ask for another one.
 */
function renewSpeed(sample: ObservationSample, { before, after }: Neighbours): ObservationSample {
  if (!before || !after || !isConnected(before, sample) || !isConnected(sample, after)) return sample;
  const speed = speedOf(sample);
  const came = planDistance(before.position, sample.position) / (sample.observed_at - before.observed_at);
  const goes = planDistance(sample.position, after.position) / (after.observed_at - sample.observed_at);
  const [since, until] = [2 * came - speedOf(before) - speed, 2 * goes - speedOf(after) - speed];
  const off = Math.min(Math.abs(since), Math.abs(until));
  const isStale = off >= STALE.minMps && off <= STALE.maxMps && since * until > 0;
  if (!isStale || Math.min(came, goes) < STALE.fromMps) return sample;
  return { ...sample, speed_kmh: (speed + Math.sign(since) * off) * KMH_PER_MPS };
}

const PUSHED = { belowKmh: 12, aheadM: 10 };

/** A slow aircraft that moves against where its nose just pointed is pushed back, unless it went ahead and turned. */
function keepNose(sample: ObservationSample, { before, bearing }: Neighbours): ObservationSample {
  const { on_ground, heading, track, speed_kmh, position } = sample;
  if (!on_ground || isNumber(heading) || !isNumber(track) || !isNumber(before?.heading)) return sample;
  const yaw = yawOfHeading(before.heading, bearing);
  const [x, , z] = before.position;
  const ahead = (position[0] - x) * Math.cos(yaw) - (position[2] - z) * Math.sin(yaw);
  const isTailFirst = Math.cos(yawOfHeading(track, bearing) - yaw) < 0 && ahead < PUSHED.aheadM;
  return isTailFirst && (speed_kmh ?? 0) < PUSHED.belowKmh ? { ...sample, heading: (track + 180) % 360 } : sample;
}
