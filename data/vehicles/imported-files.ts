import { readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { REPOSITORY } from '../lib/sources';

const IMPORT = /^(?:import|export) (?!type )[^;']*from '(\.[^']+)'/gm;

/** The module and every module of the repository that it needs, as paths from the repository's root. */
export function importedFiles(path: string, found = new Set<string>()): string[] {
  if (found.has(path)) return [];
  found.add(path);
  const source = readFileSync(join(REPOSITORY, path), 'utf8');
  for (const [, name] of source.matchAll(IMPORT)) importedFiles(posix.join(posix.dirname(path), `${name}.ts`), found);
  return [...found];
}
