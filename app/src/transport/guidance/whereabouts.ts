import { FIX_AGE_MS, type GeoPoint } from '../../core/geo-frame';
import { haversineMeters } from '../../flights/geo-helpers';
import { createEvidence, isGuidanceFix, progressThresholds } from '../../journeys/guidance/progress-detector';
import { lengthOf, projectOntoTrack, type TrackProjection } from '../../journeys/guidance/riding-evidence';
import type { PositionFix } from '../../runtime/location/device-location';

/** Finds the traveller again after what nobody saw happen, in a tunnel or with the phone put away. */

const ON_FOOT_MPS = { least: 0.5, usual: 1.3, most: 2.5 };
const WALKED_M = 15; // farther than the place of a standing phone wanders
/** So far along its line nobody is still waiting for a ride, nor, farther, on the way to the first one. */
const UNDER_WAY_M = { likely: 100, sure: 250, doubtful: 1000 };
const FORWARDS_M = 50; // anybody may stand beside a line, or come along it to the stop
/** Of a stop: its platforms, its entrances and the street before them. */
const AROUND_M = 250;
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
  /** Somebody on the way to the first station may live above the line. */
  hasSetOut: boolean;
  /** The traveller is also on the line of the ride before. */
  isOnLineBefore?: boolean;
};

const isBeside = ({ besideM }: RideAhead, { distance }: TrackProjection, { coords }: PositionFix): boolean =>
  distance <= Math.max(besideM, coords.accuracy);

const isAt = (stop: GeoPoint, { coords }: PositionFix): boolean =>
  haversineMeters(stop, coords) + coords.accuracy <= progressThresholds.arrivalRadius;

/** `isSure`: so far that several such fixes decide it. */
type Place = Whereabouts & { metres: number; isSure: boolean };

/** None where the guidance already has it right, and where nothing fits. */
function locate({ rides, awaitsFirst, hasSetOut }: Belief, fix: PositionFix, isOnFoot: boolean): Place | null {
  for (const [index, ahead] of rides.entries()) {
    const { ride, from, to, line } = ahead;
    const isAwaited = awaitsFirst && index === 0;
    const at = fix.timestamp;
    const atStop = { ride, at, metres: 0, isSure: true };
    if (hasSetOut && isOnFoot && isAt(from, fix)) return isAwaited ? null : { ...atStop, stage: 'before', share: 0 };
    if (hasSetOut && isOnFoot && isAt(to, fix)) return { ...atStop, stage: 'after', share: 1 };
    const place = projectOntoTrack(fix.coords, line);
    if (!place || !isBeside(ahead, place, fix)) continue;
    if (isOnFoot) return null;
    const { progress: metres } = place;
    const isSure = metres >= UNDER_WAY_M[isAwaited && !hasSetOut ? 'doubtful' : 'sure'];
    const isLikely = isAwaited && hasSetOut && metres >= UNDER_WAY_M.likely;
    return isSure || isLikely ? { ride, at, stage: 'on', share: metres / lengthOf(line), metres, isSure } : null;
  }
  return null;
}

