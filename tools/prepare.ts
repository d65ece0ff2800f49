import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'vite';
import { runSteps } from '../data/lib/steps';
import { makeData } from '../data/step-processes';
import { steps } from '../data/steps';
import viteConfig from '../vite.config';

const ROOT = resolve(import.meta.dirname, '..');
const PAGE_SOURCES = ['app', 'public', 'tools/pages', 'vite.config.ts', 'package-lock.json'];
const PAGES = join(ROOT, 'build/pages/index.html');
const PAGES_MADE_FROM = join(ROOT, 'build/pages-made-from.txt');

/** Makes the map packages and static data that are missing or older than their sources. */
export async function prepareData(): Promise<void> {
  console.log('Looking at the data of the airports …');
  await makeData({ log: (line) => console.log(`  ${line}`) });
}

/** Builds the pages unless they already are what their sources say, and the vehicle shapes that their models wear. */
export async function preparePages(log = console.log): Promise<void> {
  await runSteps(steps, { only: ['vehicles'], log: (line) => log(`  ${line}`) });
  const digest = digestSources();
  const madeFrom = existsSync(PAGES_MADE_FROM) && readFileSync(PAGES_MADE_FROM, 'utf8');
  if (existsSync(PAGES) && madeFrom === digest) return log('The pages are up to date.');
  log('Building the pages …');
  rmSync(PAGES_MADE_FROM, { force: true }); // pages that are half written when this is ended are of no use
  await build({ ...viteConfig, configFile: false, logLevel: 'warn' });
  mkdirSync(join(ROOT, 'build'), { recursive: true });
  writeFileSync(PAGES_MADE_FROM, digest);
}

function digestSources(): string {
  const hash = createHash('sha256');
  for (const source of PAGE_SOURCES) addToDigest(join(ROOT, source));
  return hash.digest('hex');

  function addToDigest(path: string): void {
    if (path === join(ROOT, 'public/static') || path.endsWith('.test.ts')) return; // no part of what is built
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) addToDigest(join(path, name));
    else hash.update(`${path}\0`).update(readFileSync(path));
  }
}
