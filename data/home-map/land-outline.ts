import { boundsOf, boundsOverlap, type PlanBounds, type Polyline, signedArea } from '../../app/src/core/plan';
import { isWithin } from '../lib/core-bounds';
import { readIslands, readLandAroundTaiwan } from '../lib/island-map';
import { ringsOf, type Shape } from '../lib/packing';
import { simplifyRing } from '../lib/plan';
import { toMap } from './map-frame';

// How far simplified coasts may deviate, in map units. `NEAR_TOLERANCE` is half a pixel on a phone. `FAR_TOLERANCE` is
// for the corners of the map, which few screens show.
const NEAR_TOLERANCE = 0.3;
const FAR_TOLERANCE = 1.5;
const DETAILED_AREA: PlanBounds = [-200, 950, -250, 1350];
// Smaller islands are left out. Areas are in square map units, and a map unit is about 700 m.
const MIN_ISLAND_AREA = 0.05;
const MIN_FOREIGN_ISLAND_AREA = 1.5;

/**
 * Draws all coasts as one SVG path for the even-odd fill rule. Taiwan's coasts come from a detailed map, and those of
 * its neighbours from a small-scale one.
 */
export function drawLandOutline(): string {
  const detailedIslands = readIslands().flatMap(projectRings);
  const islandBounds = detailedIslands.filter((ring) => Math.abs(signedArea(ring)) > 0.5).map((ring) => boundsOf(ring));
  /** Whether the detailed map already has this land. It has no continents, even if their bounds overlap Taiwan's. */
  const isOnDetailedMap = (ring: Polyline) => {
    const isContinent = Math.abs(signedArea(ring)) > 80_000;
    return !isContinent && islandBounds.some((island) => boundsOverlap(boundsOf(ring), island));
  };
  const neighbours = readLandAroundTaiwan()
    .flatMap(projectRings)
    .filter((ring) => !isOnDetailedMap(ring));
  return [
    ...detailedIslands.map((ring) => toPath(ring, MIN_ISLAND_AREA)),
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

/** Returns a coast as an SVG path with relative coordinates, rounded to a tenth. Small islands have none. */
function toPath(ring: Polyline, minArea: number): string {
  if (Math.abs(signedArea(ring)) < minArea) return '';
  const isDetailed = boundsOverlap(boundsOf(ring), DETAILED_AREA);
  const coast = isDetailed ? simplifyCoast(ring) : simplifyRing(ring, FAR_TOLERANCE);
  if (!coast) return '';
  let [x, y] = coast[0].map(toTenths);
  let path = `M${x / 10} ${y / 10}`;
  for (const point of coast.slice(1)) {
    const [nextX, nextY] = point.map(toTenths);
    if (nextX === x && nextY === y) continue;
    path += `l${(nextX - x) / 10} ${(nextY - y) / 10}`;
    [x, y] = [nextX, nextY];
  }
  return `${path}z`;
}

/** Simplifies a coast less near Taiwan than elsewhere. */
function simplifyCoast(ring: Polyline): Polyline | null {
  const detailedRing = simplifyRing(ring, NEAR_TOLERANCE);
  const coarsePoints = new Set(simplifyRing(ring, FAR_TOLERANCE)?.map(String));
  const coast = detailedRing?.filter((point) => isWithin(point, DETAILED_AREA) || coarsePoints.has(String(point)));
  return coast && coast.length >= 3 ? coast : null;
}

function toTenths(value: number): number {
  return Math.round(value * 10);
}
