import type { GeoPoint } from '../../core/geo-frame';
import { escapeHtml } from '../../core/text';
import { pageNow } from '../../runtime/requests/page-clock';
import type { WalkPurpose } from '../guidance/summary';
import {
  clockTextIfFarAhead,
  formatTransitClock,
  parseTransitTime,
  roundUpToMinutes,
  transitClockText,
} from '../transit/clock';
import { isRideLeg, transitIdentityMarkup } from '../transit/identity';
import { legHeadsign } from '../transit/offline-network';
import { routeListHeadingMarkup, routeOptionCardMarkup } from '../transit/route-cards';
import type { JourneyAlternative, JourneyLeg, JourneyPreview } from './journey-responses';
import type { RouteSection, RouteStop } from './sections';
import { journeyLegViews, modeNameAndIcon, routeTimelineMarkup } from './timeline';

// This module creates markup and map data for journeys with several means of transport: the alternatives and the
// current leg.

function alternativeCard({ summary, legs }: JourneyAlternative, index: number, selectedIndex: number): string {
  const { duration_seconds: duration, arrival_at: arrival } = summary;
  const departure = clockTextIfFarAhead(summary.effective_departure_at);
  return routeOptionCardMarkup({
    title: typeof duration === 'number' ? `全程約 ${roundUpToMinutes(duration)} 分鐘` : '全程時間待確認',
    eta: arrival ? `${transitClockText(arrival)} 抵達` : '',
    legs,
    route: legs
      .filter(isRideLeg)
      .map((leg) => leg.route_label || modeNameAndIcon(leg.mode).name)
      .join(' → '),
    meta: `${departure && `${departure} 出發 · `}步行約 ${roundUpToMinutes(summary.walk_seconds)} 分鐘 · ${summary.transfer_count} 次轉乘 · 班表參考`,
    action: 'select-journey',
    index,
    selected: index === selectedIndex,
  });
}

export function journeyAlternativesMarkup(
  preview: JourneyPreview,
  selectedIndex = 0,
  { continuing = false } = {},
): string {
  const { alternatives } = preview;
  const shown = alternatives[selectedIndex] ?? alternatives[0];
  if (!shown)
    return '<p class="app-setting-note" role="status">目前沒有符合出發時間的混合交通方案，請修改時間或出發地。</p>';
  return [
    routeListHeadingMarkup(),
    `<div class="app-transport-map-route-options">${alternatives.map((one, index) => alternativeCard(one, index, selectedIndex)).join('')}</div>`,
    routeTimelineMarkup(journeyLegViews(preview, shown)),
    `<button type="button" class="primary app-transport-map-start" data-rail-action="start-journey" data-index="${selectedIndex}">${continuing ? '繼續乘車引導' : '開始乘車引導'}</button>`,
  ].join('');
}

export type JourneyMapView = {
  /** Always one section. It has stops but no line to draw on the map, because the server sends none for journeys. */
  sections: RouteSection[];
  /** The destination of the walk that is shown. */
  target: (GeoPoint & { mode: 'walking'; name: string; noticeKey: string; noticePurpose: WalkPurpose }) | null;
  origin: (GeoPoint & { kind: 'place' }) | null;
  following: boolean;
};

export function walkPurposeOf(legs: readonly JourneyLeg[], index: number): WalkPurpose {
  if (legs[index]?.mode === 'transfer') return 'walk-transfer';
  const leadsToRide = legs.slice(index + 1).some(isRideLeg);
  return leadsToRide ? 'walk-station' : 'walk-arrival';
}

/** Identifies a leg to the native app, which compares this key with that of the current guidance. */
export const journeyNoticeKey = (
  { request_id }: JourneyPreview,
  alternativeIndex: number,
  legIndex: number | null,
): string => `${request_id}:${alternativeIndex}:${legIndex}`;

/** Returns the places where legs start or end, each once. */
function stopsOf(legs: readonly JourneyLeg[]): RouteStop[] {
  const stops = new Map<string, RouteStop>();
  for (const point of legs.flatMap(({ from, to }) => [from, to])) {
    const positionKey = `${point.latitude.toFixed(6)},${point.longitude.toFixed(6)}`;
    if (!stops.has(positionKey)) stops.set(positionKey, { ...point, id: `provider:${stops.size}` });
  }
  return [...stops.values()];
}

/** Returns what the map shows for a leg. Before the journey starts, `legIndex` is null and the first leg is shown. */
export function journeyMapSections(
  preview: JourneyPreview,
  alternativeIndex = 0,
  legIndex: number | null = null,
): JourneyMapView | null {
  const alternative = preview.alternatives[alternativeIndex];
  if (!alternative) return null;
  const { id, legs } = alternative;
  const leg = legs[legIndex ?? 0];
  const isWalk = leg?.mode === 'walk';
  const isLaterWalk = isWalk && legIndex !== null && legIndex > 0;
  const chosenOrigin = preview.origin.source === 'manual_place' ? preview.origin : null;
  const start = isLaterWalk ? leg.from : chosenOrigin;
  return {
    sections: [{ id, points: [], stops: stopsOf(legs) }],
    target:
      leg && (isWalk || leg.mode === 'transfer')
        ? {
            mode: 'walking',
            latitude: leg.to.latitude,
            longitude: leg.to.longitude,
            name: leg.to.name || '目的地',
            noticeKey: journeyNoticeKey(preview, alternativeIndex, legIndex),
            noticePurpose: walkPurposeOf(legs, legIndex ?? 0),
          }
        : null,
    origin: start && { ...start, kind: 'place' },
    following: legIndex !== null && isWalk && preview.origin.source === 'current_location',
  };
}

