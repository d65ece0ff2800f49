import type { GeoPoint } from '../../core/geo-frame';
import { pageNow } from '../../runtime/requests/page-clock';
import type { TransitSystemIdentity } from '../transit/identity';
import type { TravelDirection } from '../transit/responses';
import type { GuidancePhase } from './state';

// Types that the guidance shares with the rest of the app. Two modules guide travellers: one on rail trips, and one on
// mixed trips, which combine several means of transport.

export type WalkPurpose = 'walk-station' | 'walk-transfer' | 'walk-arrival';
export type WalkTarget = { key: string; from: GeoPoint; to: GeoPoint; name: string; purpose: WalkPurpose };

/**
 * Reminds the traveller to get off at `station` and change to `nextService`. It is due `offsetSeconds` after the ride's
 * departure, when the train reaches the stop before `station`.
 */
export type BoardingReminder = { key: string; station: string; offsetSeconds: number; nextService: string };

/** A ride after the current one. It may begin and end while the page is in the background. */
export type LaterRide = {
  key: string;
  from: GeoPoint;
  to: GeoPoint & { name?: string };
  reminder: BoardingReminder | null;
};

export type GuidanceSummary = {
  airport: string;
  terminal: string;
  mode: TravelDirection;
  /** Station ids. Only set on rail trips. */
  origin?: string;
  destination?: string;
  noticeKey: string;
  trackingRevision: number;
  walkTarget: WalkTarget | null;
  /**
   * Start and end of the traveller's next ride. `key` identifies the notifications about it. If `key` is missing, the
   * summary's `noticeKey` is used.
   */
  boardingTarget: { key?: string; from: GeoPoint; to: GeoPoint } | null;
  boardingReminder: BoardingReminder | null;
  laterRides: readonly LaterRide[];
  rideTarget: (GeoPoint & { key: string; name?: string }) | null;
  trackingApproved: boolean;
  /** Unix milliseconds, or 0 if there is none. */
  lastReliableFixAt: number;
  phase: GuidancePhase;
  label: string;
  paused?: boolean;
  originName: string;
  destinationName: string;
  targetName?: string | null;
  transportSystem: TransitSystemIdentity | null;
  nextStation: string | null;
  nextStationEstimated: boolean;
  /**
   * What the latest position showed, such as "weak" or "arriving". Only set on trips with several means of transport.
   */
  gpsStatus?: string;
  /** Whether the traveller has missed the stop. Only set on trips with several means of transport. */
  overshot?: boolean;
};

/** Progress that the native app has detected in the background. `at` is in Unix milliseconds. */
export type NativeGuidanceProgress = {
  key: string;
  revision: number;
  at: number;
  action: 'board' | 'arrive';
  /** Identifies the ride that the traveller has boarded, if it is not the expected one. */
  ride?: string;
};

/** A walk to the boarding station, in metres and seconds. `computedAt` is in Unix milliseconds. */
export type RoadRouteSummary = {
  mode: string;
  distance: number;
  duration: number;
  target: GeoPoint;
  computedAt: number;
};

const PROGRESS_AGE_MS = { min: -2000, max: 12 * 3_600_000 };

/**
 * Whether the progress is for the current step of the guidance. After the traveller has changed the step, earlier
 * progress is ignored.
 */
export function isCurrentProgress(progress: NativeGuidanceProgress, key: string, revision: number): boolean {
  const age = Number.isFinite(progress.at) ? pageNow() - progress.at : Number.NaN;
  return (
    progress.key === key && progress.revision === revision && age >= PROGRESS_AGE_MS.min && age <= PROGRESS_AGE_MS.max
  );
}
