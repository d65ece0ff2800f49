/*
 * Checks loaded data of unknown shape before the city is built from it. Small list checks are
 * combined into checks for lines, polygon sets and grids, and these into one check for each file.
 * The data is passed on as it came, neither copied nor repaired.
 */
import { isPlanPoint } from '../../../core/plan';
import { asRecord, isFiniteNumber } from '../../../core/readers';
import type { KaohsiungCityData, KaohsiungCityElevation, KaohsiungHorizonData } from './records';

export type KaohsiungCityRecords = {
  city: KaohsiungCityData;
  elevation: KaohsiungCityElevation;
  horizon: KaohsiungHorizonData;
};

/**
 * Checks the city's three files, and throws if one of them is broken. A single height that is not a number would leave
 * the camera without a ground level.
 */
export function checkKaohsiungCityFiles(city: unknown, elevation: unknown, horizon: unknown): KaohsiungCityRecords {
  // All three files are checked before anything is thrown, so one message can name several: a bad
  // city and a bad horizon give "city, horizon".
  const invalidFiles = Object.entries({
    city: isCityData(city),
    elevation: isElevationGrid(elevation),
    horizon: isHorizonData(horizon),
  })
    .filter(([, isValid]) => !isValid)
    .map(([name]) => name);
  if (invalidFiles.length > 0) throw new Error(`Broken files of Kaohsiung: ${invalidFiles.join(', ')}`);
  return { city, elevation, horizon } as KaohsiungCityRecords;
}

/**
 * An empty list passes, so a file may have no parks or no roads.
 */
const hasOnly = (list: unknown, isValid: (item: unknown) => boolean): boolean =>
  Array.isArray(list) && list.every(isValid);
const isLine = (line: unknown) => hasOnly(line, isPlanPoint);
/**
 * Four levels deep: a set holds polygons, a polygon holds rings, a ring holds points.
 */
const isPolygonSet = (polygons: unknown) => hasOnly(polygons, (rings) => hasOnly(rings, isLine));
const isNumberList = (list: unknown, count: number): list is number[] =>
  Array.isArray(list) && list.length === count && list.every(isFiniteNumber);
const isBounds = (bounds: unknown) => isNumberList(bounds, 4);

function isElevationGrid(grid: unknown): boolean {
  const { bounds, columns, rows, step, heights, airport_elevation } = asRecord(grid);
  if (!isBounds(bounds) || !isFiniteNumber(step) || step <= 0 || !isFiniteNumber(airport_elevation)) return false;
  /** Whether this many samples reach across the grid. The last one may lie up to a step from the far edge. */
  const coversLength = (count: unknown, metres: number): count is number =>
    isFiniteNumber(count) && Number.isInteger(count) && count >= 2 && Math.abs((count - 1) * step - metres) < step;
  // For 3600 m at a step of 120 m, 31 samples fit exactly. With 30 they end 120 m short, a full
  // step, and the grid is refused.
  if (!coversLength(columns, bounds[1] - bounds[0]) || !coversLength(rows, bounds[3] - bounds[2])) return false;
  // Comes last because it needs both counts to be valid: 31 columns and 31 rows require exactly
  // 961 heights.
  return isNumberList(heights, columns * rows);
}

function isHorizonData(horizon: unknown): boolean {
  const { landSurface, waterSurface, elevation } = asRecord(horizon);
  // The horizon's elevation may be absent, but if present it must be a complete grid.
  return [landSurface, waterSurface].every(isPolygonSet) && (elevation === undefined || isElevationGrid(elevation));
}

function isCityData(city: unknown): boolean {
  // A missing `yardSurface` counts as an empty set and passes; the other surfaces are required.
  const {
    meta,
    landSurface,
    waterSurface,
    greenSurface,
    yardSurface = [],
    buildings,
    roads,
    transit,
    sources,
  } = asRecord(city);
  const { stations, tracks } = asRecord(transit);
  return (
    asRecord(meta).airport === 'RCKH' &&
    isBounds(asRecord(meta).bounds) &&
    [landSurface, waterSurface, greenSurface, yardSurface].every(isPolygonSet) &&
    hasOnly(buildings, (building) => isLine(asRecord(building).points) && isPlanPoint(asRecord(building).center)) &&
    hasOnly(roads, (road) => isLine(asRecord(road).points)) &&
    [stations, tracks, sources].every(Array.isArray)
  );
}
