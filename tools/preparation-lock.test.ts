/*
 * Copies the lock module into a temporary folder, because the module derives the path of its lock
 * file from its own location. A child process and the test then compete for the same lock there,
 * while the test sets the file's time by hand.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test } from 'vitest';

const root = mkdtempSync(join(tmpdir(), 'quillbay-lock-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));
const lockModule = join(root, 'tools/preparation-lock.mjs');
cpSync(join(import.meta.dirname, 'preparation-lock.mjs'), lockModule);
const lockFile = join(root, 'build/preparation-lock');

/** Starts a command that holds the lock and is too busy to update its file. */
async function startBusyCommand() {
  // The endless loop blocks the event loop, so the module's update timer cannot fire.
  const code = `import { withPreparationLock } from ${JSON.stringify(pathToFileURL(lockModule).href)};
    await withPreparationLock(async () => { console.log('begun'); for (;;); });`;
  const command = spawn(process.execPath, ['--input-type=module', '-e', code], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(command.stdout, 'data');
  return command;
}

const setLockTime = (s: number) => utimesSync(lockFile, s, s);

test('a lock lasts while its command is busy, ends when the command is killed, and is released only by its owner', async () => {
  const { withPreparationLock } = await import(pathToFileURL(lockModule).href);
  const busyCommand = await startBusyCommand();
  const now = Date.now() / 1000;
  // Ten seconds is less than the 30 that make a lock stale.
  setLockTime(now - 10);
  let isKilled = false;
  setTimeout(() => {
    isKilled = true;
    busyCommand.kill('SIGKILL');
    // the time is in the future, so that only the killed process shows that the lock is no longer in use
    setLockTime(now + 25);
  }, 1000);
  await withPreparationLock(async () => {
    expect(isKilled).toBe(true);
    // The lock's descriptor is still open, so the new file gets a different inode.
    rmSync(lockFile);
    writeFileSync(lockFile, 'of another');
  });
  // By its time alone, the file would become stale only at `now + 55`.
  expect(Date.now() / 1000 - now).toBeLessThan(50);
  expect(existsSync(lockFile)).toBe(true);
});
