import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'vite';
import { makeData } from '../data/step-processes';
import viteConfig from '../vite.config';
import { withPreparationLock } from './preparation-lock.mjs';

const ROOT = resolve(import.meta.dirname, '..');
const PAGE_SOURCES = ['app', 'public', 'tools/pages', 'vite.config.ts', 'package-lock.json'];
const PAGES_FOLDER = join(ROOT, 'build/pages');
const BUILD_RECORD_FILE = join(ROOT, 'build/pages-made-from.txt');

/** Makes the map packages and static data that are missing or older than their sources. */
export async function prepareData(): Promise<void> {
  console.log('Checking the data of the airports …');
  await makeData({ log: (line) => console.log(`  ${line}`) });
}

/** Builds the pages, and the vehicle package that they load. Tools must call this before they open built pages. */
export async function preparePages(log = console.log): Promise<void> {
  await makeData({ only: ['vehicles'], log: (line) => log(`  ${line}`) });
  await buildPages(log);
}

/** Builds the pages unless they are up to date. The previous build stays in place until the new one is complete. */
export const buildPages = (log = console.log): Promise<void> =>
  withPreparationLock(async () => {
    const sourcesHash = hashSources();
    const lastRecord = existsSync(BUILD_RECORD_FILE) && readFileSync(BUILD_RECORD_FILE, 'utf8');
    if (lastRecord === sourcesHash + describeBuiltFiles()) return log('The pages are up to date.');
    log('Building the pages …');
    const draftFolder = `${PAGES_FOLDER}.part`;
    try {
      const options = { ...viteConfig.build, outDir: draftFolder };
      await build({ ...viteConfig, build: options, configFile: false, logLevel: 'warn' });
      rmSync(PAGES_FOLDER, { recursive: true, force: true });
      renameSync(draftFolder, PAGES_FOLDER);
    } finally {
      rmSync(draftFolder, { recursive: true, force: true });
    }
    writeFileSync(BUILD_RECORD_FILE, sourcesHash + describeBuiltFiles());
  });

/**
 * Returns the names and sizes of all built files. If this differs from the text that was saved after the last build, a
 * file is missing or truncated, and the pages must be built again.
 */
function describeBuiltFiles(): string {
  if (!existsSync(PAGES_FOLDER)) return '';
  const files = readdirSync(PAGES_FOLDER, { recursive: true }).map(String).sort();
  return files.map((file) => `\n${file} ${statSync(join(PAGES_FOLDER, file)).size}`).join('');
}

function hashSources(): string {
  const hash = createHash('sha256');
  for (const source of PAGE_SOURCES) addToHash(join(ROOT, source));
  return hash.digest('hex');

  function addToHash(path: string): void {
    if (path === join(ROOT, 'public/static') || path.endsWith('.test.ts')) return; // neither is part of the built pages
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) addToHash(join(path, name));
    else hash.update(`${path}\0`).update(readFileSync(path));
  }
}
