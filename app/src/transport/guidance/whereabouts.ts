import type { GeoPoint } from '../../core/geo-frame';
import { haversineMeters } from '../../flights/geo-helpers';
import { createEvidence, isGuidanceFix, progressThresholds } from '../../journeys/guidance/progress-detector';
import { projectOntoTrack } from '../../journeys/guidance/riding-evidence';
import type { PositionFix } from '../../runtime/location/device-location';

/** Finds the traveller again after what nobody saw happen, in a tunnel or with the phone put away. */

const ON_FOOT_MPS = 2.5;
/** So far along its line nobody is still waiting for a ride, nor, farther, standing beside the awaited one's. */
const UNDER_WAY_M = { moving: 250, doubtful: 1000 };
const BACKWARDS_M = 25;
const GAP_MS = 30_000;
const END_SLACK_MS = 60_000; // trains run early, and timetables count whole minutes

/** `line` leads from stop to stop, and the vehicle keeps within `besideM` of it. */
export type RideAhead = { ride: number; from: GeoPoint; to: GeoPoint; line: readonly GeoPoint[]; besideM: number };

/** Before a ride, on its vehicle, or at its end. `share` is the part of it that lies behind. */
export type Whereabouts = { ride: number; stage: 'before' | 'on' | 'after'; share: number };

export type Belief = {
  /** Changes with every step of the guidance. */
  key: string;
  /** From the awaited ride on, or from the one after the current. */
  rides: readonly RideAhead[];
  awaitsFirst: boolean;
  /** Somebody on the way to the first station may live above the line, and only a moving one counts. */
  hasSetOut: boolean;
};

const isAt = (stop: GeoPoint, { coords }: PositionFix): boolean =>
  haversineMeters(stop, coords) + coords.accuracy <= progressThresholds.arrivalRadius;

export const lengthOf = (line: readonly GeoPoint[]): number =>
  line.slice(1).reduce((sum, point, index) => sum + haversineMeters(line[index]!, point), 0);

/** None where the guidance already has it right, and where nothing fits. */
function locate(
  { rides, awaitsFirst, hasSetOut }: Belief,
  fix: PositionFix,
  isOnFoot: boolean,
): (Whereabouts & { metres: number }) | null {
  for (const [index, { ride, from, to, line, besideM }] of rides.entries()) {
    const isAwaited = awaitsFirst && index === 0;
    if (hasSetOut && isOnFoot && isAt(from, fix))
      return isAwaited ? null : { ride, stage: 'before', share: 0, metres: 0 };
    if (hasSetOut && isOnFoot && isAt(to, fix)) return { ride, stage: 'after', share: 1, metres: 0 };
    const place = projectOntoTrack(fix.coords, line);
    if (!place || place.distance > Math.max(besideM, fix.coords.accuracy)) continue;
    const { progress: metres } = place;
    const isDoubtful = isAwaited && (isOnFoot || !hasSetOut);
    const isUnderWay = metres >= UNDER_WAY_M[isDoubtful ? 'doubtful' : 'moving'] && (hasSetOut || !isOnFoot);
    return isUnderWay ? { ride, stage: 'on', share: metres / lengthOf(line), metres } : null;
  }
  return null;
}

export function createWhereaboutsFinder() {
  const agreeing = createEvidence<{ time: number; metres: number }>(progressThresholds.walkDwell);
  const offTheTrain = createEvidence<{ time: number }>(progressThresholds.walkDwell);
  const longOff = createEvidence<{ time: number }>(progressThresholds.platformDwell);
  let key = '';
  let last: PositionFix | undefined;
  let isOnFoot = false;
  /** The latest time without positions, epoch ms. */
  let gap = { from: 0, to: 0 };

  function note(fix: PositionFix): void {
    if (fix === last) return;
    const since = last?.timestamp ?? 0;
    const seconds = (fix.timestamp - since) / 1000;
    if (seconds * 1000 > GAP_MS) gap = { from: since, to: fix.timestamp };
    const mps = fix.coords.speed ?? (last ? haversineMeters(last.coords, fix.coords) / Math.max(1, seconds) : 0);
    isOnFoot = mps < ON_FOOT_MPS;
    last = fix;
  }

  return {
    /** The place, once several fixes in a row agree on it. */
    find(belief: Belief, fix: PositionFix): Whereabouts | null {
      if (!isGuidanceFix(fix, Date.now())) return null;
      note(fix);
      const place = locate(belief, fix, isOnFoot);
      const next = place ? [belief.key, place.ride, place.stage].join() : '';
      if (next !== key) agreeing.clear();
      key = next;
      const first = agreeing.feed(place !== null, { time: fix.timestamp, metres: place?.metres ?? 0 });
      return place && first && place.metres >= first.metres - BACKWARDS_M ? place : null;
    },

    /**
     * Whether the ride is over: the traveller is on foot, at its end or off its line. Where the end was seen that takes
     * longer than a train stands.
     */
    hasLeft(ride: { to: GeoPoint; endsAt: number; isOnLine: boolean }, fix: PositionFix): boolean {
      if (!isGuidanceFix(fix, Date.now())) return false;
      note(fix);
      const { to, endsAt, isOnLine } = ride;
      const endedUnseen = gap.from <= endsAt + END_SLACK_MS && gap.to >= endsAt - END_SLACK_MS;
      const isOff = isOnFoot && (isAt(to, fix) || !isOnLine) && fix.timestamp >= endsAt - END_SLACK_MS;
      const sample = { time: fix.timestamp };
      const isOffAfterGap = offTheTrain.feed(isOff && endedUnseen, sample) !== undefined;
      return longOff.feed(isOff, sample) !== undefined || isOffAfterGap;
    },

    clear(): void {
      agreeing.clear();
      offTheTrain.clear();
      longOff.clear();
    },
  };
}
