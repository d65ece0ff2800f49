/*
 * Turns road centre lines into geometry. `cityRoadProfile` comes first: it cuts a line into pieces
 * and gives each point a height, and the bridge slabs and dashes are derived from that profile.
 * Shapes are collected as plain number arrays, with two corners for each point of a ribbon, and
 * become buffers at the end.
 */
import { BufferAttribute, BufferGeometry, CircleGeometry, MathUtils } from 'three';
import {
  between,
  distance,
  type PlanPoint,
  type Polyline,
  planLine,
  ribbonCorners,
  seriesBelow,
  stepsOf,
} from '../../../core/plan';
import { compactIndex, ribbonIndex, smoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';

/**
 * `ys[i]` is the height at `points[i]`, so both lists must keep the same length and order.
 */
export type CityRoadProfile = { points: Polyline; ys: number[] };

export const PAVEMENT_M = 0.1;
const PIECE_M = 20;
/**
 * The slab's upper edge lies slightly below the road, so that the two surfaces do not coincide.
 */
const SLAB_M = { belowRoad: 0.035, thickness: 0.7 };
const DASH_M = { first: 3, every: 17, length: 5, width: 0.16, lift: 0.025 };
const DISC_SIDES = 8;

/** The road in short pieces over the terrain. `offset` is asked at its own vertices, and runs straight between them. */
export function cityRoadProfile(
  { points: vertices }: { points: Polyline },
  height: GroundHeight,
  offset: (vertex: PlanPoint) => number = () => PAVEMENT_M,
): CityRoadProfile {
  const profile = { points: [] as PlanPoint[], ys: [] as number[] };
  stepsOf(vertices).forEach(([from, to], segment) => {
    // A segment of 45 m gets 3 pieces of 15 m. The minimum of 1 keeps a segment of no length from
    // dividing by zero.
    const pieces = Math.max(1, Math.ceil(distance(from, to) / PIECE_M));
    const [first, last] = [offset(from), offset(to)];
    // Later segments skip piece 0, which is the end of the segment before. A repeated point would
    // make a piece without length.
    for (let piece = segment === 0 ? 0 : 1; piece <= pieces; piece++) {
      const point = piece === pieces ? to : between(from, to, piece / pieces);
      profile.points.push(point);
      // Terrain is sampled at each point, while the offset is interpolated: between offsets 0.1
      // and 4.1, the middle lies 2.1 above the ground.
      profile.ys.push(height(...point) + MathUtils.lerp(first, last, piece / pieces));
    }
  });
  return profile;
}

function indexedShape(positions: number[], index: number[]): BufferGeometry {
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(smoothNormals(positions, index), 3))
    .setIndex(compactIndex(index, positions.length / 3));
}

/** Sides, ends and underside of a bridge; the road is its top. */
export function bridgeSlab({ points, ys }: CityRoadProfile, width: number): BufferGeometry {
  const cornersAt = (below: number) =>
    ribbonCorners(
      points,
      width,
      ys.map((y) => y - below),
    );
  const upper = cornersAt(SLAB_M.belowRoad);
  const count = upper.length / 3;
  // The lower corners follow the `count` upper ones. Reversing the list flips the winding of each
  // triangle, so that the underside faces down.
  const index = [...ribbonIndex(count / 2)].map((corner) => corner + count).reverse();
  const wall = (a: number, b: number) => index.push(a + count, b + count, b, a + count, b, a);
  // The walls run once around the slab: forward on the left, back on the right, and across at both
  // ends. Keeping this direction makes all of them face the same way, outside.
  for (let left = 0; left + 2 < count; left += 2) {
    wall(left, left + 2);
    wall(left + 3, left + 1);
  }
  wall(1, 0);
  wall(count - 2, count - 1);
  return indexedShape([...upper, ...cornersAt(SLAB_M.belowRoad + SLAB_M.thickness)], index);
}

/** All dashes of a road's centre line as one shape; none where its pieces are too short for any. */
export function centreDashes({ points, ys }: CityRoadProfile): BufferGeometry[] {
  const [positions, index]: number[][] = [[], []];
  const quad = [...ribbonIndex(2)];
  stepsOf(points).forEach(([from, to], i) => {
    const { length, toWorld } = planLine(from, to);
    // The series restarts on each piece. One of 20 m gets a single dash, from 3 to 8 m; one
    // shorter than 8 m gets none.
    for (const start of seriesBelow(DASH_M.first, length - DASH_M.length, DASH_M.every)) {
      const ends = [start, start + DASH_M.length];
      const heights = ends.map((along) => MathUtils.lerp(ys[i], ys[i + 1], along / length) + DASH_M.lift);
      // Must come before the corners are added, because `positions.length / 3` is the number of
      // this dash's first corner: 0, then 4, then 8.
      index.push(...quad.map((corner) => corner + positions.length / 3));
      positions.push(
        ...ribbonCorners(
          ends.map((along) => toWorld(along)),
          DASH_M.width,
          heights,
        ),
      );
    }
  });
  return index.length > 0 ? [indexedShape(positions, index)] : [];
}

/**
 * The circle is made upright and turned to face up. Without `uv` it has just positions and
 * normals, like the other shapes here.
 */
export function junctionDisc([x, z]: PlanPoint, y: number, width: number): BufferGeometry {
  return new CircleGeometry(width / 2, DISC_SIDES)
    .deleteAttribute('uv')
    .rotateX(-Math.PI / 2)
    .translate(x, y, z);
}
