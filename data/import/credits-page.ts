/*
 * Builds a Markdown table of sources from the records on disk. It reads each record below a
 * folder, merges sources of the same name into one row with the subjects that use them, and
 * overwrites the folder's README.md. The records must therefore be in place before it runs.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseRecord, type RecordSource } from '../lib/records';

const INTRODUCTION = `# Records

The facts that the app is made of, in forms of our own. \`npm run import\` writes them and this page; see
\`../README.md\`. Files that end in \`.json\` are plain text; \`.pack\` is the same envelope with a compressed body.

Records made from OpenStreetMap are a changed version of its data and stay under the ODbL 1.0
(https://opendatacommons.org/licenses/odbl/1-0/), as does the map data that is made from them.

| Source | State | Licence | Credit | In |
| --- | --- | --- | --- | --- |
`;

/** Writes the README of the records, which lists all sources that the records name. */
export function writeCreditsPage(folder: string): void {
  const sources = new Map<string, RecordSource & { subjects: Set<string> }>();
  // Sorted paths make the order of the rows independent of the file system.
  for (const path of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
    // The listing also contains folders and the README itself.
    if (!/\.(json|pack)$/.test(path)) continue;
    const [subject] = path.split(/[\\/]/);
    for (const source of parseRecord(path, readFileSync(join(folder, path))).sources) {
      // The first record that names a source decides its date, licence and credit. Later ones only
      // add their subject.
      if (!sources.has(source.source)) sources.set(source.source, { ...source, subjects: new Set() });
      sources.get(source.source)!.subjects.add(`\`${subject}/\``);
    }
  }
  const rows = [...sources.values()].map(
    ({ source, date, licence, credit, subjects }) =>
      `| ${source} | ${date} | ${licence} | ${credit} | ${[...subjects].join(', ')} |\n`,
  );
  writeFileSync(join(folder, 'README.md'), INTRODUCTION + rows.join(''));
}
