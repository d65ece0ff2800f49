import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import {
  type AnnouncementSpec,
  announcementPhase,
  buildAnnouncement,
  isAnnouncementEligible,
} from '../../app/src/traffic/boarding/announcement-text';
import { type BoardingNotice, boardingNotices } from '../../app/src/traffic/boarding/notices';
import { readPcm } from '../speech/pcm';
import { WAVE } from '../speech/synthesiser';
import { boardRowsAt } from '../world/responses/board';
import { announcementAudio } from '../world/responses/voice';
import { dateAt } from '../world/taipei';

/** The time is divided into turns, each long enough for one call. Turn 0 began in 1970. */
export const TURN_S = 36;
export const VOICE_AFTER_S = 2.8; // the chime has nearly ended
/** Number of turns that are planned before the first requested one, and that are kept after the latest one. */
const REMEMBERED_TURNS = 12;

export type Call = {
  turn: number;
  notice: BoardingNotice;
  spec: AnnouncementSpec;
  /** Returns the spoken call at the synthesiser's sample rate. It is synthesised at the first request. */
  voice(): Promise<Float32Array>;
};

export const turnAt = (seconds: number): number => Math.floor(seconds / TURN_S);

/**
 * Creates the order of an airport's boarding calls. A flight is called in the first free turn after its boarding
 * begins, and again at its last call.
 */
export function createCallOrder(airport: string) {
  const calls = new Map<number, Call | undefined>();
  /** Calls that were made already, or that were due before anyone listened. */
  let done = new Set<string>();
  let last = -Infinity;
  let work: Promise<unknown> = Promise.resolve();

  function dueAt(turn: number): Map<string, BoardingNotice> {
    const seconds = turn * TURN_S;
    const notices = boardingNotices(boardRowsAt(airport, dateAt(seconds), seconds), seconds);
    const eligible = notices.filter(isAnnouncementEligible);
    return new Map(eligible.map((notice) => [`${notice.key}|${announcementPhase(notice)}`, notice]));
  }

  async function planUpTo(turn: number): Promise<void> {
    if (calls.has(turn)) return;
    if (turn <= last || turn > last + REMEMBERED_TURNS) {
      calls.clear();
      last = turn - REMEMBERED_TURNS;
      done = new Set(dueAt(last).keys());
    }
    while (last < turn) {
      await yieldToEventLoop();
      const due = dueAt(++last);
      const [key, notice] = [...due].find(([one]) => !done.has(one)) ?? [];
      done = new Set([...due.keys()].filter((one) => done.has(one) || one === key));
      calls.set(last, notice && newCall(last, notice));
      calls.delete(last - REMEMBERED_TURNS);
    }
  }

  return function callOf(turn: number): Promise<Call | undefined> {
    const call = work.then(() => planUpTo(turn)).then(() => calls.get(turn));
    work = call.catch(() => undefined); // the caller gets the error, the next call starts normally
    return call;
  };
}

function newCall(turn: number, notice: BoardingNotice): Call {
  const { spec } = buildAnnouncement(notice);
  let voice: Promise<Float32Array> | undefined;
  async function speak(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    return samples.subarray(0, (TURN_S - VOICE_AFTER_S) * WAVE.rateHz);
  }
  return { turn, notice, spec, voice: () => (voice ??= speak()) };
}
