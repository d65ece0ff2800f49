import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { brotliDecompressSync } from 'node:zlib';
import { REPOSITORY } from './sources';

export const RECORDS = 'data/records';

/** Origin of a record's facts, with its date and licence. */
export type RecordSource = {
  source: string;
  /** Date of the source's data: a year, month or day in ISO form. */
  date: string;
  licence: string;
  /** Attribution that the licence requires. */
  credit: string;
  url?: string;
};

export type RecordHead = { about: string; sources: readonly RecordSource[] };

/**
 * A record is stored in one of two formats. `NAME.json` is plain text, and its `body` is empty. `NAME.pack` is
 * Brotli-compressed: one line of JSON, followed by binary data, the `body`.
 */
export type DataRecord<Content> = RecordHead & { content: Content; body: Buffer };

/**
 * Reads a record by its path below data/records, such as `flights/airlines.json`. Does not validate it, because the
 * importer has.
 */
export function readRecord<Content>(name: string): DataRecord<Content> {
  try {
    return parseRecord(name, readFileSync(join(REPOSITORY, RECORDS, name)));
  } catch (cause) {
    throw new Error(`${RECORDS}/${name} cannot be read; restore it, or make it again with "npm run import"`, { cause });
  }
}

export function parseRecord<Content>(name: string, file: Buffer): DataRecord<Content> {
  if (!name.endsWith('.pack')) return { ...JSON.parse(file.toString('utf8')), body: Buffer.alloc(0) };
  const bytes = brotliDecompressSync(file);
  const lineEnd = bytes.indexOf('\n');
  return { ...JSON.parse(bytes.toString('utf8', 0, lineEnd)), body: bytes.subarray(lineEnd + 1) };
}

/** Returns the sources of several records without duplicates, in order of first appearance. */
export function sourcesOf(...names: string[]): RecordSource[] {
  const all = names.flatMap((name) => readRecord(name).sources);
  return [...new Map(all.map((source) => [source.source, source])).values()];
}
