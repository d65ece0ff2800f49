import { BufferAttribute, BufferGeometry, CircleGeometry } from 'three';
import {
  distance,
  lerpPlanPoint,
  offsetPolyline,
  type PlanPoint,
  type Polyline,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { addRidges } from '../geometry/ridges';
import { buildRibbonGeometry } from '../geometry/surface-geometry';

/** The centre line of a road as it is drawn, with the height of the pavement at each point. */
export type RoadPath = { points: Polyline; heights: readonly number[] };
export type RoadEnd = { point: PlanPoint; height: number; width: number };

/** Dashes of the centre line. Each segment of at least `minSegmentM` has one, `startM` metres from its start. */
export type DashStyle = { minRoadWidthM: number; minSegmentM: number; startM: number };

const DASH = { length: 5, width: 0.16, raise: 0.025 };
/** `height` must be less than `DASH.raise`. Otherwise the simplified pavement could cover the paint. */
const MAX_DEVIATION_M = { plan: 0.05, height: 0.01 };
const JOINT_SIDES = 8;
const MIN_CLEARANCE_M = 0.05; // between a road and the ground, anywhere along a segment

/**
 * Returns the highest ground under a road, sampled at the point and half a road's width away from it in four
 * directions.
 */
export const highestGroundUnderRoad = (heightAt: GroundHeight, x: number, z: number, width: number): number => {
  const reach = width / 2;
  return Math.max(
    heightAt(x, z),
    heightAt(x + reach, z),
    heightAt(x - reach, z),
    heightAt(x, z + reach),
    heightAt(x, z - reach),
  );
};

/**
 * Returns the road's path over the terrain. Points are at most `sampleM` apart, with an additional one at each ridge
 * that would otherwise show through the road.
 */
export function cityRoadProfile(
  line: Polyline,
  lifts: readonly number[],
  width: number,
  heightAt: GroundHeight,
  sampleM: number,
): RoadPath {
  const points: PlanPoint[] = [line[0]];
  const heights = [highestGroundUnderRoad(heightAt, ...line[0], width) + lifts[0]];
  const ridgeShares: number[] = [];
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const pieces = Math.max(1, Math.ceil(distance(from, to) / sampleM));
    for (let piece = 1; piece <= pieces; piece++) {
      const [previousPoint, previousHeight] = [points[points.length - 1], heights[heights.length - 1]];
      const point = piece === pieces ? to : lerpPlanPoint(from, to, piece / pieces);
      const height =
        highestGroundUnderRoad(heightAt, ...point, width) + lifts[i - 1] + ((lifts[i] - lifts[i - 1]) * piece) / pieces;

      ridgeShares.length = 0;
      addRidges(ridgeShares, previousPoint, point, MIN_CLEARANCE_M, heightAt);
      for (const share of ridgeShares) {
        const ridgePoint = lerpPlanPoint(previousPoint, point, share);
        const ground = highestGroundUnderRoad(heightAt, ...ridgePoint, width);
        if (previousHeight + (height - previousHeight) * share >= ground + MIN_CLEARANCE_M) continue;
        points.push(ridgePoint);
        heights.push(ground + lifts[i - 1] + ((lifts[i] - lifts[i - 1]) * (piece - 1 + share)) / pieces);
      }
      points.push(point);
      heights.push(height);
    }
  }
  return { points, heights };
}

/**
 * Marks in `isKept` the points that must stay when lines are simplified, so that none deviates by more than
 * `maxDeviationM`. Points that are already marked stay. All lines have the same number of points, and share their
 * heights.
 */
export function markBends(
  lines: readonly Polyline[],
  heights: readonly number[],
  isKept: Uint8Array,
  maxDeviationM: { plan: number; height: number },
): void {
  const spans: [first: number, last: number][] = [];
  for (let first = 0, i = 1; i < heights.length; i++) {
    if (!isKept[i]) continue;
    if (i > first + 1) spans.push([first, i]);
    first = i;
  }
  for (const [first, last] of spans) {
    let maxError = 1;
    let splitIndex: number | undefined;
    for (const points of lines) {
      const [from, to] = [points[first], points[last]];
      for (let i = first + 1; i < last; i++) {
        const share = shareAtNearestPoint(from, to, points[i][0], points[i][1]);
        const deviation = distance(lerpPlanPoint(from, to, share), points[i]);
        const heightDeviation = Math.abs(heights[first] + (heights[last] - heights[first]) * share - heights[i]);
        const error = Math.max(deviation / maxDeviationM.plan, heightDeviation / maxDeviationM.height);
        if (error > maxError) {
          maxError = error;
          splitIndex = i;
        }
      }
    }
    if (splitIndex === undefined) continue;
    isKept[splitIndex] = 1;
    spans.push([first, splitIndex], [splitIndex, last]);
  }
}

/**
 * Removes points that make no visible difference: a straight road on an even slope keeps only its ends. The edges are
 * checked, too, because in a bend on a slope they rise differently from the centre line.
 */
export function simplifyRoadPath(path: RoadPath, width: number, maxDeviationM = MAX_DEVIATION_M): RoadPath {
  const { points, heights } = path;
  const edges = [-width / 2, width / 2].map((aside) => offsetPolyline(points, aside));
  const hasRepeatedPoints = edges[0].length < points.length; // `offsetPolyline` leaves them out
  if (hasRepeatedPoints) return path; // its points and those of its edges cannot be compared one by one
  const isKept = new Uint8Array(points.length);
  isKept[0] = 1;
  isKept[points.length - 1] = 1;
  markBends([points, ...edges], heights, isKept, maxDeviationM);
  return { points: points.filter((_, i) => isKept[i]), heights: heights.filter((_, i) => isKept[i]) };
}

export function addCentreLineDashes(
  paint: BufferGeometry[],
  { points, heights }: RoadPath,
  { minSegmentM, startM }: DashStyle,
): void {
  for (let i = 1; i < points.length; i++) {
    const [from, to] = [points[i - 1], points[i]];
    const length = distance(from, to);
    if (length < minSegmentM) continue;
    const endShares = [startM / length, (startM + DASH.length) / length];
    const ends = endShares.map((share) => lerpPlanPoint(from, to, share));
    const endHeights = endShares.map((share) => heights[i - 1] + (heights[i] - heights[i - 1]) * share + DASH.raise);
    paint.push(buildRibbonGeometry(ends, DASH.width, endHeights));
  }
}

/** Stores a road's end, unless a wider or equally wide one is stored for the same key. */
export function keepWidestEnd<Key, End extends RoadEnd>(ends: Map<Key, End>, key: Key, end: End): void {
  const widest = ends.get(key);
  if (!widest || end.width > widest.width) ends.set(key, end);
}

const unitDisc = new CircleGeometry(1, JOINT_SIDES).rotateX(-Math.PI / 2);

/** Builds a disc that fills the gap between roads that meet at an angle. */
export function buildJointDisc({ point: [x, z], height, width }: RoadEnd): BufferGeometry {
  const unitPositions = unitDisc.attributes.position.array;
  const positions = new Float32Array(unitPositions.length);
  for (let at = 0; at < unitPositions.length; at += 3) {
    positions[at] = x + (unitPositions[at] * width) / 2;
    positions[at + 1] = height;
    positions[at + 2] = z + (unitPositions[at + 2] * width) / 2;
  }
  return new BufferGeometry() // without uv, so that it can be merged with ribbons
    .setAttribute('position', new BufferAttribute(positions, 3))
    .setAttribute('normal', unitDisc.attributes.normal)
    .setIndex(unitDisc.index);
}
