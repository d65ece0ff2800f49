import { courseBetween, distanceBetween, type RegionPoint, turnBetween } from '../region';

/** An aircraft's positions and headings over time. Times are in seconds after the start of the track. */
export type Track = {
  times: Float64Array;
  /** Four numbers for each time: metres east, metres north, metres above the sea, and the heading in degrees. */
  values: Float64Array;
};

export type Pose = {
  east: number;
  north: number;
  height: number;
  heading: number;
  /** Direction in which the aircraft moves over the ground, degrees. It can differ from the heading. */
  course: number;
  /** Speed over the ground, m/s. */
  speed: number;
  /** Climb rate, m/s. Negative in a descent. */
  climbRate: number;
};

export const createPose = (): Pose => ({ east: 0, north: 0, height: 0, heading: 0, course: 0, speed: 0, climbRate: 0 });

export const durationOf = ({ times }: Track): number => times[times.length - 1];

/**
 * Calculates the pose at a time, writes it into `pose` and returns it. Before the start of the track this is the first
 * pose, and after its end the last one.
 */
export function poseAt({ times, values }: Track, seconds: number, pose: Pose): Pose {
  const last = times.length - 1;
  const at = Math.min(Math.max(seconds, 0), times[last]);
  let low = 0;
  let high = last;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (times[middle] <= at) low = middle;
    else high = middle;
  }
  const span = times[high] - times[low] || 1;
  const share = (at - times[low]) / span;
  const a = 4 * low;
  const b = 4 * high;
  const east = values[b] - values[a];
  const north = values[b + 1] - values[a + 1];
  pose.east = values[a] + east * share;
  pose.north = values[a + 1] + north * share;
  pose.height = values[a + 2] + (values[b + 2] - values[a + 2]) * share;
  pose.heading = (values[a + 3] + turnBetween(values[a + 3], values[b + 3]) * share + 360) % 360;
  pose.speed = Math.hypot(east, north) / span;
  pose.course = pose.speed > 0.05 ? ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360 : pose.heading;
  pose.climbRate = (values[b + 2] - values[a + 2]) / span;
  return pose;
}

/** Creates a track from single poses. They must be added in the order of their times. */
export function createTrackWriter() {
  const times: number[] = [];
  const values: number[] = [];
  return {
    add(time: number, [east, north]: RegionPoint, height: number, heading: number): void {
      if (times.length && time <= times[times.length - 1]) return;
      times.push(time);
      values.push(east, north, height, heading);
    },
    finish: (): Track => ({ times: new Float64Array(times), values: new Float64Array(values) }),
  };
}

/** Joins several tracks to a single one. Each track must begin where the previous one ends. */
export function joinTracks(...tracks: readonly Track[]): Track {
  const maxCount = tracks.reduce((sum, track) => sum + track.times.length, 0);
  const times = new Float64Array(maxCount);
  const values = new Float64Array(4 * maxCount);
  let count = 0;
  let start = 0;
  for (const track of tracks) {
    for (let index = 0; index < track.times.length; index++) {
      const time = start + track.times[index];
      if (count && time <= times[count - 1]) continue;
      times[count] = time;
      for (let part = 0; part < 4; part++) values[4 * count + part] = track.values[4 * index + part];
      count++;
    }
    start += durationOf(track);
  }
  return { times: times.slice(0, count), values: values.slice(0, 4 * count) };
}

/**
 * Replaces the corners of a line by curves. Each curve begins at most `reach(turn)` metres before its corner, where
 * `turn` is the angle of the corner in degrees.
 */
export function roundCorners(points: readonly RegionPoint[], reach: (turn: number) => number, step = 6): RegionPoint[] {
  const rounded: RegionPoint[] = [points[0]];
  for (let index = 1; index < points.length - 1; index++) {
    const [before, corner, after] = [points[index - 1], points[index], points[index + 1]];
    const turn = Math.abs(turnBetween(courseBetween(before, corner), courseBetween(corner, after)));
    const cut = Math.min(reach(turn), distanceBetween(before, corner) / 2, distanceBetween(corner, after) / 2);
    if (turn < 1 || cut < 0.5) {
      rounded.push(corner);
      continue;
    }
    const from = pointTowards(corner, before, cut);
    const to = pointTowards(corner, after, cut);
    const steps = Math.max(2, Math.ceil((2 * cut) / step));
    for (let count = 0; count <= steps; count++) {
      const share = count / steps;
      const rest = 1 - share;
      rounded.push([
        rest * rest * from[0] + 2 * rest * share * corner[0] + share * share * to[0],
        rest * rest * from[1] + 2 * rest * share * corner[1] + share * share * to[1],
      ]);
    }
  }
  rounded.push(points[points.length - 1]);
  return rounded;
}

export function pointTowards(from: RegionPoint, to: RegionPoint, metres: number): RegionPoint {
  const share = metres / (distanceBetween(from, to) || 1);
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

/** Returns points on a line that are about `step` metres apart, all at equal distances. */
export const resampleEvenly = (points: readonly RegionPoint[], step: number): RegionPoint[] =>
  resampleLine(points, (_, total) => total / Math.max(1, Math.round(total / step))).points;

/**
 * Returns points on a line, and their distances from its start. `stepAt` returns how far it is from a point to the next
 * one.
 */
export function resampleLine(line: readonly RegionPoint[], stepAt: (along: number, total: number) => number) {
  const total = lineLength(line);
  const points: RegionPoint[] = [line[0]];
  const along = [0];
  let index = 1;
  let coveredM = 0;
  let segmentM = distanceBetween(line[0], line[1]);
  for (let at = stepAt(0, total); at < total - 0.01; at += stepAt(at, total)) {
    while (index < line.length - 1 && coveredM + segmentM < at) {
      coveredM += segmentM;
      index++;
      segmentM = distanceBetween(line[index - 1], line[index]);
    }
    points.push(pointTowards(line[index - 1], line[index], at - coveredM));
    along.push(at);
  }
  points.push(line[line.length - 1]);
  along.push(total);
  return { points, along };
}

export function lineLength(points: readonly RegionPoint[]): number {
  let length = 0;
  for (let index = 1; index < points.length; index++) length += distanceBetween(points[index - 1], points[index]);
  return length;
}
