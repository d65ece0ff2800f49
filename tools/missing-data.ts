import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

const ROOT = resolve(import.meta.dirname, '..');

/**
 * Makes the app's data if this copy of the project has none yet, because some tests read it. Vitest calls this before
 * the first test.
 */
export default function makeMissingData(): void {
  if (existsSync(resolve(ROOT, 'build/packages/RCTP/manifest.json'))) return;
  console.log('The tests need the data of the airports. Making it takes some minutes, but only the first time …');
  execSync('npm run data', { cwd: ROOT, stdio: 'inherit' });
}
