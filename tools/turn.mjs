// Also runs before anything is installed, so it is plain JavaScript and needs nothing but Node.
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

/** Names the process that has the turn. It also touches the file: another container cannot ask whether it still runs. */
const TURN = resolve(import.meta.dirname, '../build/turn');
const SYSTEM = `${process.platform} ${hostname()}`; // Windows and its Linux share a name, but no processes
const TOUCH_MS = 1000;
const LEFT_OVER_MS = 30_000; // a busy process touches it late
const LOOK_MS = 200;
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/**
 * Lets one command at a time install packages, make data or build pages. Two at once would do all of it twice, or take
 * away each other's.
 * @template Result
 * @param {() => Promise<Result>} work
 */
export async function inTurn(work) {
  const turn = await takeTurn();
  const touching = setInterval(() => futimesSync(turn, new Date(), new Date()), TOUCH_MS); // needs no room on the disk
  const free = () => {
    const isOwn = statSync(TURN, { throwIfNoEntry: false })?.ino === fstatSync(turn).ino;
    closeSync(turn);
    if (isOwn) rmSync(TURN, { force: true });
  };
  const end = () => process.exit(1); // a signal alone would end it without "exit"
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
    // the disk is full, and the touches must do
  }
}

function isLeftOver() {
  const touched = statSync(TURN, { throwIfNoEntry: false })?.mtimeMs;
  if (!touched) return false; // it was freed just now
  return Math.abs(Date.now() - touched) > LEFT_OVER_MS || isOwnerGone();
}

function isOwnerGone() {
  try {
    const [, system, pid] = /^(.*) (\d+)$/.exec(readFileSync(TURN, 'utf8')) ?? [];
    return system === SYSTEM && !process.kill(Number(pid), 0);
  } catch (error) {
    return error.code === 'ESRCH'; // otherwise it is another user's
  }
}
