import { FIX_AGE_MS, type GeoPoint } from '../../core/geo-frame';
import { haversineMeters } from '../../flights/geo-helpers';
import { createEvidence, isGuidanceFix, progressThresholds } from '../../journeys/guidance/progress-detector';
import { lengthOf, projectOntoTrack } from '../../journeys/guidance/riding-evidence';
import type { PositionFix } from '../../runtime/location/device-location';

/** Finds the traveller again after what nobody saw happen, in a tunnel or with the phone put away. */

const ON_FOOT_MPS = { least: 0.5, most: 2.5 };
const WALKED_M = 15; // farther than the place of a standing phone wanders
/** So far along its line nobody is still waiting for a ride, nor, farther, standing beside the awaited one's. */
const UNDER_WAY_M = { likely: 100, moving: 250, doubtful: 1000 };
/** One may walk off along the line. */
export const NEAR_END_M = 250;
const BACKWARDS_M = 25;
const FORWARDS_M = 50;
const GAP_MS = 30_000;
const END_SLACK_MS = 60_000; // trains run early, and timetables count whole minutes

/** `line` leads from stop to stop, and the vehicle keeps within `besideM` of it. */
export type RideAhead = { ride: number; from: GeoPoint; to: GeoPoint; line: readonly GeoPoint[]; besideM: number };

/** Before a ride, on its vehicle, or at its end. `share` is the part of it that lay behind `at`, in epoch ms. */
export type Whereabouts = { ride: number; stage: 'before' | 'on' | 'after'; share: number; at: number };

export type Belief = {
  /** Changes with every step of the guidance. */
  key: string;
  /** From the awaited ride on, or from the one after the current. */
  rides: readonly RideAhead[];
  awaitsFirst: boolean;
  /** Somebody on the way to the first station may live above the line, and only a moving one counts. */
  hasSetOut: boolean;
  /** The traveller is also on the line of the ride before, which only moving along the next one tells apart. */
  isOnLineBefore?: boolean;
};

const isAt = (stop: GeoPoint, { coords }: PositionFix): boolean =>
  haversineMeters(stop, coords) + coords.accuracy <= progressThresholds.arrivalRadius;

/** `isSure`: so far that several such fixes decide it. */
type Place = Whereabouts & { metres: number; isSure: boolean };

/** None where the guidance already has it right, and where nothing fits. */
function locate({ rides, awaitsFirst, hasSetOut }: Belief, fix: PositionFix, isOnFoot: boolean): Place | null {
  for (const [index, { ride, from, to, line, besideM }] of rides.entries()) {
    const isAwaited = awaitsFirst && index === 0;
    const at = fix.timestamp;
    const atStop = { ride, at, metres: 0, isSure: true };
    if (hasSetOut && isOnFoot && isAt(from, fix)) return isAwaited ? null : { ...atStop, stage: 'before', share: 0 };
    if (hasSetOut && isOnFoot && isAt(to, fix)) return { ...atStop, stage: 'after', share: 1 };
    const place = projectOntoTrack(fix.coords, line);
    if (!place || place.distance > Math.max(besideM, fix.coords.accuracy)) continue;
    const { progress: metres } = place;
    const isDoubtful = isAwaited && (isOnFoot || !hasSetOut);
    const isSure = metres >= UNDER_WAY_M[isDoubtful ? 'doubtful' : 'moving'] && (hasSetOut || !isOnFoot);
    const isLikely = isAwaited && !isDoubtful && metres >= UNDER_WAY_M.likely;
    return isSure || isLikely ? { ride, at, stage: 'on', share: metres / lengthOf(line), metres, isSure } : null;
  }
  return null;
}

export function createWhereaboutsFinder() {
  const agreeing = createEvidence<{ time: number; metres: number }>(progressThresholds.walkDwell);
  const settingOff = createEvidence<{ time: number; metres: number }>(0);
  const offTheTrain = createEvidence<{ time: number }>(progressThresholds.walkDwell);
  const walkingOff = createEvidence<GeoPoint & { time: number }>(progressThresholds.walkDwell);
  const longOff = createEvidence<{ time: number }>(progressThresholds.platformDwell);
  let key = '';
  let last: PositionFix | undefined;
  let mps = 0;
  let likely: Whereabouts | null = null;
  /** The latest time without positions, epoch ms. */
  let gap = { from: 0, to: 0 };

  function note(fix: PositionFix): void {
    if (fix === last) return;
    const since = last?.timestamp ?? 0;
    const seconds = (fix.timestamp - since) / 1000;
    if (seconds * 1000 > GAP_MS) gap = { from: since, to: fix.timestamp };
    mps = fix.coords.speed ?? (last ? haversineMeters(last.coords, fix.coords) / Math.max(1, seconds) : 0);
    last = fix;
  }

  function clear(): void {
    for (const row of [agreeing, settingOff, offTheTrain, walkingOff, longOff]) row.clear();
    likely = null;
  }

  /**
   * On a ride that has most likely begun: what to believe when no more good positions come. It is told once, and only
   * in the step of the guidance in which it was seen.
   */
  function takeLikely(belief: string): Whereabouts | null {
    const place = key.startsWith(`${belief},`) ? likely : null;
    likely = null;
    return place;
  }

  return {
    takeLikely,

    /** The place, once several fixes in a row agree on it. */
    find(belief: Belief, fix: PositionFix): Whereabouts | null {
      if (!isGuidanceFix(fix, Date.now()))
        return last && Date.now() - last.timestamp > FIX_AGE_MS.most ? takeLikely(belief.key) : null;
      note(fix);
      const place = locate(belief, fix, mps < ON_FOOT_MPS.most);
      const next = place ? [belief.key, place.ride, place.stage].join() : '';
      if (next !== key) for (const row of [agreeing, settingOff]) row.clear();
      key = next;
      const sample = { time: fix.timestamp, metres: place?.metres ?? 0 };
      const first = agreeing.feed(place !== null, sample);
      likely = settingOff.feed(place?.stage === 'on', sample) ? place : null;
      const leastM = belief.isOnLineBefore ? FORWARDS_M : -BACKWARDS_M;
      return place?.isSure && first && place.metres - first.metres >= leastM ? place : null;
    },

    /**
     * Whether the ride is over: the traveller walks, or is on foot for longer than a train stands, at its end or off its
     * line. Where nobody saw the end, to stand there is enough.
     */
    hasLeft(ride: { to: GeoPoint; endsAt: number; isOnLine: boolean }, fix: PositionFix): boolean {
      if (!isGuidanceFix(fix, Date.now())) return false;
      note(fix);
      const { to, endsAt, isOnLine } = ride;
      const { coords, timestamp: time } = fix;
      const endedUnseen = gap.from <= endsAt + END_SLACK_MS && gap.to >= endsAt - END_SLACK_MS;
      const isAtEnd = !isOnLine || haversineMeters(to, coords) <= NEAR_END_M;
      const isOff = mps < ON_FOOT_MPS.most && isAtEnd && time >= endsAt - END_SLACK_MS;
      const { latitude, longitude } = coords;
      const start = walkingOff.feed(isOff && mps >= ON_FOOT_MPS.least, { latitude, longitude, time });
      const hasWalked = start !== undefined && haversineMeters(start, coords) >= WALKED_M;
      const isOffAfterGap = offTheTrain.feed(isOff && endedUnseen, { time }) !== undefined;
      return longOff.feed(isOff, { time }) !== undefined || isOffAfterGap || hasWalked;
    },

    clear,
  };
}