export function createWhereaboutsFinder() {
  const agreeing = createEvidence<{ time: number; metres: number }>(progressThresholds.walkDwell);
  const settingOff = createEvidence<{ time: number; metres: number }>(0);
  const standing = createEvidence<{ time: number }>(progressThresholds.walkDwell);
  const walkingOff = createEvidence<{ time: number; metres: number }>(progressThresholds.walkDwell);
  const longOff = createEvidence<{ time: number }>(progressThresholds.platformDwell);
  let key = '';
  let last: PositionFix | undefined;
  let mps = 0;
  let likely: Whereabouts | null = null;
  /** When the latest time without positions ended, epoch ms. */
  let unseenUntil = 0;
  /** Not who was seen all the way, and never near the first stop. */
  let mayHaveBoarded = true;

  function note(fix: PositionFix): void {
    if (fix === last) return;
    const since = last?.timestamp ?? 0;
    const seconds = (fix.timestamp - since) / 1000;
    if (seconds * 1000 > GAP_MS) {
      unseenUntil = fix.timestamp;
      mayHaveBoarded ||= last !== undefined; // the first position of a guidance ends no gap
    }
    mps = fix.coords.speed ?? (last ? haversineMeters(last.coords, fix.coords) / Math.max(1, seconds) : 0);
    last = fix;
  }

  function clear(): void {
    for (const row of [agreeing, settingOff, standing, walkingOff, longOff]) row.clear();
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

    /** A new guidance begins, and its first ride is still to come. */
    setOut(): void {
      last = undefined;
      mayHaveBoarded = false;
    },

    /** The place, once several fixes in a row agree on it. */
    find(belief: Belief, fix: PositionFix): Whereabouts | null {
      if (!isGuidanceFix(fix, Date.now()))
        return last && Date.now() - last.timestamp > FIX_AGE_MS.most ? takeLikely(belief.key) : null;
      note(fix);
      const { awaitsFirst, rides, isOnLineBefore } = belief;
      const awaited = awaitsFirst ? rides[0] : undefined;
      mayHaveBoarded ||= !awaited || haversineMeters(awaited.from, fix.coords) <= AROUND_M;
      const place = mayHaveBoarded ? locate(belief, fix, mps < ON_FOOT_MPS.most) : null;
      const next = place ? [belief.key, place.ride, place.stage].join() : '';
      if (next !== key) for (const row of [agreeing, settingOff]) row.clear();
      key = next;
      const sample = { time: fix.timestamp, metres: place?.metres ?? 0 };
      const first = agreeing.feed(place !== null, sample);
      const setOff = settingOff.feed(place?.stage === 'on', sample);
      likely = setOff && sample.metres > setOff.metres ? place : null;
      if (!place?.isSure || !first) return null;
      const isThere = place.stage === 'on' ? place.metres - first.metres >= FORWARDS_M : !isOnLineBefore;
      return isThere ? place : null;
    },

    /**
     * Whether the traveller is still on the line of the current ride, and whether that is over: then they walk away from
     * its end, or are off its line for longer than a train stands. Where nobody saw the end, to stand there is enough.
     */
    follow(ride: RideAhead | undefined, endsAt: number, fix: PositionFix): { isOnLine: boolean; hasLeft: boolean } {
      if (!ride || !isGuidanceFix(fix, Date.now())) return { isOnLine: ride !== undefined, hasLeft: false };
      note(fix);
      const { coords, timestamp: time } = fix;
      const place = projectOntoTrack(coords, ride.line);
      const isOnLine = place !== null && isBeside(ride, place, fix);
      const sinceEndMs = time - endsAt + END_SLACK_MS;
      const mayBeOnFoot = mps < ON_FOOT_MPS.most && sinceEndMs >= 0;
      const mayWalk = mayBeOnFoot && mps >= ON_FOOT_MPS.least;

      const walkableM = Math.min(AROUND_M, (ON_FOOT_MPS.usual * sinceEndMs) / 1000);
      const isNearEnd = !isOnLine || lengthOf(ride.line) - place.progress <= walkableM;
      const isAtEnd = isNearEnd && unseenUntil >= endsAt - END_SLACK_MS;
      const standsAtEnd = standing.feed(mayBeOnFoot && !mayWalk && isAtEnd, { time }) !== undefined;
      const isLongOff = longOff.feed(mayBeOnFoot && !isOnLine, { time }) !== undefined;

      // A vehicle may creep for long before its stop, but towards it.
      const metres = haversineMeters(ride.to, coords);
      const walk = walkingOff.feed(mayWalk, { time, metres });
      if (walk) walk.metres = Math.min(walk.metres, metres);
      const isFromEnd = !isOnLine || isAtEnd || (walk && walk.metres <= progressThresholds.arrivalRadius);
      const hasWalkedOff = walk !== undefined && isFromEnd && metres - walk.metres >= WALKED_M;
      return { isOnLine: isOnLine && !isAtEnd, hasLeft: hasWalkedOff || standsAtEnd || isLongOff };
    },

    clear,
  };
}
