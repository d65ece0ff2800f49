// Runs before anything is installed, so it is plain JavaScript and needs nothing but Node.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';

const root = resolve(import.meta.dirname ?? new URL('.', import.meta.url).pathname, '..');
const wanted = readPackages('package-lock.json');
const installed = readPackages('node_modules/.package-lock.json');

// packages for other systems are optional and stay out
const missing = Object.entries(wanted).filter(
  ([path, entry]) => path && !entry.optional && installed[path]?.version !== entry.version,
);
if (missing.length) {
  console.log(`Installing ${missing.length} packages …`);
  const command = existsSync(resolve(root, 'node_modules')) ? 'install' : 'ci';
  execFileSync('npm', [command], { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
}

function readPackages(file) {
  const path = resolve(root, file);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : {};
}
