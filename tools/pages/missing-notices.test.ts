/*
 * Derives the packages bundled into hls.js from its source map, and looks for each name in the
 * notices.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test('the notices name all packages that hls.js contains', () => {
  const { sources } = JSON.parse(readFileSync('node_modules/hls.js/dist/hls.mjs.map', 'utf8')) as { sources: string[] };
  const packages = sources.flatMap((source) => /node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(source)?.[1] ?? []);
  // Without a known name here, an empty list would pass the last check.
  expect(packages).toContain('eventemitter3');
  const notices = readFileSync(join(import.meta.dirname, 'missing-notices.txt'), 'utf8');
  expect(packages.filter((name) => !notices.includes(name))).toEqual([]);
});
