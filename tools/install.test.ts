import { execFile } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test } from 'vitest';

const root = mkdtempSync(join(tmpdir(), 'quillbay install-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const packages = {
  '': {},
  'node_modules/one': { version: '1.0.0' },
  'node_modules/far': { version: '1', optional: true },
};
const NPM = `#!/usr/bin/env node
const { appendFileSync, mkdirSync, writeFileSync } = require('node:fs');
appendFileSync('npm.log', 'begun ');
setTimeout(() => {
  mkdirSync('node_modules/one', { recursive: true });
  writeFileSync('node_modules/one/package.json', '{}');
  writeFileSync('node_modules/.package-lock.json', '{ "packages": { "node_modules/one": { "version": "1.0.0" } } }');
  appendFileSync('npm.log', 'done ');
}, 300);`;

test.skipIf(process.platform === 'win32')(
  'packages are installed once for two commands, and anew when one is broken',
  async () => {
    mkdirSync(join(root, 'bin'));
    writeFileSync(join(root, 'bin/npm'), NPM, { mode: 0o755 });
    writeFileSync(join(root, 'package-lock.json'), JSON.stringify({ packages }));
    cpSync(join(import.meta.dirname, 'install.mjs'), join(root, 'tools/install.mjs'));
    const env = { ...process.env, PATH: [join(root, 'bin'), process.env['PATH']].join(delimiter) };
    const start = () => promisify(execFile)(process.execPath, [join(root, 'tools/install.mjs')], { env });
    const log = () => readFileSync(join(root, 'npm.log'), 'utf8');

    await Promise.all([start(), start()]);
    await start();
    expect(log()).toBe('begun done ');

    rmSync(join(root, 'node_modules/one/package.json'));
    await start();
    expect(log()).toBe('begun done begun done ');
  },
);
