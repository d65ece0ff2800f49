/*
 * Fixes the project's root relative to this folder and writes static files, creating the folders
 * they need and replacing existing files.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

export const ROOT = join(import.meta.dirname, '../..');
export const STATIC = join(ROOT, 'public/static');

/** Writes a file that is served below `/static/`. */
export function writeStatic(path: string, content: string | Buffer): void {
  const file = join(STATIC, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}
