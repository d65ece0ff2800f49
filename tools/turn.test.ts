import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test } from 'vitest';

const root = mkdtempSync(join(tmpdir(), 'quillbay-turn-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));
const turnModule = join(root, 'tools/turn.mjs');
cpSync(join(import.meta.dirname, 'turn.mjs'), turnModule);
const lockFile = join(root, 'build/turn');

/** Starts a command that holds the lock and is too busy to update its file. */
async function startBusyCommand() {
  const code = `import { inTurn } from ${JSON.stringify(pathToFileURL(turnModule).href)};
    await inTurn(async () => { console.log('begun'); for (;;); });`;
  const command = spawn(process.execPath, ['--input-type=module', '-e', code], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(command.stdout, 'data');
  return command;
}

const setLockTime = (s: number) => utimesSync(lockFile, s, s);

test('a lock lasts while its command is busy, ends when the command is killed, and is released only by its owner', async () => {
  const { inTurn } = await import(pathToFileURL(turnModule).href);
  const busyCommand = await startBusyCommand();
  const now = Date.now() / 1000;
  setLockTime(now - 10);
  let isKilled = false;
  setTimeout(() => {
    isKilled = true;
    busyCommand.kill('SIGKILL');
    setLockTime(now + 25); // by its modification time, the lock would last for almost another minute
  }, 1000);
  await inTurn(async () => {
    expect(isKilled).toBe(true);
    rmSync(lockFile);
    writeFileSync(lockFile, 'of another');
  });
  expect(Date.now() / 1000 - now).toBeLessThan(50);
  expect(existsSync(lockFile)).toBe(true);
});
