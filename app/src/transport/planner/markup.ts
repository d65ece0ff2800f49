import { isFiniteNumber } from '../../core/readers';
import { metroLegViews, routeTimelineMarkup } from '../../journeys/routes/timeline';
import { clockTextIfFarAhead, roundUpToMinutes } from '../../journeys/transit/clock';
import { railServiceLabel } from '../../journeys/transit/lines';
import { arrivalWindowText } from '../../journeys/transit/next-train';
import {
  isTimingStale,
  type TransitItinerary,
  type TransitLeg,
  type TransitPlan,
} from '../../journeys/transit/responses';
import { routeListHeadingMarkup, routeOptionCardMarkup } from '../../journeys/transit/route-cards';
import { pageNow } from '../../runtime/requests/page-clock';
import type { Availability } from '../map/map-types';
import type { PlanButton } from './planner-types';

/** Returns the markup of the button that starts to watch the user's position, or updates the position. */
export function locateButtonMarkup(isWatchingPosition: boolean): string {
  const label = isWatchingPosition ? '更新位置' : '使用目前位置';
  return `<button type="button" class="app-location-text" data-rail-action="locate">${label}</button>`;
}

export const createPlanButton = (isPlanning: boolean): PlanButton => ({
  label: isPlanning ? '正在規劃…' : '規劃行程',
  disabled: isPlanning,
  isCoolingDown: false,
});

export const skeletonMarkup = (label: string, lines: 1 | 2 = 2): string =>
  `<div class="app-skeleton" role="status" aria-label="${label}"><span class="app-skeleton-bar is-wide"></span>${lines === 2 ? '<span class="app-skeleton-bar is-short"></span>' : ''}</div>`;

export const roundUpAccuracy = (metres: number): number => Math.ceil(metres / 10) * 10;

export const OFFLINE_PLAN_TEXT = '離線參考資料，請以現場資訊為準。';

/** Returns the total travel time of the trip. Null if the travel time of any leg is unknown. */
function totalRideSeconds({ legs }: TransitItinerary): number | null {
  let total = 0;
  for (const { travel_seconds } of legs) {
    const isKnown = isFiniteNumber(travel_seconds) && travel_seconds >= 0;
    if (!isKnown) return null;
    total += travel_seconds;
  }
  return legs.length > 0 ? total : null;
}

/** Returns when the train departs, in Unix seconds. Undefined if that is unknown. */
function departureAtOf({ estimated_arrival_at: arrivalAt, travel_seconds: rideS }: TransitLeg): number | undefined {
  return isFiniteNumber(arrivalAt) && isFiniteNumber(rideS) ? arrivalAt - rideS : undefined;
}

type TimingOptions = {
  /** Whether the trip is so far from now that the current departures don't apply to it. No times are shown then. */
  referenceOnly: boolean;
  /** Whether the departures in the plan are outdated. */
  stale: boolean;
  now: number;
};

/** Tells the user when the first train departs, if that is more than half an hour from now. Empty otherwise. */
function waitUntilText(firstRide: TransitLeg | undefined, { referenceOnly, stale, now }: TimingOptions): string {
  if (!firstRide || referenceOnly || stale) return '';
  const departureText = clockTextIfFarAhead(departureAtOf(firstRide), now);
  return departureText ? `候車至 ${departureText} · ` : '';
}

/** Returns the markup of the card with which the user selects a route. */
function itineraryCardMarkup(
  itinerary: TransitItinerary,
  { index, isSelected }: { index: number; isSelected: boolean },
  timing: TimingOptions,
): string {
  const { referenceOnly, stale, now } = timing;
  const rides = itinerary.legs.filter(({ mode }) => mode === 'rail');
  const seconds = totalRideSeconds(itinerary);
  const transferCount = Math.max(0, itinerary.transfers ?? rides.length - 1);
  const sourceText = referenceOnly ? '指定日期班次待確認' : '班表參考';
  return routeOptionCardMarkup({
    title: seconds === null ? '車程待確認' : `車程約 ${roundUpToMinutes(seconds)} 分鐘`,
    eta: referenceOnly ? '' : arrivalWindowText(itinerary, { stale, now: now / 1000 }),
    legs: itinerary.legs,
    route: rides.map(railServiceLabel).join(' → '),
    meta: `${waitUntilText(rides[0], timing)}${transferCount} 次轉乘 · ${sourceText}`,
    action: 'select-route',
    index,
    selected: isSelected,
  });
}

function startButtonLabel(canResume: boolean, referenceOnly: boolean): string {
  if (canResume) return '繼續乘車引導';
  return referenceOnly ? '以目前班次開始引導' : '開始乘車引導';
}

export type ItineraryOptions = {
  selectedIndex?: number;
  /** Whether the trip is so far from now that its routes are shown without times. */
  referenceOnly?: boolean | undefined;
  /** Whether the user is already guided along this route. */
  canResume?(itinerary: TransitItinerary): boolean;
  now?: number;
};

/** Returns the markup of all planned routes, the steps of the selected one, and the button that starts the guidance. */
export function itineraryOptionsMarkup(
  { data: plan, availability }: { data: TransitPlan; availability: Availability },
  { selectedIndex = 0, referenceOnly = false, canResume = () => false, now = pageNow() }: ItineraryOptions = {},
): string {
  const { itineraries } = plan;
  const selectedItinerary = itineraries[selectedIndex] ?? itineraries[0];
  if (!selectedItinerary)
    return '<p class="app-setting-note">目前沒有可連通的路線，請更換起訖站或查看官方交通資訊。</p>';
  const stale = availability !== 'available' || isTimingStale(plan.transport_meta, plan.server_time, now);
  const cards = itineraries.map((itinerary, index) =>
    itineraryCardMarkup(itinerary, { index, isSelected: index === selectedIndex }, { referenceOnly, stale, now }),
  );
  const steps = metroLegViews(selectedItinerary, { serviceName: railServiceLabel, referenceOnly, stale });
  const startLabel = startButtonLabel(canResume(selectedItinerary), referenceOnly);
  return [
    routeListHeadingMarkup('修改起訖站'),
    availability === 'offline' ? `<p class="app-setting-note">${OFFLINE_PLAN_TEXT}</p>` : '',
    `<div class="app-transport-map-route-options">${cards.join('')}</div>`,
    routeTimelineMarkup(steps),
    `<button type="button" class="primary app-transport-map-start" data-rail-action="start" data-index="${selectedIndex}">${startLabel}</button>`,
  ].join('');
}
