import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';

export type Table = {
  /** Path below app/src/airports/kaohsiung. */
  file: string;
  about: string;
  imports: string;
  /** Name and type: the code between `export const` and the equals sign. */
  declaration: string;
  content: unknown;
};

const FOLDER = 'app/src/airports/kaohsiung';
const MAX_LINE_LENGTH = 100; // characters

export function writeTable({ file, about, imports, declaration, content }: Table): void {
  const text = [
    '// Written by data/kaohsiung-city/write-tables.ts; change that, and not this file.',
    '',
    imports,
    `/** ${about} */`,
    '// biome-ignore format: one row a line',
    `export const ${declaration} = ${toSource(content, '')};`,
    '',
  ];
  writeFileSync(join(REPOSITORY, FOLDER, file), text.join('\n'));
}

/**
 * Returns a value as source code. Objects are broken into lines down to the first array, whose rows get a line each.
 */
function toSource(value: unknown, indent: string): string {
  const compact = JSON.stringify(value);
  if (compact.length <= MAX_LINE_LENGTH || typeof value !== 'object' || value === null) return compact;
  const inner = `${indent}  `;
  if (!Array.isArray(value)) {
    const fields = Object.entries(value).map(
      ([key, field]) => `${inner}${JSON.stringify(key)}: ${toSource(field, inner)},`,
    );
    return `{\n${fields.join('\n')}\n${indent}}`;
  }
  const lines = [''];
  for (const row of value) {
    const text = `${JSON.stringify(row)},`;
    if (lines.at(-1) && lines.at(-1)!.length + text.length > MAX_LINE_LENGTH) lines.push('');
    lines[lines.length - 1] += text;
  }
  return `[\n${lines.map((line) => inner + line).join('\n')}\n${indent}]`;
}
