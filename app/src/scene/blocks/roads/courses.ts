import { type BufferGeometry, CircleGeometry } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { buildRibbonGeometry } from '../geometry/surface-geometry';

/** The middle line of a road as it is drawn, with the height of the pavement at each point. */
export type RoadCourse = { points: Polyline; heights: number[] };
export type RoadEnd = { point: PlanPoint; height: number; width: number };

const DASH = { length: 5, width: 0.16, raise: 0.025 };
const JOINT_SIDES = 8;

/** Points at most `sampleM` apart, high enough for the ground under the whole width of the road. */
export function layCourse(
  line: Polyline,
  lifts: readonly number[],
  width: number,
  heightAt: GroundHeight,
  sampleM: number,
): RoadCourse {
  const points: PlanPoint[] = [];
  const heights: number[] = [];
  const reach = width / 2;
  const add = (x: number, z: number, lift: number) => {
    const ground = Math.max(
      heightAt(x, z),
      heightAt(x + reach, z),
      heightAt(x - reach, z),
      heightAt(x, z + reach),
      heightAt(x, z - reach),
    );
    points.push([x, z]);
    heights.push(ground + lift);
  };
  for (let i = 1; i < line.length; i++) {
    const [fromX, fromZ] = line[i - 1];
    const [toX, toZ] = line[i];
    const pieces = Math.max(1, Math.ceil(Math.hypot(toX - fromX, toZ - fromZ) / sampleM));
    for (let piece = i === 1 ? 0 : 1; piece <= pieces; piece++) {
      const t = piece / pieces;
      add(fromX + (toX - fromX) * t, fromZ + (toZ - fromZ) * t, lifts[i - 1] + (lifts[i] - lifts[i - 1]) * t);
    }
  }
  return { points, heights };
}

/** One dash at the start of every piece of the course that is at least `shortestM` long. */
export function paintCentreLine(paint: BufferGeometry[], { points, heights }: RoadCourse, shortestM: number): void {
  for (let i = 1; i < points.length; i++) {
    const [x, z] = points[i - 1];
    const [dx, dz] = [points[i][0] - x, points[i][1] - z];
    const length = Math.hypot(dx, dz);
    if (length < shortestM) continue;
    const t = DASH.length / length;
    const from = heights[i - 1] + DASH.raise;
    const ends: PlanPoint[] = [
      [x, z],
      [x + dx * t, z + dz * t],
    ];
    paint.push(buildRibbonGeometry(ends, DASH.width, [from, from + (heights[i] - heights[i - 1]) * t]));
  }
}

/** Of roads that end in one place the widest is remembered, and of equal ones the first. */
export function keepWidest<Key, End extends RoadEnd>(ends: Map<Key, End>, key: Key, end: End): void {
  const known = ends.get(key);
  if (!known || end.width > known.width) ends.set(key, end);
}

/** Closes the wedge between roads that meet at an angle. */
export function jointDisc({ point: [x, z], height, width }: RoadEnd): BufferGeometry {
  const disc = new CircleGeometry(width / 2, JOINT_SIDES).rotateX(-Math.PI / 2).translate(x, height, z);
  disc.deleteAttribute('uv'); // ribbons have none
  return disc;
}
