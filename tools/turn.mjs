// Also runs before anything is installed, so it is plain JavaScript and needs nothing but Node.
import { closeSync, futimesSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Whoever has the turn touches it every second. One that nobody touches is left over from a command that was killed. */
const TURN = resolve(import.meta.dirname, '../build/turn');
const TOUCH_MS = 1000;
const LEFT_OVER_MS = 5000;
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
  const free = () => rmSync(TURN, { force: true });
  const end = () => process.exit(1); // a signal alone would end it without "exit"
  process.once('exit', free);
  for (const signal of SIGNALS) process.once(signal, end);
  try {
    return await work();
  } finally {
    for (const signal of SIGNALS) process.off(signal, end);
    process.off('exit', free);
    clearInterval(touching);
    closeSync(turn);
    free();
  }
}

async function takeTurn() {
  mkdirSync(resolve(TURN, '..'), { recursive: true });
  for (let isTold = false; ; isTold = true) {
    try {
      return openSync(TURN, 'wx');
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    if (!isTold) console.error('Another command prepares Quillbay: waiting until it is done …');
    await wait(LOOK_MS);
    const touched = statSync(TURN, { throwIfNoEntry: false })?.mtimeMs;
    if (touched && Math.abs(Date.now() - touched) > LEFT_OVER_MS) rmSync(TURN, { force: true });
  }
}
