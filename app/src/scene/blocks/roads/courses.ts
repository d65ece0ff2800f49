import { BufferAttribute, BufferGeometry, CircleGeometry } from 'three';
import {
  distance,
  lerpPlanPoint,
  offsetPolyline,
  type PlanPoint,
  type Polyline,
  projectOntoSegment,
} from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { addRidges } from '../geometry/ridges';
import { buildRibbonGeometry } from '../geometry/surface-geometry';

/** The middle line of a road as it is drawn, with the height of the pavement at each point. */
export type RoadCourse = { points: Polyline; heights: number[] };
export type RoadEnd = { point: PlanPoint; height: number; width: number };

/** A dash stands on every piece of road that is at least `fromPieceM` long. */
export type DashStyle = { fromRoadWidthM: number; fromPieceM: number; startM: number };

const DASH = { length: 5, width: 0.16, raise: 0.025 };
const UNSEEN_M = { plan: 0.05, height: 0.01 }; // less in height than the paint lies above the pavement
const JOINT_SIDES = 8;
const MIN_HEIGHT_M = 0.05; // that a road may come to the ground between two of its points

/** The highest ground under the whole width of a road. */
export const groundUnderRoad = (heightAt: GroundHeight, x: number, z: number, width: number): number => {
  const reach = width / 2;
  return Math.max(
    heightAt(x, z),
    heightAt(x + reach, z),
    heightAt(x - reach, z),
    heightAt(x, z + reach),
    heightAt(x, z - reach),
  );
};

/** Points at most `sampleM` apart, and one wherever a ridge of the terrain would else come through the road. */
export function cityRoadProfile(
  line: Polyline,
  lifts: readonly number[],
  width: number,
  heightAt: GroundHeight,
  sampleM: number,
): RoadCourse {
  const points: PlanPoint[] = [line[0]];
  const heights = [groundUnderRoad(heightAt, ...line[0], width) + lifts[0]];
  const ridges: number[] = [];
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const pieces = Math.max(1, Math.ceil(distance(from, to) / sampleM));
    for (let piece = 1; piece <= pieces; piece++) {
      const [before, below] = [points[points.length - 1], heights[heights.length - 1]];
      const point = piece === pieces ? to : lerpPlanPoint(from, to, piece / pieces);
      const height =
        groundUnderRoad(heightAt, ...point, width) + lifts[i - 1] + ((lifts[i] - lifts[i - 1]) * piece) / pieces;

      ridges.length = 0;
      addRidges(ridges, before, point, MIN_HEIGHT_M, heightAt);
      for (const share of ridges) {
        const place = lerpPlanPoint(before, point, share);
        const ground = groundUnderRoad(heightAt, ...place, width);
        if (below + (height - below) * share >= ground + MIN_HEIGHT_M) continue;
        points.push(place);
        heights.push(ground + lifts[i - 1] + ((lifts[i] - lifts[i - 1]) * (piece - 1 + share)) / pieces);
      }
      points.push(point);
      heights.push(height);
    }
  }
  return { points, heights };
}

/**
 * Marks, besides the points that are kept anyway, those without which one of the drawn lines would leave its course. The
 * lines have as many points, and share their heights.
 */
export function keepBends(
  lines: readonly Polyline[],
  heights: readonly number[],
  kept: Uint8Array,
  unseenM: { plan: number; height: number },
): void {
  const spans: [first: number, last: number][] = [];
  for (let first = 0, i = 1; i < heights.length; i++) {
    if (!kept[i]) continue;
    if (i > first + 1) spans.push([first, i]);
    first = i;
  }
  for (const [first, last] of spans) {
    let worst = 1;
    let split = -1;
    for (const points of lines) {
      const [from, to] = [points[first], points[last]];
      for (let i = first + 1; i < last; i++) {
        const share = projectOntoSegment(from, to, points[i][0], points[i][1]);
        const aside = distance(lerpPlanPoint(from, to, share), points[i]);
        const above = Math.abs(heights[first] + (heights[last] - heights[first]) * share - heights[i]);
        const error = Math.max(aside / unseenM.plan, above / unseenM.height);
        if (error > worst) [worst, split] = [error, i];
      }
    }
    if (split < 0) continue;
    kept[split] = 1;
    spans.push([first, split], [split, last]);
  }
}

/**
 * The same course without the points that change nothing: on an even slope a straight road keeps only its ends. In a bend
 * the road is cut across at a slant, so its edges rise otherwise than its middle and count, too.
 */
export function thinCourse(course: RoadCourse, width: number, unseenM = UNSEEN_M): RoadCourse {
  const { points, heights } = course;
  const edges = [-width / 2, width / 2].map((aside) => offsetPolyline(points, aside));
  if (edges[0].length < points.length) return course; // it has points twice
  const kept = new Uint8Array(points.length);
  kept[0] = kept[points.length - 1] = 1;
  keepBends([points, ...edges], heights, kept, unseenM);
  return { points: points.filter((_, i) => kept[i]), heights: heights.filter((_, i) => kept[i]) };
}

export function paintCentreLine(
  paint: BufferGeometry[],
  { points, heights }: RoadCourse,
  { fromPieceM, startM }: DashStyle,
): void {
  for (let i = 1; i < points.length; i++) {
    const [from, to] = [points[i - 1], points[i]];
    const length = distance(from, to);
    if (length < fromPieceM) continue;
    const ends = [startM / length, (startM + DASH.length) / length];
    paint.push(
      buildRibbonGeometry(
        ends.map((share) => lerpPlanPoint(from, to, share)),
        DASH.width,
        ends.map((share) => heights[i - 1] + (heights[i] - heights[i - 1]) * share + DASH.raise),
      ),
    );
  }
}

/** Of roads that end in one place the widest is remembered, and of equal ones the first. */
export function keepWidest<Key, End extends RoadEnd>(ends: Map<Key, End>, key: Key, end: End): void {
  const known = ends.get(key);
  if (!known || end.width > known.width) ends.set(key, end);
}

const joint = new CircleGeometry(1, JOINT_SIDES).rotateX(-Math.PI / 2);

/** Closes the wedge between roads that meet at an angle. */
export function jointDisc({ point: [x, z], height, width }: RoadEnd): BufferGeometry {
  const unit = joint.attributes.position.array;
  const positions = new Float32Array(unit.length);
  for (let at = 0; at < unit.length; at += 3) {
    positions[at] = x + (unit[at] * width) / 2;
    positions[at + 1] = height;
    positions[at + 2] = z + (unit[at + 2] * width) / 2;
  }
  return new BufferGeometry() // without uv, as ribbons have none
    .setAttribute('position', new BufferAttribute(positions, 3))
    .setAttribute('normal', joint.attributes.normal)
    .setIndex(joint.index);
}
