import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gunzipSync } from 'node:zlib';

export const REPOSITORY = fileURLToPath(new URL('../../', import.meta.url));
export const SOURCES = 'data/sources';

export type Geometry =
  | { type: 'Point'; coordinates: number[] }
  | { type: 'LineString'; coordinates: number[][] }
  | { type: 'Polygon'; coordinates: number[][][] }
  | { type: 'MultiLineString'; coordinates: number[][][] }
  | { type: 'MultiPolygon'; coordinates: number[][][][] };
export type MapFeature<Properties = Record<string, unknown>> = { properties: Properties; geometry: Geometry };

/** The text of a file below data/sources, unpacked when it ends in .gz. */
export function readSource(path: string): Buffer {
  try {
    const bytes = readFileSync(join(REPOSITORY, SOURCES, path));
    const content = path.endsWith('.gz') ? gunzipSync(bytes) : bytes;
    if (!content.length) throw new Error('the file is empty');
    return content;
  } catch (cause) {
    throw brokenSource(path, 'cannot be read', cause);
  }
}

export function readJson(path: string): unknown {
  const text = readSource(path).toString('utf8');
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw brokenSource(path, 'is not complete JSON', cause);
  }
}

/** The features of a map extract; refuses one that is empty or not in degrees of longitude and latitude near Taiwan. */
export function readMap<Properties = Record<string, unknown>>(path: string): MapFeature<Properties>[] {
  const features = (readJson(path) as { features?: MapFeature<Properties>[] } | null)?.features;
  if (!Array.isArray(features) || !features.length) throw brokenSource(path, 'holds no map features');
  for (const { geometry } of features) {
    const [longitude, latitude] = firstPosition(geometry?.coordinates);
    if (!(longitude > 117 && longitude < 124 && latitude > 20 && latitude < 28)) {
      throw brokenSource(path, 'is not in longitude and latitude of Taiwan');
    }
  }
  return features;
}

/** Rows of a comma-separated table as records by column name. */
export function readTable(path: string): Record<string, string>[] {
  const [head, ...rows] = readSource(path).toString('utf8').trim().split(/\r?\n/).map(splitRow);
  if (!rows.length) throw brokenSource(path, 'holds no rows');
  return rows.map((row) => {
    if (row.length !== head.length) throw brokenSource(path, 'has a row that is cut off');
    return Object.fromEntries(head.map((name, column) => [name, row[column]]));
  });
}

export function brokenSource(path: string, fault: string, cause?: unknown): Error {
  return new Error(`${SOURCES}/${path} ${fault}`, { cause });
}

function firstPosition(coordinates: unknown): number[] {
  let inner: unknown = coordinates;
  while (Array.isArray(inner) && Array.isArray(inner[0])) inner = inner[0];
  return Array.isArray(inner) ? (inner as number[]) : [];
}

function splitRow(row: string): string[] {
  return [...row.matchAll(/("(?:[^"]|"")*"|[^,]*)(?:,|$)/g)]
    .slice(0, row.endsWith(',') ? undefined : -1)
    .map(([, cell]) => (cell.startsWith('"') ? cell.slice(1, -1).replaceAll('""', '"') : cell));
}
