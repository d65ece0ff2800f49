import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants } from 'node:zlib';
import type { RecordHead } from '../lib/records';
import { writeCreditsPage } from './credits-page';
import { openSourceFolder, type SourceFolder } from './source-folder';

/** Converts source files to records. Each subject writes to its own folder, `data/records/NAME`. */
export type Subject = { name: string; run(files: SourceFolder, write: RecordWriter): void | Promise<void> };

/** Writes the records of one subject. `name` is the file name without its extension. */
export type RecordWriter = {
  /** Writes `NAME.json` with line breaks, so that people can read, compare and correct the record. */
  text(name: string, head: RecordHead, content: unknown): void;
  /**
   * Writes `NAME.pack`, compressed. For large records. `body` is binary data, in a format that the record's subject
   * defines.
   */
  packed(name: string, head: RecordHead, content: unknown, body?: Uint8Array): void;
};

export type ImportOptions = { from: string; to: string; log?: (line: string) => void };

const LINE_LENGTH = 240;
const BROTLI = { params: { [constants.BROTLI_PARAM_QUALITY]: 10, [constants.BROTLI_PARAM_LGWIN]: 24 } };

/**
 * Imports the given subjects, such as railways or buses, from the source files. Replaces their records only after all
 * imports have succeeded, so a broken source file leaves the records unchanged.
 */
export async function importSubjects(subjects: readonly Subject[], { from, to, log }: ImportOptions): Promise<void> {
  const folder = openSourceFolder(from);
  const files = new Map<string, Buffer | Promise<Buffer>>();
  for (const subject of subjects) {
    await subject.run(folder, {
      text(name, { about, sources }, content) {
        files.set(`${subject.name}/${name}.json`, Buffer.from(`${formatJson({ about, sources, content }, '')}\n`));
      },
      packed(name, { about, sources }, content, body = new Uint8Array()) {
        const bytes = Buffer.concat([Buffer.from(`${JSON.stringify({ about, sources, content })}\n`), body]);
        files.set(`${subject.name}/${name}.pack`, promisify(brotliCompress)(bytes, BROTLI));
      },
    });
  }

  const draftFolder = join(to, '.draft');
  rmSync(draftFolder, { recursive: true, force: true });
  for (const [name, content] of files) {
    const bytes = await content;
    mkdirSync(dirname(join(draftFolder, name)), { recursive: true });
    writeFileSync(join(draftFolder, name), bytes);
    log?.(`${name}: ${Math.ceil(bytes.length / 1000)} kB`);
  }
  for (const { name } of subjects) {
    rmSync(join(to, name), { recursive: true, force: true });
    renameSync(join(draftFolder, name), join(to, name));
  }
  rmSync(draftFolder, { recursive: true, force: true });
  writeCreditsPage(to);
}

/**
 * Formats JSON so that people can read it and compare versions. A value stays on one line if it has at most
 * `LINE_LENGTH` characters, or is a list of numbers, texts or positions.
 */
function formatJson(value: unknown, indent: string): string {
  const singleLine = JSON.stringify(value);
  if (typeof value !== 'object' || !value || singleLine.length <= LINE_LENGTH) return singleLine;
  const innerIndent = `${indent} `;
  if (Array.isArray(value)) {
    const isPosition = (item: unknown) => Array.isArray(item) && item.every((part) => typeof part === 'number');
    if (value.every((item) => typeof item !== 'object' || isPosition(item))) return singleLine;
    const items = value.map((item) => innerIndent + formatJson(item, innerIndent));
    return `[\n${items.join(',\n')}\n${indent}]`;
  }
  const fields = Object.entries(value)
    .filter(([, field]) => field !== undefined)
    .map(([key, field]) => `${innerIndent}${JSON.stringify(key)}: ${formatJson(field, innerIndent)}`);
  return `{\n${fields.join(',\n')}\n${indent}}`;
}
