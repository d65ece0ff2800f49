// Runs before any package is installed, so it must be plain JavaScript and can import only Node's own modules.
import {
  closeSync,
  fstatSync,
  futimesSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/**
 * Lock file. It names the process that owns the lock. The owner also updates the file's modification time, because
 * processes in other containers cannot check whether the owner still runs.
 */
const LOCK_FILE = resolve(import.meta.dirname, '../build/preparation-lock');
// Windows and its Linux subsystem have the same host name, but separate processes
const SYSTEM_NAME = `${process.platform} ${hostname()}`;
const UPDATE_MS = 1000;
const STALE_AFTER_MS = 30_000; // long enough for a busy process, which updates the file late
const RETRY_MS = 200;
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/**
 * Runs `work` while no other command installs packages, makes data or builds pages. Two commands at the same time would
 * do everything twice, or delete each other's files.
 */
export async function withPreparationLock(work) {
  const lock = await acquireLock();
  // Updates the file's time, and not its content, because that also works on a full disk.
  const updateTimer = setInterval(() => futimesSync(lock, new Date(), new Date()), UPDATE_MS);
  const releaseLock = () => {
    const isOwn = statSync(LOCK_FILE, { throwIfNoEntry: false })?.ino === fstatSync(lock).ino;
    closeSync(lock);
    if (isOwn) rmSync(LOCK_FILE, { force: true });
  };
  const endProcess = () => process.exit(1); // a signal alone would end the process without the "exit" event
  process.once('exit', releaseLock);
  for (const signal of SIGNALS) process.once(signal, endProcess);
  try {
    return await work();
  } finally {
    for (const signal of SIGNALS) process.off(signal, endProcess);
    process.off('exit', releaseLock);
    clearInterval(updateTimer);
    releaseLock();
  }
}

async function acquireLock() {
  mkdirSync(resolve(LOCK_FILE, '..'), { recursive: true });
  let hasReportedWait = false;
  for (;;) {
    try {
      const lock = openSync(LOCK_FILE, 'wx');
      writeOwner(lock);
      return lock;
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    if (isStale()) {
      rmSync(LOCK_FILE, { force: true });
      continue;
    }
    if (!hasReportedWait) console.error('Another command is preparing Quillbay. Waiting until it has finished …');
    hasReportedWait = true;
    await wait(RETRY_MS);
  }
}

function writeOwner(lock) {
  try {
    writeSync(lock, `${SYSTEM_NAME} ${process.pid}`);
  } catch {
    // The disk is full. The file's modification time still shows that the lock is in use.
  }
}

function isStale() {
  const updatedAt = statSync(LOCK_FILE, { throwIfNoEntry: false })?.mtimeMs;
  if (!updatedAt) return false; // the lock was just released
  return Math.abs(Date.now() - updatedAt) > STALE_AFTER_MS || isOwnerGone();
}

function isOwnerGone() {
  try {
    const [, system, pid] = /^(.*) (\d+)$/.exec(readFileSync(LOCK_FILE, 'utf8')) ?? [];
    return system === SYSTEM_NAME && !process.kill(Number(pid), 0);
  } catch (error) {
    return error.code === 'ESRCH'; // with any other error the process exists, but belongs to another user
  }
}
