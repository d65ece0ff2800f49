import type { AirportCode } from '../../app/src/core/capabilities';
import {
  boundsOf,
  boundsRing,
  type PlanBounds,
  type PolygonSet,
  type Polyline,
  signedArea,
  withoutClosingPoint,
} from '../../app/src/core/plan';
import { readCityWaterAreas, readCityWaterLines } from '../lib/city-map';
import { readCoastOutlines } from '../lib/island-map';
import { ringsOf } from '../lib/packing';
import { bufferLine, intersect, roundPoint, simplifyLine, simplifyRing, unite } from '../lib/plan';
import type { LandPatch } from './land-use';

const TAOYUAN = 'RCTP';
// Estimated widths in metres of waters that are mapped as lines.
export const STREAM_WIDTHS: Record<string, number> = { river: 14, canal: 8, stream: 5 };
const MIN_POND_M2 = 300;

// The scene has three colours for land: woods, fields, and all other green.
const LANDCOVER: Record<string, 'forest' | 'farmland' | 'park'> = {
  wood: 'forest',
  farmland: 'farmland',
  grass: 'park',
};
const MIN_PATCH_M2 = 900;

export const rectangle = (bounds: PlanBounds): PolygonSet => [[boundsRing(bounds)]];

/** Returns the land of Taiwan within a rectangle of an airport's scene. */
export function readLandAreas(bounds: PlanBounds, toleranceM: number, icao: AirportCode = TAOYUAN): PolygonSet {
  const [minX, maxX, minZ, maxZ] = bounds;
  const land: Polyline[][] = [];
  const minIslandM2 = 40 * toleranceM ** 2;
  for (const outline of readCoastOutlines(icao)) {
    const ring = simplifyAndRound(outline, toleranceM);
    if (!ring || Math.abs(signedArea(ring)) < minIslandM2) continue;
    const box = boundsOf(ring);
    if (box[0] < maxX && box[1] > minX && box[2] < maxZ && box[3] > minZ) land.push([ring]);
  }
  return intersect(land, rectangle(bounds));
}

/** Returns ponds, rivers and streams within a rectangle of Taoyuan's scene. */
export function readInlandWater(bounds: PlanBounds): PolygonSet {
  const waters: (readonly Polyline[])[] = [];
  for (const area of readCityWaterAreas(TAOYUAN)) {
    if (area.kind === 'sea' || area.kind === 'harbour') continue;
    const [outline, ...islands] = ringsOf(area).map((ring) => simplifyAndRound(ring, 1));
    if (!outline || Math.abs(signedArea(outline)) < MIN_POND_M2) continue;
    waters.push([outline, ...islands.filter((ring) => ring !== null)]);
  }
  for (const { kind, level, points } of readCityWaterLines(TAOYUAN)) {
    const width = STREAM_WIDTHS[kind];
    if (width && level !== 'tunnel') waters.push(...bufferLine(simplifyLine(points, 2), width));
  }
  // Simplified, because widened streams have more points in their bends than are visible.
  const united = unite(waters).map((rings) =>
    rings.map((ring) => simplifyAndRound(ring, 1)).filter((ring) => ring !== null),
  );
  return intersect(
    united.filter((rings) => rings.length > 0),
    rectangle(bounds),
  );
}

/** Returns woods, fields and parks, with one surface for each kind. */
export function uniteLandcover(patches: readonly LandPatch[]): { kind: string; polygons: PolygonSet }[] {
  const kinds = new Map<string, PolygonSet>();
  for (const { use, rings, area } of patches) {
    const kind = LANDCOVER[use];
    const [outline, ...holes] = rings.map((ring) => simplifyAndRound(ring, 1.5));
    if (!kind || !outline || area < MIN_PATCH_M2) continue;
    kinds.set(kind, [...(kinds.get(kind) ?? []), [outline, ...holes.filter((ring) => ring !== null)]]);
  }
  return [...kinds].map(([kind, polygons]) => ({ kind, polygons: unite(polygons) }));
}

function simplifyAndRound(ring: Polyline, toleranceM: number): Polyline | null {
  return simplifyRing(withoutClosingPoint(ring), toleranceM)?.map(roundPoint) ?? null;
}
