import type { GeoPoint } from '../../core/geo-frame';
import { pageNow } from '../../runtime/requests/page-clock';
import type { TransitSystemIdentity } from '../transit/identity';
import type { TravelMode } from '../transit/responses';
import type { GuidancePhase } from './state';

/** What the rail guidance and the mixed one tell the rest of the app, and what they are told. */

export type WalkPurpose = 'walk-station' | 'walk-transfer' | 'walk-arrival';
export type WalkTarget = { key: string; from: GeoPoint; to: GeoPoint; name: string; purpose: WalkPurpose };

/** `offsetSeconds`: from leaving the boarding station until the train stands at the stop before the last. */
export type BoardingReminder = { key: string; station: string; offsetSeconds: number; nextService: string };

/** A ride after the awaited or the current one: all of it may pass while the page is away. */
export type LaterRide = { key: string; from: GeoPoint; to: GeoPoint; reminder: BoardingReminder | null };

export type GuidanceSummary = {
  airport: string;
  terminal: string;
  mode: TravelMode;
  /** Station ids, in a rail guidance. */
  origin?: string;
  destination?: string;
  noticeKey: string;
  trackingRevision: number;
  walkTarget: WalkTarget | null;
  boardingTarget: { key?: string; from: GeoPoint; to: GeoPoint } | null;
  boardingReminder: BoardingReminder | null;
  laterRides: readonly LaterRide[];
  rideTarget: (GeoPoint & { key: string; name?: string }) | null;
  trackingApproved: boolean;
  /** Epoch ms, 0 without one. */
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
  /** Only of a mixed guidance. */
  gpsStatus?: string;
  overshot?: boolean;
};

/** What the native monitor noticed while the page was away. `at` is epoch ms. */
export type NativeGuidanceProgress = {
  key: string;
  revision: number;
  at: number;
  action: 'board' | 'arrive';
  /** The notice key of the ride that was boarded, unless that is the awaited one. */
  ride?: string;
};

/** A walk to the boarding station, in metres and seconds. `computedAt` is epoch ms. */
export type RoadRouteSummary = {
  mode: string;
  distance: number;
  duration: number;
  target: GeoPoint;
  computedAt: number;
};

const PROGRESS_AGE_MS = { min: -2000, max: 12 * 3_600_000 };

/** Whether the progress was found for the guidance as it stands, and not before the traveller's last own step. */
export function isCurrentProgress(progress: NativeGuidanceProgress, key: string, revision: number): boolean {
  const age = Number.isFinite(progress.at) ? pageNow() - progress.at : Number.NaN;
  return (
    progress.key === key && progress.revision === revision && age >= PROGRESS_AGE_MS.min && age <= PROGRESS_AGE_MS.max
  );
}
