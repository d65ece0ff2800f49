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
 * Lock file. It names the process that owns the lock, which also updates the file's modification time: processes in
 * other containers cannot check whether the owner still runs.
 */
const TURN = resolve(import.meta.dirname, '../build/turn');
// Windows and its Linux subsystem have the same host name, but separate processes
const SYSTEM = `${process.platform} ${hostname()}`;
const TOUCH_MS = 1000;
const LEFT_OVER_MS = 30_000; // long enough for a busy process, which updates the file late
const LOOK_MS = 200;
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/**
 * Runs `work` while no other command installs packages, makes data or builds pages. At the same time, two commands
 * would do everything twice, or delete each other's files.
 * @template Result
 * @param {() => Promise<Result>} work
 */
export async function inTurn(work) {
  const turn = await takeTurn();
  const touching = setInterval(() => futimesSync(turn, new Date(), new Date()), TOUCH_MS); // also works on a full disk
  const free = () => {
    const isOwn = statSync(TURN, { throwIfNoEntry: false })?.ino === fstatSync(turn).ino;
    closeSync(turn);
    if (isOwn) rmSync(TURN, { force: true });
  };
  const end = () => process.exit(1); // a signal alone would end the process without the "exit" event
  process.once('exit', free);
  for (const signal of SIGNALS) process.once(signal, end);
  try {
    return await work();
  } finally {
    for (const signal of SIGNALS) process.off(signal, end);
    process.off('exit', free);
    clearInterval(touching);
    free();
  }
}

async function takeTurn() {
  mkdirSync(resolve(TURN, '..'), { recursive: true });
  for (let isTold = false; ; ) {
    try {
      const turn = openSync(TURN, 'wx');
      nameOwner(turn);
      return turn;
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    if (isLeftOver()) {
      rmSync(TURN, { force: true });
      continue;
    }
    if (!isTold) console.error('Another command prepares Quillbay: waiting until it is done …');
    isTold = true;
    await wait(LOOK_MS);
  }
}

function nameOwner(turn) {
  try {
    writeSync(turn, `${SYSTEM} ${process.pid}`);
  } catch {
    // The disk is full. The file's modification time still shows that the lock is in use.
  }
}

function isLeftOver() {
  const touched = statSync(TURN, { throwIfNoEntry: false })?.mtimeMs;
  if (!touched) return false; // the lock was just released
  return Math.abs(Date.now() - touched) > LEFT_OVER_MS || isOwnerGone();
}

function isOwnerGone() {
  try {
    const [, system, pid] = /^(.*) (\d+)$/.exec(readFileSync(TURN, 'utf8')) ?? [];
    return system === SYSTEM && !process.kill(Number(pid), 0);
  } catch (error) {
    return error.code === 'ESRCH'; // with any other error the process exists, but belongs to another user
  }
}
