import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

const ROOT = resolve(import.meta.dirname, '..');

/** Some tests look at the data that the app is served, and a fresh copy of the project has none yet. */
export default function makeMissingData(): void {
  if (existsSync(resolve(ROOT, 'build/packages/RCTP/manifest.json'))) return;
  console.log('The tests need the data of the airports. Making it takes some minutes, and only this once …');
  execSync('npm run data', { cwd: ROOT, stdio: 'inherit' });
}
