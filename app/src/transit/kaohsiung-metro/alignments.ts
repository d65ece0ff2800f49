// Two kinds of distances are used here. A line distance is measured along the line's simple path in the timetable file,
// and a track distance along the smooth track that the scene shows. An alignment converts between them, with every
// station as a fixed point.
import { MathUtils } from 'three';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { TrackPoint } from '../kit/network-data';
import { createTrackPath, lerpPoint, nearestTrackPoint, type SampledPath, type TrackPath } from '../kit/track-path';
import { kaohsiungTransitCorrections } from './corrections';
import { KAOHSIUNG_LINES, type KaohsiungLine, type KaohsiungMetroData } from './rail-data';
import type { KaohsiungTimetable, TimetablePath } from './timetable';

/**
 * A line's track. Distances for `length` and `sample` are those of the path in the timetable file. They don't fit
 * `points`, because the smoothed track has another length.
 */
export type KaohsiungAlignment = SampledPath & {
  line: KaohsiungLine;
  loop: boolean;
  /** Points of the smooth track, about 5 m apart. Heights include the terrain. */
  points: TrackPoint[];
  /** The path through `points`. */
  physical: TrackPath;
  /** Each station's distance along the line's path in the timetable file (`source`), and along `physical` (`at`). */
  anchors: { source: number; at: number; station: string }[];
};
export type KaohsiungAlignments = Record<KaohsiungLine, KaohsiungAlignment>;
type OffsetTrackSampler = SampledPath & { loop: boolean };

type AlignmentOptions = {
  line?: KaohsiungLine;
  terrainHeight?: GroundHeight;
  /** Points of the line, with heights above the local ground. Defaults to its path in the timetable file. */
  geometry?: readonly TrackPoint[];
  stationPositions?: Readonly<Record<string, TrackPoint>>;
};

const CORNER_CUT = { metres: { R: 45, O: 45, C: 18 }, shareOfLeg: 0.35 };
const CURVE_STEP_M = 3;
export const STEP_M = 5;
const POINT_WINDOW = { metres: 30, samples: 6 };
const HEIGHT_WINDOW = { metres: 100, samples: 20 };
const MAX_GRADIENT = 0.04;

const planDistance = (a: TrackPoint, b: TrackPoint) => Math.hypot(a[0] - b[0], a[2] - b[2]);

/** Removes detours in the map data that return to an earlier point of the line. */
function removeTrackSpurs(points: readonly TrackPoint[], isLoop = false): TrackPoint[] {
  const keptPoints: TrackPoint[] = [];
  const keys: string[] = [];
  points.forEach((point, i) => {
    const key = `${point[0].toFixed(2)},${point[2].toFixed(2)}`;
    const earlierIndex = keys.indexOf(key);
    const closesLoop = isLoop && i === points.length - 1;
    if (earlierIndex >= 0 && !closesLoop) {
      keptPoints.splice(earlierIndex + 1);
      keys.splice(earlierIndex + 1);
    } else if (keptPoints.length === 0 || planDistance(point, keptPoints[keptPoints.length - 1]) > 0.01) {
      keptPoints.push(point);
      keys.push(key);
    }
  });
  return keptPoints;
}

function roundCorner(before: TrackPoint, corner: TrackPoint, after: TrackPoint, maxCutM: number): TrackPoint[] {
  const cutLength = Math.min(
    maxCutM,
    CORNER_CUT.shareOfLeg * Math.min(planDistance(before, corner), planDistance(corner, after)),
  );
  const pointTowards = (end: TrackPoint) => lerpPoint(corner, end, cutLength / (planDistance(corner, end) || 1));
  const curveStart = pointTowards(before);
  const curveEnd = pointTowards(after);
  const steps = Math.max(2, Math.ceil((cutLength * 2) / CURVE_STEP_M));
  return Array.from({ length: steps + 1 }, (_, k) =>
    lerpPoint(lerpPoint(curveStart, corner, k / steps), lerpPoint(corner, curveEnd, k / steps), k / steps),
  );
}

