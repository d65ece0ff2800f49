import { clamp } from '../../../app/src/core/clamp';
import { courseBetween, courseOf, distanceBetween, type RegionPoint, turnBetween } from '../region';

/** An aircraft's positions and headings over time. Times are in seconds after the start of the track. */
export type Track = {
  times: Float64Array;
  /** Four numbers for each time: metres east, metres north, metres above the sea, and the heading in degrees. */
  values: Float64Array;
};

const VALUES_PER_TIME = 4;
// indexes of these four numbers
const EAST = 0;
const NORTH = 1;
const HEIGHT = 2;
const HEADING = 3;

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

const STANDING_MPS = 0.05; // below this speed, an aircraft's movement has no direction

export const durationOf = ({ times }: Track): number => times[times.length - 1];

/** Returns one of the values that belong to `times[index]`: `EAST`, `NORTH`, `HEIGHT` or `HEADING`. */
const recordedValue = ({ values }: Track, index: number, valueIndex: number): number =>
  values[VALUES_PER_TIME * index + valueIndex];

/** Returns the recorded position that belongs to `times[index]`. */
export const recordedPoint = (track: Track, index: number): RegionPoint => [
  recordedValue(track, index, EAST),
  recordedValue(track, index, NORTH),
];

/**
 * Calculates the pose at a time and returns it. Before the start of the track this is the first pose, and after its end
 * the last one. Frequent callers pass a `pose` to write into, so that no new object is created.
 */
export function poseAt(track: Track, seconds: number, pose = createPose()): Pose {
  const { times } = track;
  const time = clamp(seconds, 0, durationOf(track));
  const indexBefore = findIntervalAt(times, time);
  const indexAfter = Math.min(indexBefore + 1, times.length - 1);
  const intervalS = times[indexAfter] - times[indexBefore] || 1; // a track with a single time has no interval
  const share = (time - times[indexBefore]) / intervalS;

  const east = recordedValue(track, indexBefore, EAST);
  const north = recordedValue(track, indexBefore, NORTH);
  const height = recordedValue(track, indexBefore, HEIGHT);
  const heading = recordedValue(track, indexBefore, HEADING);
  const movedEast = recordedValue(track, indexAfter, EAST) - east;
  const movedNorth = recordedValue(track, indexAfter, NORTH) - north;
  const climbed = recordedValue(track, indexAfter, HEIGHT) - height;
  const turned = turnBetween(heading, recordedValue(track, indexAfter, HEADING));

  pose.east = east + movedEast * share;
  pose.north = north + movedNorth * share;
  pose.height = height + climbed * share;
  pose.heading = (heading + turned * share + 360) % 360;
  pose.speed = Math.hypot(movedEast, movedNorth) / intervalS;
  pose.course = pose.speed > STANDING_MPS ? courseOf(movedEast, movedNorth) : pose.heading;
  pose.climbRate = climbed / intervalS;
  return pose;
}

/** Returns the index in `times` at which the interval with the time `time` begins. Uses a binary search. */
function findIntervalAt(times: Float64Array, time: number): number {
  let low = 0;
  let high = times.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (times[middle] <= time) low = middle;
    else high = middle;
  }
  return low;
}

export const endPointOf = (track: Track): RegionPoint => recordedPoint(track, track.times.length - 1);

/** Creates a track from single positions. They must be added in the order of their times. */
export function createTrackWriter() {
  const times: number[] = [];
  const values: number[] = [];
  return {
    add(time: number, [east, north]: RegionPoint, height: number, heading: number): void {
      // for example where two tracks are joined
      const isAlreadyRecorded = times.length > 0 && time <= times[times.length - 1];
      if (isAlreadyRecorded) return;
      times.push(time);
      values.push(east, north, height, heading);
    },
    finish: (): Track => ({ times: new Float64Array(times), values: new Float64Array(values) }),
  };
}

/** Joins several tracks to a single one. Each track must begin where the previous one ends. */
export function joinTracks(...tracks: readonly Track[]): Track {
  const writer = createTrackWriter();
  let trackStartsAt = 0;
  for (const track of tracks) {
    for (let index = 0; index < track.times.length; index++) {
      const height = recordedValue(track, index, HEIGHT);
      const heading = recordedValue(track, index, HEADING);
      writer.add(trackStartsAt + track.times[index], recordedPoint(track, index), height, heading);
    }
    trackStartsAt += durationOf(track);
  }
  return writer.finish();
}

/** A track without duration, for an aircraft that makes no movement. Its only position is all zeros. */
export const EMPTY_TRACK: Track = { times: new Float64Array(1), values: new Float64Array(VALUES_PER_TIME) };

