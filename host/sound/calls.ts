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

/** Boarding calls are made in turns. Each turn is long enough for one call. Turn 0 began in 1970. */
export const TURN_S = 36;
export const VOICE_AFTER_S = 2.8; // the voice begins this long after the chime, which has nearly ended then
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
 * Returns a function that finds the boarding call of a turn. A flight is called in the first free turn after its
 * boarding begins, and again at its last call.
 */
export function createCallPlan(airport: string) {
  const calls = new Map<number, Call | undefined>();
  /** Calls that were made already, or that were due before anyone listened to the stream. */
  let madeCalls = new Set<string>();
  let lastTurn = -Infinity;
  let planning: Promise<unknown> = Promise.resolve();

  function findDueCalls(turn: number): Map<string, BoardingNotice> {
    const seconds = turn * TURN_S;
    const notices = boardingNotices(boardRowsAt(airport, dateAt(seconds), seconds), seconds);
    const eligible = notices.filter(isAnnouncementEligible);
    return new Map(eligible.map((notice) => [`${notice.key}|${announcementPhase(notice)}`, notice]));
  }

  async function planUpTo(turn: number): Promise<void> {
    if (calls.has(turn)) return;
    if (turn <= lastTurn || turn > lastTurn + REMEMBERED_TURNS) {
      calls.clear();
      lastTurn = turn - REMEMBERED_TURNS;
      madeCalls = new Set(findDueCalls(lastTurn).keys());
    }
    while (lastTurn < turn) {
      await yieldToEventLoop();
      const due = findDueCalls(++lastTurn);
      const [newKey, notice] = [...due].find(([callKey]) => !madeCalls.has(callKey)) ?? [];
      const isMade = (callKey: string) => madeCalls.has(callKey) || callKey === newKey;
      madeCalls = new Set([...due.keys()].filter(isMade));
      calls.set(lastTurn, notice && createCall(lastTurn, notice));
      calls.delete(lastTurn - REMEMBERED_TURNS);
    }
  }

  return function getCall(turn: number): Promise<Call | undefined> {
    const call = planning.then(() => planUpTo(turn)).then(() => calls.get(turn));
    planning = call.catch(() => undefined); // the caller gets the error, the next call starts normally
    return call;
  };
}

function createCall(turn: number, notice: BoardingNotice): Call {
  const { spec } = buildAnnouncement(notice);
  let voice: Promise<Float32Array> | undefined;
  async function speak(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    return samples.subarray(0, (TURN_S - VOICE_AFTER_S) * WAVE.rateHz);
  }
  return { turn, notice, spec, voice: () => (voice ??= speak()) };
}
