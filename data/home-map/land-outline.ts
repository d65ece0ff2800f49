import { boundsOf, type PlanPoint, type Polyline, signedArea } from '../../app/src/core/plan';
import { readIslands, readRegionLand } from '../lib/island-map';
import { ringsOf, type Shape } from '../lib/packing';
import { simplifyRing } from '../lib/plan';
import { toMap } from './map-frame';

// How far simplified coasts may deviate, in map units. `NEAR_TOLERANCE` is half a pixel on a phone. `FAR_TOLERANCE` is
// for the corners of the map, which few screens show.
const NEAR_TOLERANCE = 0.3;
const FAR_TOLERANCE = 1.5;
const DETAILED_AREA = { left: -200, right: 950, top: -250, bottom: 1350 };
// Smaller islands are left out. Areas are in square map units, and a map unit is about 700 m.
const MIN_ISLAND_AREA = 0.05;
const MIN_FOREIGN_ISLAND_AREA = 1.5;

/**
 * Draws all coasts as one SVG path for the even-odd fill rule. Taiwan's coasts come from a detailed map, and those of
 * its neighbours from a small-scale one.
 */
export function drawLandOutline(): string {
  const islands = readIslands().flatMap(projectRings);
  const islandBoxes = islands.filter((ring) => Math.abs(signedArea(ring)) > 0.5).map((ring) => boundsOf(ring));
  const neighbours = readRegionLand()
    .flatMap(projectRings)
    .filter((ring) => {
      // Drops Taiwan and its islands, which the small-scale map contains, too. Very large areas are kept even if their
      // bounds overlap, because they are the continent or other countries.
      const box = boundsOf(ring);
      return Math.abs(signedArea(ring)) > 80_000 || !islandBoxes.some((other) => boxesOverlap(box, other));
    });
  return [
    ...islands.map((ring) => toPath(ring, MIN_ISLAND_AREA)),
    ...neighbours.map((ring) => toPath(ring, MIN_FOREIGN_ISLAND_AREA)),
  ].join('');
}

/**
 * Returns the outline of a piece of land and of its lakes, in map units. The even-odd fill rule does not need to tell
 * them apart.
 */
function projectRings(land: Shape): Polyline[] {
  return ringsOf(land).map((ring) => ring.map(toMap));
}

function toPath(ring: Polyline, minArea: number): string {
  if (Math.abs(signedArea(ring)) < minArea) return '';
  const [left, right, top, bottom] = boundsOf(ring);
  const isNear =
    right > DETAILED_AREA.left &&
    left < DETAILED_AREA.right &&
    bottom > DETAILED_AREA.top &&
    top < DETAILED_AREA.bottom;
  const thinned = isNear ? simplifyCoast(ring) : simplifyRing(ring, FAR_TOLERANCE);
  if (!thinned) return '';
  let [x, y] = thinned[0].map(toTenths);
  let path = `M${x / 10} ${y / 10}`;
  for (const point of thinned.slice(1)) {
    const [nextX, nextY] = point.map(toTenths);
    if (nextX === x && nextY === y) continue;
    path += `l${(nextX - x) / 10} ${(nextY - y) / 10}`;
    [x, y] = [nextX, nextY];
  }
  return `${path}z`;
}

/** Simplifies a coast less near Taiwan than elsewhere. */
function simplifyCoast(ring: Polyline): Polyline | null {
  const fine = simplifyRing(ring, NEAR_TOLERANCE);
  const coarse = new Set(simplifyRing(ring, FAR_TOLERANCE)?.map(String));
  const simplified = fine?.filter((point) => isNearTaiwan(point) || coarse.has(String(point)));
  return simplified && simplified.length >= 3 ? simplified : null;
}

function isNearTaiwan([x, y]: PlanPoint): boolean {
  return x > DETAILED_AREA.left && x < DETAILED_AREA.right && y > DETAILED_AREA.top && y < DETAILED_AREA.bottom;
}

function toTenths(value: number): number {
  return Math.round(value * 10);
}

function boxesOverlap(one: readonly number[], other: readonly number[]): boolean {
  return one[0] < other[1] && one[1] > other[0] && one[2] < other[3] && one[3] > other[2];
}
