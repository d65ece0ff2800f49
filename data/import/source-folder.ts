import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';

export type Geometry =
  | { type: 'Point'; coordinates: number[] }
  | { type: 'LineString'; coordinates: number[][] }
  | { type: 'Polygon'; coordinates: number[][][] }
  | { type: 'MultiLineString'; coordinates: number[][][] }
  | { type: 'MultiPolygon'; coordinates: number[][][][] };
export type MapFeature<Properties = Record<string, unknown>> = { properties: Properties; geometry: Geometry };

export type SourceFolder = ReturnType<typeof openSourceFolder>;

const TAIWAN_BOUNDS = { west: 116, east: 124, south: 20, north: 28 };

/**
 * Opens the folder with an import's source files. If a file is broken, the functions that read it throw an error with
 * its name.
 */
export function openSourceFolder(folder: string) {
  function createFileError(path: string, problem: string, cause?: unknown): Error {
    return new Error(`${join(folder, path)} ${problem}`, { cause });
  }

  /** Reads a file. Files ending in .gz are decompressed. */
  function readBytes(path: string): Buffer {
    let content: Buffer;
    try {
      content = readFileSync(join(folder, path));
    } catch (cause) {
      throw createFileError(path, 'cannot be read', cause);
    }
    try {
      if (content.length && path.endsWith('.gz')) content = gunzipSync(content);
    } catch (cause) {
      throw createFileError(path, 'is cut off', cause);
    }
    if (!content.length) throw createFileError(path, 'is empty');
    return content;
  }

  function readJson<Content>(path: string): Content {
    const text = readBytes(path).toString('utf8');
    try {
      return JSON.parse(text);
    } catch (cause) {
      throw createFileError(path, 'is cut off', cause);
    }
  }

  function checkPosition(path: string, [longitude, latitude]: readonly number[]): void {
    const { west, east, south, north } = TAIWAN_BOUNDS;
    if (longitude > west && longitude < east && latitude > south && latitude < north) return;
    throw createFileError(path, 'is not in longitude and latitude of Taiwan');
  }

  /** Reads the features of a GeoJSON file. */
  function readMap<Properties = Record<string, unknown>>(path: string): MapFeature<Properties>[] {
    const features = readJson<{ features?: MapFeature<Properties>[] } | null>(path)?.features;
    if (!Array.isArray(features) || !features.length) throw createFileError(path, 'holds no map features');
    for (const { geometry } of features) checkPosition(path, firstPosition(geometry?.coordinates));
    return features;
  }

  /** Reads a CSV table as objects with the given columns. Throws if a column is missing. */
  function readTable<Column extends string>(path: string, columns: readonly Column[]): Record<Column, string>[] {
    const text = readBytes(path).toString('utf8');
    const [head, ...rows] = text.trim().split(/\r?\n/).map(splitRow);
    if (!rows.length) throw createFileError(path, 'holds no rows');
    if (!text.endsWith('\n') || rows.some((row) => row.length !== head.length))
      throw createFileError(path, 'is cut off');
    const columnIndices = columns.map((name) => head.indexOf(name));
    if (columnIndices.includes(-1))
      throw createFileError(path, `lacks the column "${columns[columnIndices.indexOf(-1)]}"`);
    return rows.map((row) => {
      const cells = {} as Record<Column, string>;
      for (const [index, name] of columns.entries()) cells[name] = row[columnIndices[index]];
      return cells;
    });
  }

  return { createFileError, readBytes, readJson, readMap, readTable, checkPosition };
}

export function polygonsOf(geometry: Geometry): number[][][][] {
  if (geometry.type === 'Polygon') return [geometry.coordinates];
  return geometry.type === 'MultiPolygon' ? geometry.coordinates : [];
}

export function polylinesOf(geometry: Geometry): number[][][] {
  if (geometry.type === 'LineString') return [geometry.coordinates];
  return geometry.type === 'MultiLineString' ? geometry.coordinates : [];
}

/** Returns the first position in the nested lists of a geometry. */
function firstPosition(coordinates: unknown): number[] {
  let innerList: unknown = coordinates;
  while (Array.isArray(innerList) && Array.isArray(innerList[0])) innerList = innerList[0];
  return Array.isArray(innerList) ? (innerList as number[]) : [];
}

/** Splits a row of a CSV file into its cells. Cells in quotation marks may contain commas. */
function splitRow(row: string): string[] {
  if (!row.includes('"')) return row.split(',');
  const cells = [...row.matchAll(/("(?:[^"]|"")*"|[^,]*)(?:,|$)/g)].map(([, cell]) =>
    cell.startsWith('"') ? cell.slice(1, -1).replaceAll('""', '"') : cell,
  );
  // The expression also finds an empty cell at the end of the row. There is one only after a comma.
  if (!row.endsWith(',')) cells.pop();
  return cells;
}
