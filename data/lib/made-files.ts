import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from './sources';

/** Reads a file that a step has written, by its path from the repository's root. */
export function readGeneratedFile(path: string): Buffer {
  try {
    return readFileSync(join(REPOSITORY, path));
  } catch (cause) {
    throw new Error(`${path} is missing; make it with "npm run data"`, { cause });
  }
}
