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

/** Length of a time slot. Each slot has at most one boarding call. Slot 0 began in 1970. */
export const SLOT_S = 36;
export const VOICE_AFTER_S = 2.8; // the voice begins this long after the chime's start, when the chime has nearly faded
/**
 * The plan begins this many slots before the first requested one, because a call that is due in one slot may have to
 * wait for a later one that is free. Planned calls are kept for as many slots.
 */
const REMEMBERED_SLOTS = 12;

export type Call = {
  slot: number;
  notice: BoardingNotice;
  spec: AnnouncementSpec;
  /** Returns the spoken call as samples, at the speech synthesiser's sample rate. The first request creates them. */
  voice(): Promise<Float32Array>;
};

export const slotAt = (seconds: number): number => Math.floor(seconds / SLOT_S);

/**
 * Returns a function that finds the boarding call in a time slot. Each flight is called twice: in the first free slot
 * after its boarding begins, and again as a last call.
 */
export function createCallPlan(airport: string) {
  const callBySlot = new Map<number, Call | undefined>();
  /**
   * Keys of calls that need no announcement any more: they were already made, or they were due before the stream began.
   */
  let announcedKeys = new Set<string>();
  let lastPlannedSlot = -Infinity;
  let planning: Promise<unknown> = Promise.resolve();

  function findDueCalls(slot: number): Map<string, BoardingNotice> {
    const seconds = slot * SLOT_S;
    const notices = boardingNotices(boardRowsAt(airport, dateAt(seconds), seconds), seconds);
    const eligible = notices.filter(isAnnouncementEligible);
    return new Map(eligible.map((notice) => [`${notice.key}|${announcementPhase(notice)}`, notice]));
  }

  async function planSlotsUpTo(slot: number): Promise<void> {
    if (callBySlot.has(slot)) return;
    const isFarFromPlan = slot <= lastPlannedSlot || slot > lastPlannedSlot + REMEMBERED_SLOTS;
    if (isFarFromPlan) restartPlanAfter(slot - REMEMBERED_SLOTS);
    while (lastPlannedSlot < slot) {
      await yieldToEventLoop();
      lastPlannedSlot++;
      callBySlot.set(lastPlannedSlot, chooseCall(lastPlannedSlot));
      callBySlot.delete(lastPlannedSlot - REMEMBERED_SLOTS);
    }
  }

  /** Deletes all planned calls, and begins a new plan after `slot`. Calls that were due in `slot` are left out. */
  function restartPlanAfter(slot: number): void {
    callBySlot.clear();
    lastPlannedSlot = slot;
    announcedKeys = new Set(findDueCalls(slot).keys());
  }

  /** Chooses the call for a slot: the first due call that has not been announced yet. Marks it as announced. */
  function chooseCall(slot: number): Call | undefined {
    const dueCalls = findDueCalls(slot);
    const [newKey, notice] = [...dueCalls].find(([key]) => !announcedKeys.has(key)) ?? [];
    announcedKeys = new Set([...dueCalls.keys()].filter((key) => key === newKey || announcedKeys.has(key)));
    return notice && createCall(slot, notice);
  }

  return function getCall(slot: number): Promise<Call | undefined> {
    const call = planning.then(() => planSlotsUpTo(slot)).then(() => callBySlot.get(slot));
    planning = call.catch(() => undefined); // an error is reported to this caller only, and does not stop the next call
    return call;
  };
}

function createCall(slot: number, notice: BoardingNotice): Call {
  const { spec } = buildAnnouncement(notice);
  let voice: Promise<Float32Array> | undefined;
  async function speak(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    return samples.subarray(0, (SLOT_S - VOICE_AFTER_S) * WAVE.rateHz);
  }
  return { slot, notice, spec, voice: () => (voice ??= speak()) };
}
