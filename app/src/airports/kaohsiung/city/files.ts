import { isPlanPoint } from '../../../core/plan';
import { asRecord, isFiniteNumber } from '../../../core/readers';
import type { KaohsiungCityData, KaohsiungCityElevation, KaohsiungHorizonData } from './records';

export type KaohsiungCityRecords = {
  city: KaohsiungCityData;
  elevation: KaohsiungCityElevation;
  horizon: KaohsiungHorizonData;
};

/**
 * Throws if one of the three files is broken. A single height that is not a number would leave the camera without a
 * ground level.
 */
export function readKaohsiungCityFiles(city: unknown, elevation: unknown, horizon: unknown): KaohsiungCityRecords {
  const broken = Object.entries({ city: isCity(city), elevation: isGrid(elevation), horizon: isHorizon(horizon) })
    .filter(([, isSound]) => !isSound)
    .map(([name]) => name);
  if (broken.length > 0) throw new Error(`Broken files of Kaohsiung: ${broken.join(', ')}`);
  return { city, elevation, horizon } as KaohsiungCityRecords;
}

const allAre = (list: unknown, isSound: (item: unknown) => boolean): boolean =>
  Array.isArray(list) && list.every(isSound);
const isLine = (line: unknown) => allAre(line, isPlanPoint);
const isPolygonSet = (polygons: unknown) => allAre(polygons, (rings) => allAre(rings, isLine));
const areNumbers = (list: unknown, count: number): list is number[] =>
  Array.isArray(list) && list.length === count && list.every(isFiniteNumber);
const isBounds = (bounds: unknown) => areNumbers(bounds, 4);

function isGrid(grid: unknown): boolean {
  const { bounds, columns, rows, step, heights, airport_elevation } = asRecord(grid);
  if (!isBounds(bounds) || !isFiniteNumber(step) || step <= 0 || !isFiniteNumber(airport_elevation)) return false;
  /** Whether this many samples reach across the grid. The last one may lie up to a step from the far edge. */
  const spans = (count: unknown, metres: number): count is number =>
    isFiniteNumber(count) && Number.isInteger(count) && count >= 2 && Math.abs((count - 1) * step - metres) < step;
  if (!spans(columns, bounds[1] - bounds[0]) || !spans(rows, bounds[3] - bounds[2])) return false;
  return areNumbers(heights, columns * rows);
}

function isHorizon(horizon: unknown): boolean {
  const { landSurface, waterSurface, elevation } = asRecord(horizon);
  return [landSurface, waterSurface].every(isPolygonSet) && (elevation === undefined || isGrid(elevation));
}

function isCity(city: unknown): boolean {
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
    allAre(buildings, (building) => isLine(asRecord(building).points) && isPlanPoint(asRecord(building).center)) &&
    allAre(roads, (road) => isLine(asRecord(road).points)) &&
    [stations, tracks, sources].every(Array.isArray)
  );
}
