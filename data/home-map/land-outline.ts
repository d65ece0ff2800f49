import { boundsOf, type PlanPoint, type Polyline, signedArea } from '../../app/src/core/plan';
import { readIslands, readRegionLand } from '../lib/island-map';
import { ringsOf, type Shape } from '../lib/packing';
import { simplifyRing } from '../lib/plan';
import { toMap } from './map-frame';

// Half a pixel of a phone's screen where the map is looked at, coarser in the corners that few screens reach.
const NEAR_TOLERANCE = 0.3;
const FAR_TOLERANCE = 1.5;
const NEAR = { left: -200, right: 950, top: -250, bottom: 1350 };
// Islets below this size (square map units; a unit is about 700 m) are dust on the screen.
const SMALLEST_ISLET = 0.05;
const SMALLEST_FOREIGN_ISLET = 1.5;

/** Taiwan and its islands from the detailed coast, the neighbours from the small-scale one, as one even-odd path. */
export function drawLandOutline(): string {
  const islands = readIslands().flatMap(outlines);
  const known = islands.filter((ring) => Math.abs(signedArea(ring)) > 0.5).map((ring) => boundsOf(ring));
  const neighbours = readRegionLand()
    .flatMap(outlines)
    .filter((ring) => {
      // The small-scale coast holds Taiwan too; anything larger than it is the continent or another country.
      const box = boundsOf(ring);
      return Math.abs(signedArea(ring)) > 80_000 || !known.some((other) => overlap(box, other));
    });
  return [
    ...islands.map((ring) => toPath(ring, SMALLEST_ISLET)),
    ...neighbours.map((ring) => toPath(ring, SMALLEST_FOREIGN_ISLET)),
  ].join('');
}

/** Every ring in map units: an even-odd path needs no order of outlines and holes. */
function outlines(land: Shape): Polyline[] {
  return ringsOf(land).map((ring) => ring.map(toMap));
}

function toPath(ring: Polyline, smallest: number): string {
  if (Math.abs(signedArea(ring)) < smallest) return '';
  const [left, right, top, bottom] = boundsOf(ring);
  const isNear = right > NEAR.left && left < NEAR.right && bottom > NEAR.top && top < NEAR.bottom;
  const thinned = isNear ? thinByPlace(ring) : simplifyRing(ring, FAR_TOLERANCE);
  if (!thinned) return '';
  let [x, y] = thinned[0].map(tenths);
  let path = `M${x / 10} ${y / 10}`;
  for (const point of thinned.slice(1)) {
    const [nextX, nextY] = point.map(tenths);
    if (nextX === x && nextY === y) continue;
    path += `l${(nextX - x) / 10} ${(nextY - y) / 10}`;
    [x, y] = [nextX, nextY];
  }
  return `${path}z`;
}

/** A long coast keeps its detail only on the stretches near Taiwan. */
function thinByPlace(ring: Polyline): Polyline | null {
  const fine = simplifyRing(ring, NEAR_TOLERANCE);
  const coarse = new Set(simplifyRing(ring, FAR_TOLERANCE)?.map(String));
  const kept = fine?.filter((point) => isNearTaiwan(point) || coarse.has(String(point)));
  return kept && kept.length >= 3 ? kept : null;
}

function isNearTaiwan([x, y]: PlanPoint): boolean {
  return x > NEAR.left && x < NEAR.right && y > NEAR.top && y < NEAR.bottom;
}

function tenths(value: number): number {
  return Math.round(value * 10);
}

function overlap(one: readonly number[], other: readonly number[]): boolean {
  return one[0] < other[1] && one[1] > other[0] && one[2] < other[3] && one[3] > other[2];
}
