import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { brotliDecompressSync } from 'node:zlib';
import { REPOSITORY } from './sources';

export const RECORDS = 'data/records';

/** Who measured the facts of a record, when, and on which terms they may be used. */
export type RecordSource = {
  source: string;
  /** The state of the source: a year, a month or a day in ISO form. */
  date: string;
  licence: string;
  /** The line that the licence asks to be shown. */
  credit: string;
  url?: string;
};

export type RecordHead = { about: string; sources: readonly RecordSource[] };

/** A file `NAME.json` is plain text; `NAME.pack` is the same envelope and a body of bytes, compressed with Brotli. */
export type DataRecord<Content> = RecordHead & { content: Content; body: Buffer };

/** `name`: the file below data/records, such as `flights/airlines.json`. The importer has checked what it holds. */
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

/** The sources of some records, each once, in the order in which they are met. */
export function sourcesOf(...names: string[]): RecordSource[] {
  const all = names.flatMap((name) => readRecord(name).sources);
  return [...new Map(all.map((source) => [source.source, source])).values()];
}
