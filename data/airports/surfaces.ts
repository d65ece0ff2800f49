import Flatbush from 'flatbush';
import type { PlanBounds, PlanPoint, PolygonSet, Polyline } from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { intersectPolygons, unionPolygons } from '../lib/offset';
import { disc, roundPoint } from '../lib/plan';

/** A straight strip of pavement. `needsDisc` is true if a disc must fill the gap to the previous strip of its line. */
type Strip = { from: PlanPoint; to: PlanPoint; halfWidth: number; needsDisc: boolean };

const TILE_M = 400;
const DISC_SIDES = 10;
const GAP_M = 0.2; // where a bend leaves a wider gap between two strips, a disc fills it
const GROUND_TOLERANCE_M = 0.08; // roads farther above or below the ground have surfaces of their own

/**
 * Returns lines with widths as one surface without overlaps. It is split into square tiles, because large polygons take
 * long to triangulate.
 */
export function paveLines(lines: readonly { points: Polyline; width: number }[], bounds: PlanBounds): PolygonSet {
  const strips = lines.flatMap(({ points, width }) =>
    points.slice(1).map((to, index): Strip => {
      const needsDisc = index > 0 && turningAngle(points[index - 1], points[index], to) * width > GAP_M;
      return { from: points[index], to, halfWidth: width / 2, needsDisc };
    }),
  );
  return uniteInTiles(
    [
      ...strips.flatMap((strip) => [
        strip.needsDisc ? disc(strip.from, strip.halfWidth, DISC_SIDES) : [],
        toRectangle(strip),
      ]),
      ...createDiscsAtLineEnds(lines),
    ].filter((ring) => ring.length),
    bounds,
  );
}

/** Returns discs that fill the wedges where lines meet at an angle. */
function createDiscsAtLineEnds(lines: readonly { points: Polyline; width: number }[]): Polyline[] {
  type LineEnd = { point: PlanPoint; next: PlanPoint; width: number };
  const endsByPoint = new Map<string, LineEnd[]>();
  for (const { points, width } of lines) {
    for (const [point, next] of [
      [points[0], points[1]],
      [points[points.length - 1], points[points.length - 2]],
    ]) {
      endsByPoint.set(String(point), [...(endsByPoint.get(String(point)) ?? []), { point, next, width }]);
    }
  }
  const leavesGap = (end: LineEnd, other: LineEnd) => turningAngle(end.next, end.point, other.next) * end.width > GAP_M;
  return [...endsByPoint.values()]
    .flatMap((ends) => ends.filter((end) => ends.some((other) => other !== end && leavesGap(end, other))))
    .map(({ point, width }) => disc(point, width / 2, DISC_SIDES));
}

function uniteInTiles(rings: readonly Polyline[], [minX, maxX, minZ, maxZ]: PlanBounds): PolygonSet {
  if (!rings.length) return [];
  const index = new Flatbush(rings.length);
  for (const ring of rings) {
    const xs = ring.map((point) => point[0]);
    const zs = ring.map((point) => point[1]);
    index.add(Math.min(...xs), Math.min(...zs), Math.max(...xs), Math.max(...zs));
  }
  index.finish();
  const surface: (readonly Polyline[])[] = [];
  for (let x = minX; x < maxX; x += TILE_M) {
    for (let z = minZ; z < maxZ; z += TILE_M) {
      const [right, bottom] = [Math.min(x + TILE_M, maxX), Math.min(z + TILE_M, maxZ)];
      const found = index.search(x, z, right, bottom).sort((one, other) => one - other);
      if (!found.length) continue;
      const tile: PolygonSet = [
        [
          [
            [x, z],
            [right, z],
            [right, bottom],
            [x, bottom],
          ],
        ],
      ];
      surface.push(...intersectPolygons(unionPolygons(found.map((ring) => [rings[ring]])), tile));
    }
  }
  return surface;
}

/** Returns the parts at ground level of either the aisles in car parks, or all other roads. */
export function selectRoadsAtGround(
  roads: readonly RoadSegment[],
  selection: 'parking aisles' | 'other roads',
): { points: Polyline; width: number }[] {
  return roads.flatMap((road) => {
    const roadType = road.service === 'parking_aisle' ? 'parking aisles' : 'other roads';
    if (road.buried || road.tunnel || roadType !== selection) return [];
    const width = road.width ?? 8;
    if (!road.elevations) return [{ points: road.points, width }];
    const levels = road.elevations;
    return road.points.slice(1).flatMap((to, index) => {
      const isAtGround = [levels[index], levels[index + 1]].every((level) => Math.abs(level) <= GROUND_TOLERANCE_M);
      return isAtGround ? [{ points: [road.points[index], to], width }] : [];
    });
  });
}

/** Returns the areas where the ground is open above lowered roads. */
export function outlineCuttings(roads: readonly RoadSegment[], bounds: PlanBounds): PolygonSet {
  const cuttings = roads.flatMap((road) => {
    const levels = road.elevations;
    if (!levels || road.buried) return [];
    return road.points.slice(1).flatMap((to, index) => {
      const isSunk = Math.min(levels[index], levels[index + 1]) < -GROUND_TOLERANCE_M;
      return isSunk ? [{ points: [road.points[index], to], width: road.width ?? 8 }] : [];
    });
  });
  return paveLines(cuttings, bounds);
}

function toRectangle({ from: [ax, az], to: [bx, bz], halfWidth }: Strip): Polyline {
  const length = Math.hypot(bx - ax, bz - az);
  if (length < 0.01) return [];
  const nx = (-(bz - az) / length) * halfWidth;
  const nz = ((bx - ax) / length) * halfWidth;
  const corners: PlanPoint[] = [
    [ax + nx, az + nz],
    [bx + nx, bz + nz],
    [bx - nx, bz - nz],
    [ax - nx, az - nz],
  ];
  return corners.map(roundPoint);
}

/** Returns the angle by which a line turns at its middle point, in radians. */
export function turningAngle(a: PlanPoint, b: PlanPoint, c: PlanPoint): number {
  const turn = Math.atan2(c[1] - b[1], c[0] - b[0]) - Math.atan2(b[1] - a[1], b[0] - a[0]);
  return Math.abs(Math.atan2(Math.sin(turn), Math.cos(turn)));
}