/** Returns a track on which the aircraft stands for `seconds` at the point where `previousTrack` ends. */
export function createWaitingTrack(previousTrack: Track, seconds: number): Track {
  const lastValues = previousTrack.values.slice(-VALUES_PER_TIME);
  return { times: new Float64Array([0, seconds]), values: new Float64Array([...lastValues, ...lastValues]) };
}

/** Returns the direction of a line at one of its points, degrees. */
export const courseAlong = (line: readonly RegionPoint[], index: number): number =>
  courseBetween(line[Math.max(0, index - 1)], line[Math.min(line.length - 1, index + 1)]);

/**
 * Replaces the corners of a line by curves. Each curve begins and ends at most `cornerToCurveM(turnDeg)` metres from
 * its corner, where `turnDeg` is the angle by which the line turns there. The points of a curve are about `spacingM`
 * apart.
 */
export function roundCorners(
  points: readonly RegionPoint[],
  cornerToCurveM: (turnDeg: number) => number,
  spacingM = 6,
): RegionPoint[] {
  const rounded: RegionPoint[] = [points[0]];
  for (let index = 1; index < points.length - 1; index++) {
    const previous = points[index - 1];
    const corner = points[index];
    const next = points[index + 1];
    const turn = Math.abs(turnBetween(courseBetween(previous, corner), courseBetween(corner, next)));
    const lengthM = Math.min(
      cornerToCurveM(turn),
      distanceBetween(previous, corner) / 2,
      distanceBetween(corner, next) / 2,
    );
    if (turn < 1 || lengthM < 0.5) {
      rounded.push(corner);
      continue;
    }
    const curveStart = pointTowards(corner, previous, lengthM);
    const curveEnd = pointTowards(corner, next, lengthM);
    const stepCount = Math.max(2, Math.ceil((2 * lengthM) / spacingM));
    for (let step = 0; step <= stepCount; step++)
      rounded.push(pointOnCurve(curveStart, corner, curveEnd, step / stepCount));
  }
  rounded.push(points[points.length - 1]);
  return rounded;
}

/** Returns a point on a quadratic Bézier curve. `share` is 0 at its start and 1 at its end. */
function pointOnCurve(start: RegionPoint, control: RegionPoint, end: RegionPoint, share: number): RegionPoint {
  const rest = 1 - share;
  return [
    rest * rest * start[0] + 2 * rest * share * control[0] + share * share * end[0],
    rest * rest * start[1] + 2 * rest * share * control[1] + share * share * end[1],
  ];
}

/** Returns the point that is `metres` away from `from` in the direction of `to`. */
export function pointTowards(from: RegionPoint, to: RegionPoint, metres: number): RegionPoint {
  const share = metres / (distanceBetween(from, to) || 1);
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

/** Returns points on a line that are about `spacingM` apart, all at equal distances. */
export const resampleEvenly = (line: readonly RegionPoint[], spacingM: number): RegionPoint[] =>
  resampleLine(line, (_, totalM) => totalM / Math.max(1, Math.round(totalM / spacingM))).points;

/**
 * Returns points on a line, and their distances from its start. `spacingAt` gets a point's distance from the start, and
 * the length of the line. It returns the distance to the next point.
 */
export function resampleLine(
  line: readonly RegionPoint[],
  spacingAt: (distanceM: number, totalM: number) => number,
): { points: RegionPoint[]; distancesM: number[] } {
  const cornerDistancesM = distancesAlong(line);
  const totalM = cornerDistancesM[line.length - 1];
  const points: RegionPoint[] = [line[0]];
  const distancesM = [0];
  let nextIndex = 1; // index in `line` of the next corner
  for (let distanceM = spacingAt(0, totalM); distanceM < totalM - 0.01; distanceM += spacingAt(distanceM, totalM)) {
    while (cornerDistancesM[nextIndex] < distanceM) nextIndex++;
    const afterCornerM = distanceM - cornerDistancesM[nextIndex - 1];
    points.push(pointTowards(line[nextIndex - 1], line[nextIndex], afterCornerM));
    distancesM.push(distanceM);
  }
  points.push(line[line.length - 1]);
  distancesM.push(totalM);
  return { points, distancesM };
}

/** Returns the distance of each point of a line from its start, measured along the line, metres. */
function distancesAlong(line: readonly RegionPoint[]): number[] {
  const distancesM = [0];
  for (let index = 1; index < line.length; index++)
    distancesM.push(distancesM[index - 1] + distanceBetween(line[index - 1], line[index]));
  return distancesM;
}

export const lineLength = (line: readonly RegionPoint[]): number => distancesAlong(line)[line.length - 1];
