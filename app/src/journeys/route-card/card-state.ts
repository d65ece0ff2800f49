import { taipeiClockFormat } from '../../core/taipei-time';
import { dataFreshness } from '../../flights/arrival-estimate';
import { expectedTimeMs, isTodayOrNearNow, scheduledTimeMs } from '../../flights/flight-day';
import { hasArrived } from '../../flights/flight-status-text';
import { boardingStage, remarkSaysDone } from '../../flights/remarks';
import type { JourneyFlight } from '../journey-state';
import type { ObservedAircraft } from './observation';

/**
 * What the card shows of the flight. "planned-route" is an animation before the departure: an aircraft flies along
 * the planned route again and again. "waiting" is the route without an aircraft, until its position is observed.
 */
export type RouteCardState = 'cancelled' | 'arrived' | 'observed' | 'planned-route' | 'waiting';

/** `verified` is true if the flight's date is confirmed. `fetchedAt` is when its schedule arrived, as ISO text. */
export type RouteFlight = { flight: JourneyFlight; verified: boolean; fetchedAt: string };

// The search for the aircraft begins this long before the scheduled time.
const TRACKED_BEFORE_MS = { arrival: 10_800_000, departure: 600_000 };

export function routeCardState(
  { flight, verified, fetchedAt }: RouteFlight,
  isObserved: boolean,
  now: number,
): RouteCardState {
  if (flight.cancelled) return 'cancelled';
  if (hasArrived(flight)) return 'arrived';
  if (isObserved) return 'observed';
  const isReliable = verified && dataFreshness({ fetchedAt }, now).fresh;
  const hasDeparted = flight.completed || flight.actual || remarkSaysDone(flight.remark, 'departure');
  const isBoarding = boardingStage(flight.remark) !== undefined;
  const isUpcoming = expectedTimeMs(flight) > now || isBoarding;
  const isBeforeDeparture = flight.kind === 'departure' && !hasDeparted && isUpcoming;
  return isReliable && isBeforeDeparture ? 'planned-route' : 'waiting';
}

/** Whether to search for the flight among the observed aircraft. */
export function isWorthTracking({ flight, verified }: RouteFlight, now: number): boolean {
  if (!verified || flight.cancelled || hasArrived(flight)) return false;
  if (!isTodayOrNearNow(flight, now)) return false;
  return scheduledTimeMs(flight) < now + TRACKED_BEFORE_MS[flight.kind === 'arrival' ? 'arrival' : 'departure'];
}

export type RouteCardView = {
  state: RouteCardState;
  observed: ObservedAircraft | null;
  loading: boolean;
  failed: boolean;
  online: boolean;
  trackable: boolean;
};

export function routeStatusText({ state, observed, loading, failed, online, trackable }: RouteCardView): string {
  if (loading) return '';
  if (state === 'planned-route') return '航線演示 · 非實際位置';
  if (observed) {
    const kind = failed || !online ? '最近觀測' : '位置觀測';
    return `${kind} ${taipeiClockFormat.format(observed.at * 1000)} · ${observed.source || 'ADS-B'}`;
  }
  if (state === 'cancelled') return '航班已取消';
  if (state === 'arrived') return '已抵達 · 不再配對飛行位置';
  if (!online) return '目前離線 · 等待實際觀測位置';
  if (failed) return '位置暫時無法更新 · 等待實際觀測';
  return trackable ? '等待可確認的航機位置' : '目前沒有可配對的位置資訊';
}