/** Rounds the corners of a line. The result has a point every 5 m. */
function roundTrackCorners(points: readonly TrackPoint[], isLoop = false, maxCutM = 35): TrackPoint[] {
  const corners = isLoop ? points.slice(0, -1) : points;
  const curve = corners.flatMap((corner, i) => {
    const isEnd = !isLoop && (i === 0 || i === corners.length - 1);
    if (isEnd) return [corner];
    const before = corners.at(i - 1)!;
    const after = corners[(i + 1) % corners.length];
    return roundCorner(before, corner, after, maxCutM);
  });
  if (isLoop) curve.push(curve[0]);
  const { length, sample } = createTrackPath({
    points: curve.filter((point, i) => i === 0 || planDistance(point, curve[i - 1]) > 0.001),
  });
  return Array.from({ length: Math.ceil(length / STEP_M) + 1 }, (_, i) => sample(i * STEP_M));
}

/** Smooths values along a path. Each becomes the mean of its neighbours, weighted by their distance. */
function smoothAlong(
  { distances, length }: TrackPath,
  values: readonly number[],
  { metres, samples }: typeof POINT_WINDOW,
  isLoop: boolean,
): number[] {
  const count = isLoop ? values.length - 1 : values.length;
  return values.map((_, i) => {
    let sum = 0;
    let weightSum = 0;
    for (let k = i - samples; k <= i + samples; k++) {
      const neighbour = isLoop ? (k + count) % count : k;
      if (neighbour < 0 || neighbour >= count) continue;
      const alongM = Math.abs(distances[neighbour] - distances[i]);
      const separationM = isLoop ? Math.min(alongM, length - alongM) : alongM;
      const weight = Math.max(0, 1 - separationM / metres);
      sum += values[neighbour] * weight;
      weightSum += weight;
    }
    return sum / weightSum;
  });
}

function smoothPoints(points: TrackPoint[], isLoop: boolean): TrackPoint[] {
  const path = createTrackPath({ points });
  const [xs, ys, zs] = [0, 1, 2].map((axis) =>
    smoothAlong(
      path,
      points.map((point) => point[axis]),
      POINT_WINDOW,
      isLoop,
    ),
  );
  const smooth = points.map((_, i): TrackPoint => [xs[i], ys[i], zs[i]]);
  if (!isLoop) smooth[0] = points[0];
  smooth[smooth.length - 1] = isLoop ? smooth[0] : points[points.length - 1];
  return smooth;
}

function toSmoothSceneHeights(points: TrackPoint[], isLoop: boolean, terrainHeight: GroundHeight): TrackPoint[] {
  const path = createTrackPath({ points });
  const sceneHeights = points.map(([x, y, z]) => y + terrainHeight(x, z));
  const smoothAcrossEnds = false; // the ends of a loop are joined below
  const heights = smoothAlong(path, sceneHeights, HEIGHT_WINDOW, smoothAcrossEnds);
  function limitGradient(i: number, neighbour: number): void {
    const max = MAX_GRADIENT * Math.abs(path.distances[i] - path.distances[neighbour]);
    heights[i] = MathUtils.clamp(heights[i], heights[neighbour] - max, heights[neighbour] + max);
  }
  for (let i = 1; i < heights.length; i++) limitGradient(i, i - 1);
  for (let i = heights.length - 2; i >= 0; i--) limitGradient(i, i + 1);
  if (isLoop) heights[heights.length - 1] = heights[0];
  return points.map(([x, , z], i) => [x, heights[i], z]);
}

const insidePoint: TrackPoint = [0, 0, 0];

/** Returns the point at `distance` along a track. Beyond its ends, the track is extended in a straight line. */
function sampleExtended(track: SampledPath, distance: number, into: TrackPoint = [0, 0, 0]): TrackPoint {
  track.sample(distance, into);
  const overshoot = Math.max(-distance, distance - track.length);
  if (overshoot <= 0) return into;
  track.sample(distance < 0 ? 1 : track.length - 1, insidePoint);
  const scale = overshoot / (planDistance(into, insidePoint) || 1);
  for (let axis = 0; axis < 3; axis++) into[axis] += (into[axis] - insidePoint[axis]) * scale;
  return into;
}