/** The estimated progress of a ride. `remaining` counts stations, and `basis` is a text about the estimate. */
export type TripProgress = { nextName: string; remaining: number; atEnd: boolean; stale: boolean; basis: string };

/** Returns the leg if it is a ride. For a wait, returns the ride that follows. Undefined for other legs. */
export function rideOfLeg(legs: readonly JourneyLeg[], index: number): JourneyLeg | undefined {
  const leg = legs[index];
  if (leg?.mode === 'wait') return legs.slice(index).find(isRideLeg);
  return isRideLeg(leg) ? leg : undefined;
}

/** The caption above the name of the station or place where the traveller should go. */
function stationCaption({ mode }: JourneyLeg, isWaitingToBoard: boolean, progress: TripProgress | null): string {
  if (isWaitingToBoard) return '上車站';
  if (mode === 'walk') return '步行前往';
  if (mode === 'transfer') return '步行轉乘';
  if (!progress) return '本段下車站';
  return progress.atEnd ? '本段目的站' : '下一站';
}

/** The scheduled departure of a ride or, once the traveller has boarded, its scheduled arrival. */
function rideTimeText(ride: JourneyLeg, isWaitingToBoard: boolean, isPlanFresh: boolean): string {
  const event = isWaitingToBoard
    ? `${formatTransitClock(ride.scheduled_departure_at)} 發車`
    : `${formatTransitClock(ride.scheduled_arrival_at)} 抵達`;
  return `${isPlanFresh ? '表定' : '原表定'} ${event}`;
}

function rideFooterMarkup(ride: JourneyLeg, progress: TripProgress | null, now: number): string {
  const headsign = legHeadsign(ride, now);
  const direction = headsign ? `往 ${escapeHtml(headsign)}` : '行車方向待確認';
  const hasRemainingStops = progress && !progress.atEnd && !progress.stale;
  const remaining = hasRemainingStops ? `<strong>剩餘 ${progress.remaining} 站</strong>` : '';
  return `<div class="app-guidance-trip-footer"><span>${direction}</span>${remaining}</div>`;
}

type TripCardOptions = { boarding?: boolean; progress?: TripProgress | null };

/** The card of the current leg. For a wait or a ride it shows the vehicle, and for a walk the planned times. */
export function guidanceTripCardMarkup(
  preview: JourneyPreview,
  alternativeIndex: number,
  legIndex: number,
  now = pageNow(),
  { boarding = false, progress = null }: TripCardOptions = {},
): string {
  const { legs = [], summary } = preview.alternatives[alternativeIndex] ?? {};
  const leg = legs[legIndex];
  if (!leg) return '<section class="app-guidance-trip-card"><h3>本趟引導已完成</h3></section>';

  const isPlanFresh = parseTransitTime(preview.expires_at) > now;
  const arrivesAt = isPlanFresh ? summary?.arrival_at : null;
  const arrival = arrivesAt ? `全程約 ${transitClockText(arrivesAt, now)} 抵達` : '全程抵達時間待更新';
  const arrivalLine = `<div class="app-guidance-eta-row app-guidance-eta"><strong>${arrival}</strong><small>${legIndex + 1}／${legs.length} 段</small></div>`;
  const ride = rideOfLeg(legs, legIndex);
  const isWaitingToBoard = boarding || leg.mode === 'wait';
  const heading = isWaitingToBoard
    ? ride?.from.name || leg.from.name || '上車站待確認'
    : progress?.nextName || leg.to.name || preview.destination.label || '目的地';
  const headingLine = `<p class="app-guidance-phase">${stationCaption(leg, isWaitingToBoard, progress)}</p><h3>${escapeHtml(heading)}</h3>`;
  const estimateBasis = progress ? `<p class="app-guidance-estimate-basis">${escapeHtml(progress.basis)}</p>` : '';
  const plannedTimes = `<p class="app-setting-note">班表參考 ${formatTransitClock(leg.scheduled_departure_at)}–${formatTransitClock(leg.scheduled_arrival_at)}</p>`;
  const parts = ride
    ? [
        transitIdentityMarkup(ride, { time: rideTimeText(ride, isWaitingToBoard, isPlanFresh) }),
        headingLine,
        rideFooterMarkup(ride, progress, now),
        estimateBasis,
      ]
    : [headingLine, estimateBasis, plannedTimes];
  return `<section class="app-guidance-trip-card app-guidance-compact-card">${arrivalLine}${parts.join('')}</section>`;
}
