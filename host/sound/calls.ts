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
export const VOICE_DELAY_S = 2.8; // from the start of the chime until the voice begins, when the chime has nearly faded
/**
 * A boarding call may have to wait some slots until one is free. So to know the call of a slot, the plan must begin
 * this many slots earlier.
 */
const WARM_UP_SLOTS = 12;
const REMEMBERED_SLOTS = 12; // planned calls are kept for this many slots

export type BoardingCall = {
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
  const callBySlot = new Map<number, BoardingCall | undefined>();
  /**
   * Keys of the calls that were already made, as long as their flights are boarding, so that none is made twice. Calls
   * from before the plan began count as made.
   */
  let announcedKeys = new Set<string>();
  let lastPlannedSlot = -Infinity;
  let latestRequest: Promise<unknown> = Promise.resolve();

  /** Returns the flights that have to be called at the beginning of a slot, by the keys of their calls. */
  function findDueNotices(slot: number): Map<string, BoardingNotice> {
    const slotStart = slot * SLOT_S;
    const boardRows = boardRowsAt(airport, dateAt(slotStart), slotStart);
    const notices = boardingNotices(boardRows, slotStart).filter(isAnnouncementEligible);
    return new Map(notices.map((notice) => [callKeyOf(notice), notice]));
  }

  async function planSlotsUpTo(slot: number): Promise<void> {
    if (callBySlot.has(slot)) return;
    const missingSlots = slot - lastPlannedSlot;
    const continuesPlan = missingSlots > 0 && missingSlots <= WARM_UP_SLOTS;
    if (!continuesPlan) restartPlanAfter(slot - WARM_UP_SLOTS);
    while (lastPlannedSlot < slot) {
      await yieldToEventLoop();
      lastPlannedSlot++;
      callBySlot.set(lastPlannedSlot, planCall(lastPlannedSlot));
      callBySlot.delete(lastPlannedSlot - REMEMBERED_SLOTS);
    }
  }

  /** Deletes all planned calls, and begins a new plan after `slot`. Calls that were due in `slot` count as made. */
  function restartPlanAfter(slot: number): void {
    callBySlot.clear();
    lastPlannedSlot = slot;
    announcedKeys = new Set(findDueNotices(slot).keys());
  }

  /** Returns the boarding call for a slot: the first one that is due and was not made yet, if any. */
  function planCall(slot: number): BoardingCall | undefined {
    const dueNotices = findDueNotices(slot);
    forgetCallsExcept(dueNotices);
    for (const [key, notice] of dueNotices) {
      if (announcedKeys.has(key)) continue;
      announcedKeys.add(key);
      return createCall(slot, notice);
    }
    return undefined;
  }

  function forgetCallsExcept(dueNotices: ReadonlyMap<string, BoardingNotice>): void {
    for (const key of announcedKeys) if (!dueNotices.has(key)) announcedKeys.delete(key);
  }

  async function planAndGetCall(slot: number): Promise<BoardingCall | undefined> {
    await planSlotsUpTo(slot);
    return callBySlot.get(slot);
  }

  /** Requests are handled one after the other, because they all continue the same plan. */
  return function getCall(slot: number): Promise<BoardingCall | undefined> {
    const request = latestRequest.then(() => planAndGetCall(slot));
    latestRequest = request.catch(() => undefined); // an error only concerns this request, and later ones still work
    return request;
  };
}

function createCall(slot: number, notice: BoardingNotice): BoardingCall {
  const { spec } = buildAnnouncement(notice);
  async function createVoice(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    const maxLengthS = SLOT_S - VOICE_DELAY_S;
    return samples.subarray(0, maxLengthS * WAVE.rateHz);
  }
  return { slot, notice, spec, voiceSamples: once(createVoice) };
}
