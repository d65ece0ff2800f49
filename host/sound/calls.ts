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
export const TIME_SLOT_S = 36;
export const VOICE_DELAY_S = 2.8; // from the start of the chime until the voice begins, when the chime has nearly faded
/**
 * A boarding call is postponed if there is another one in its slot. To include the postponed calls, the plan begins
 * this many slots before the first one that is requested.
 */
const WARM_UP_SLOTS = 12;
const REMEMBERED_SLOTS = 12; // planned calls are kept for this many slots

export type BoardingCall = {
  timeSlot: number;
  notice: BoardingNotice;
  spec: AnnouncementSpec;
  /** Returns the spoken call at the speech synthesiser's sample rate. It is created when it is first needed. */
  voiceSamples(): Promise<Float32Array>;
};

/** Each flight has two calls: one for boarding, and a last one. */
const callKeyOf = (notice: BoardingNotice): string => `${notice.key}|${announcementPhase(notice)}`;

export const timeSlotAt = (seconds: number): number => Math.floor(seconds / TIME_SLOT_S);

/**
 * Returns a function that finds the boarding call in a time slot. Each flight is called twice: in the first free slot
 * after its boarding begins, and again as a last call.
 */
export function createBoardingCallLookup(airport: string) {
  const callBySlot = new Map<number, BoardingCall | undefined>();
  /**
   * Keys of the calls that were already made, as long as their flights are boarding, so that none is made twice. Calls
   * from before the plan began count as made.
   */
  let madeCallKeys = new Set<string>();
  let lastPlannedSlot = -Infinity;
  let latestRequest: Promise<unknown> = Promise.resolve();

  /** Returns the boarding notices that need a call when a slot begins, by the keys of these calls. */
  function findDueNotices(timeSlot: number): Map<string, BoardingNotice> {
    const slotStart = timeSlot * TIME_SLOT_S;
    const boardRows = boardRowsAt(airport, dateAt(slotStart), slotStart);
    const notices = boardingNotices(boardRows, slotStart).filter(isAnnouncementEligible);
    return new Map(notices.map((notice) => [callKeyOf(notice), notice]));
  }

  async function planSlotsUpTo(timeSlot: number): Promise<void> {
    if (callBySlot.has(timeSlot)) return;
    const missingSlots = timeSlot - lastPlannedSlot;
    const continuesPlan = missingSlots > 0 && missingSlots <= WARM_UP_SLOTS;
    if (!continuesPlan) restartPlanAfter(timeSlot - WARM_UP_SLOTS);
    while (lastPlannedSlot < timeSlot) {
      await yieldToEventLoop();
      lastPlannedSlot++;
      callBySlot.set(lastPlannedSlot, planCall(lastPlannedSlot));
      callBySlot.delete(lastPlannedSlot - REMEMBERED_SLOTS);
    }
  }

  /**
   * Deletes all planned calls, and begins a new plan after `timeSlot`. Calls that were due in `timeSlot` count as made.
   */
  function restartPlanAfter(timeSlot: number): void {
    callBySlot.clear();
    lastPlannedSlot = timeSlot;
    madeCallKeys = new Set(findDueNotices(timeSlot).keys());
  }

  /** Returns the boarding call to make in a time slot: the first one that is due and was not made yet, if any. */
  function planCall(timeSlot: number): BoardingCall | undefined {
    const dueNotices = findDueNotices(timeSlot);
    forgetMadeCallsExcept(dueNotices);
    for (const [key, notice] of dueNotices) {
      if (madeCallKeys.has(key)) continue;
      madeCallKeys.add(key);
      return createCall(timeSlot, notice);
    }
    return undefined;
  }

  function forgetMadeCallsExcept(dueNotices: ReadonlyMap<string, BoardingNotice>): void {
    for (const key of madeCallKeys) if (!dueNotices.has(key)) madeCallKeys.delete(key);
  }

  async function planAndGetCall(timeSlot: number): Promise<BoardingCall | undefined> {
    await planSlotsUpTo(timeSlot);
    return callBySlot.get(timeSlot);
  }

  /** Requests are handled one after the other, because they all continue the same plan. */
  return function getCall(timeSlot: number): Promise<BoardingCall | undefined> {
    const request = latestRequest.then(() => planAndGetCall(timeSlot));
    latestRequest = request.catch(() => undefined); // an error only concerns this request, and later ones still work
    return request;
  };
}

function createCall(timeSlot: number, notice: BoardingNotice): BoardingCall {
  const { spec } = buildAnnouncement(notice);
  async function createVoice(): Promise<Float32Array> {
    const wave = await announcementAudio(spec);
    const samples = await readPcm(wave?.subarray(WAVE.headerBytes) ?? new Uint8Array());
    const maxLengthS = TIME_SLOT_S - VOICE_DELAY_S;
    return samples.subarray(0, maxLengthS * WAVE.rateHz);
  }
  return { timeSlot, notice, spec, voiceSamples: once(createVoice) };
}
