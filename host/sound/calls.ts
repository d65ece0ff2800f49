import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import {
  type AnnouncementSpec,
  announcementPhase,
  buildAnnouncement,
  isAnnouncementEligible,
} from '../../app/src/traffic/boarding/announcement-text';
import { type BoardingNotice, boardingNotices } from '../../app/src/traffic/boarding/notices';
import { once } from '../../data/lib/once';
import { readPcm } from '../speech/pcm';
import { WAVE } from '../speech/synthesiser';
import { boardRowsAt } from '../world/responses/board';
import { announcementAudio } from '../world/responses/voice';
import { dateAt } from '../world/taipei';

/**
 * Time is divided into slots of this length, and each slot has at most one boarding call. Slots are numbered from 1970.
 */
export const SLOT_S = 36;
export const VOICE_AFTER_S = 2.8; // the voice begins this long after the chime's start, when the chime has nearly faded
/**
 * A boarding call may have to wait some slots until one is free. So to know the call of a slot, the plan must begin
 * this many slots earlier. Planned calls are also kept for this many slots.
 */
const REMEMBERED_SLOTS = 12;

export type Call = {
  slot: number;
  notice: BoardingNotice;
  spec: AnnouncementSpec;
  /** Returns the spoken call at the speech synthesiser's sample rate. It is created when it is first needed. */
  voiceSamples(): Promise<Float32Array>;
};

/** Each flight has two calls: one for boarding, and a last one. */
const callKeyOf = (notice: BoardingNotice): string => `${notice.key}|${announcementPhase(notice)}`;

export const slotAt = (seconds: number): number => Math.floor(seconds / SLOT_S);

/**
 * Returns a function that finds the boarding call in a time slot. Each flight is called twice: in the first free slot
 * after its boarding begins, and again as a last call.
 */
export function createCallPlan(airport: string) {
  const callBySlot = new Map<number, Call | undefined>();
  /** Keys of the calls that are due, but are not needed any more: they were made, or were due before the plan began. */
  let finishedKeys = new Set<string>();
  let lastPlannedSlot = -Infinity;
  let latestRequest: Promise<unknown> = Promise.resolve();

  /** Returns the flights that have to be called at the beginning of a slot, by the keys of their calls. */
  function findDueNotices(slot: number): Map<string, BoardingNotice> {
    const seconds = slot * SLOT_S;
    const notices = boardingNotices(boardRowsAt(airport, dateAt(seconds), seconds), seconds);
    return new Map(notices.filter(isAnnouncementEligible).map((notice) => [callKeyOf(notice), notice]));
  }

  async function planSlotsUpTo(slot: number): Promise<void> {
    if (callBySlot.has(slot)) return;
    const canContinue = slot > lastPlannedSlot && slot <= lastPlannedSlot + REMEMBERED_SLOTS;
    if (!canContinue) restartPlanAfter(slot - REMEMBERED_SLOTS);
    while (lastPlannedSlot < slot) {
      await yieldToEventLoop();
      lastPlannedSlot++;
      callBySlot.set(lastPlannedSlot, planCall(lastPlannedSlot));
      callBySlot.delete(lastPlannedSlot - REMEMBERED_SLOTS);
    }
  }

  /** Deletes all planned calls, and begins a new plan after `slot`. Calls that were due in `slot` are left out. */
  function restartPlanAfter(slot: number): void {
    callBySlot.clear();
    lastPlannedSlot = slot;
    finishedKeys = new Set(findDueNotices(slot).keys());
  }

  /** Creates the call for a slot: the first one that is due and not finished, if any. It then counts as finished. */
  function planCall(slot: number): Call | undefined {
    const dueNotices = findDueNotices(slot);
    for (const key of finishedKeys) if (!dueNotices.has(key)) finishedKeys.delete(key);
    for (const [key, notice] of dueNotices) {
      if (finishedKeys.has(key)) continue;
      finishedKeys.add(key);
      return createCall(slot, notice);
    }
    return undefined;
  }

  async function planAndGetCall(slot: number): Promise<Call | undefined> {
    await planSlotsUpTo(slot);
    return callBySlot.get(slot);
  }

  /** Requests are handled one after the other, because they all continue the same plan. */
  return function getCall(slot: number): Promise<Call | undefined> {
    const request = latestRequest.then(() => planAndGetCall(slot));
    latestRequest = request.catch(() => undefined); // an error only concerns this request, and later ones still work
    return request;
  };
}

function createCall(slot: number, notice: BoardingNotice): Call {
  const { spec } = buildAnnouncement(notice);
  async function createVoice(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    const maxLengthS = SLOT_S - VOICE_AFTER_S;
    return samples.subarray(0, maxLengthS * WAVE.rateHz);
  }
  return { slot, notice, spec, voiceSamples: once(createVoice) };
}
