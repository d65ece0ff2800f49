import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { readIslands, readRegionLand } from '../lib/island-map';
import { ringsOf, type Shape } from '../lib/packing';
import { ringArea, simplifyRing } from '../lib/plan';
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
  const known = islands.filter((ring) => Math.abs(ringArea(ring)) > 0.5).map(boxOf);
  const neighbours = readRegionLand()
    .flatMap(outlines)
    .filter((ring) => {
      // The small-scale coast holds Taiwan too; anything larger than it is the continent or another country.
      const box = boxOf(ring);
      return Math.abs(ringArea(ring)) > 80_000 || !known.some((other) => overlap(box, other));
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
  if (Math.abs(ringArea(ring)) < smallest) return '';
  const [left, right, top, bottom] = boxOf(ring);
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

function boxOf(ring: Polyline): [number, number, number, number] {
  const box: [number, number, number, number] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, y] of ring) {
    box[0] = Math.min(box[0], x);
    box[1] = Math.max(box[1], x);
    box[2] = Math.min(box[2], y);
    box[3] = Math.max(box[3], y);
  }
  return box;
}

function overlap(one: readonly number[], other: readonly number[]): boolean {
  return one[0] < other[1] && one[1] > other[0] && one[2] < other[3] && one[3] > other[2];
}