function* buildLineAlignmentInSlices(
  { points: timetablePoints, loop = false, stops }: TimetablePath,
  { line = 'R', terrainHeight = () => 0, geometry = timetablePoints, stationPositions = {} }: AlignmentOptions = {},
): SlicedBuild<KaohsiungAlignment> {
  const rounded = roundTrackCorners(removeTrackSpurs(geometry, loop), loop, CORNER_CUT.metres[line]);
  yield;
  const smooth = smoothPoints(rounded, loop);
  yield;
  const points = toSmoothSceneHeights(smooth, loop, terrainHeight);
  yield;
  const track = createTrackPath({ points });
  const timetablePath = createTrackPath({ points: timetablePoints });
  const anchors = stops.map(({ station, distance: lineDistance }, i) => {
    const isFirst = i === 0;
    const isLast = i === stops.length - 1;
    if (isFirst || isLast) return { station, source: lineDistance, at: isFirst ? 0 : track.length };
    const position = stationPositions[station] ?? timetablePath.sample(lineDistance);
    return { station, source: lineDistance, at: nearestTrackPoint(track, position).at };
  });
  const misplaced = anchors.find(({ at }, i) => i > 0 && at <= anchors[i - 1].at);
  if (misplaced) throw new Error(`Non-monotone KHH rail station anchors ${line} ${misplaced.station}`);
  const lineLength = stops[stops.length - 1].distance;

  function sample(distance: number, into?: TrackPoint): TrackPoint {
    const lineDistance = loop ? MathUtils.euclideanModulo(distance, lineLength) : distance;
    let next = 1;
    while (next < anchors.length - 1 && anchors[next].source < lineDistance) next++;
    const before = anchors[next - 1];
    const after = anchors[next];
    const trackDistance = MathUtils.mapLinear(lineDistance, before.source, after.source, before.at, after.at);
    return sampleExtended(track, trackDistance, into);
  }
  return { line, loop, points, physical: track, anchors, length: lineLength, sample };
}

export function* buildKaohsiungAlignmentsInSlices(
  timetable: KaohsiungTimetable,
  { stations }: Pick<KaohsiungMetroData, 'stations'>,
  terrainHeight: GroundHeight = () => 0,
): SlicedBuild<KaohsiungAlignments> {
  const { stations: correctedStations, paths: correctedPaths } = kaohsiungTransitCorrections;
  const stationPositions = Object.fromEntries(stations.map(({ id, position }) => [id, position]));
  for (const [id, { position }] of Object.entries(correctedStations)) stationPositions[id] = position;
  const alignments = {} as KaohsiungAlignments;
  for (const line of KAOHSIUNG_LINES) {
    alignments[line] = yield* buildLineAlignmentInSlices(timetable.paths[line], {
      line,
      terrainHeight,
      geometry: correctedPaths[line],
      stationPositions,
    });
  }
  return alignments;
}

const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

/**
 * Returns a track parallel to an alignment, `toRightM` metres to the right of the direction of travel. If `isReversed`,
 * distances start at the far end.
 */
export function offsetTrackSampler(
  { length, loop, sample }: KaohsiungAlignment,
  isReversed: boolean,
  toRightM: number,
): OffsetTrackSampler {
  const oneMetreAhead = isReversed ? -1 : 1;
  return {
    length,
    loop,
    sample(distance, into = [0, 0, 0]) {
      const lineDistance = isReversed ? length - distance : distance;
      sample(lineDistance - oneMetreAhead, behind);
      sample(lineDistance + oneMetreAhead, ahead);
      sample(lineDistance, into);
      const scale = toRightM / (planDistance(ahead, behind) || 1);
      into[0] -= (ahead[2] - behind[2]) * scale;
      into[2] += (ahead[0] - behind[0]) * scale;
      return into;
    },
  };
}
