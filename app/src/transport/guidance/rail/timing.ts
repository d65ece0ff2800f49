import { isFiniteNumber } from '../../../core/readers';
import { escapeHtml } from '../../../core/text';
import { transitIdentityMarkup } from '../../../journeys/transit/identity';
import { railServiceLabel } from '../../../journeys/transit/lines';
import { arrivalWindowText, nextTrainCountdown } from '../../../journeys/transit/next-train';
import { isTimingStale, type TransportMeta } from '../../../journeys/transit/responses';
import { joinMarkup } from '../common';
import { expectedTripArrival } from './arrival';
import { currentLegOf, isBeforeBoarding, isOffline, type RailTrip } from './trip';

/** The markup of the times on the guidance card. Times that are too old are left out. */

const FRESH_STATUSES: readonly unknown[] = ['reference', 'available', 'live', 'fresh'];
const MAX_SERVER_TIME_AGE_S = 180;
const MAX_CLOCK_DIFFERENCE_S = 60; // the server's time may be this far ahead of the page's
const ARRIVAL_UNKNOWN_TEXT = '抵達時間待更新';

function isServerTimeRecent(serverTime: number | undefined, nowS: number): boolean {
  if (!isFiniteNumber(serverTime)) return false;
  const ageS = nowS - serverTime;
  return ageS >= -MAX_CLOCK_DIFFERENCE_S && ageS < MAX_SERVER_TIME_AGE_S;
}

/**
 * Whether the departures in a response are recent enough to show a countdown to them. Uses the expiry time in the
 * response or, without one, the time when the server sent it.
 */
function isTimingFresh(meta: TransportMeta | undefined, serverTime: number | undefined, nowS: number): boolean {
  const timing = meta?.streams?.timing;
  if (!timing) return isServerTimeRecent(serverTime, nowS);
  const isExpired = !isFiniteNumber(timing.fresh_until) || nowS >= timing.fresh_until;
  return FRESH_STATUSES.includes(timing.source_status) && !isExpired;
}

/** Whether the planned times can be trusted. `now` is in epoch ms. */
export function isPlanUpToDate(trip: RailTrip, now: number): boolean {
  const { transportMeta, sourceTime } = trip.state.context;
  return !isOffline(trip) && !isTimingStale(transportMeta, sourceTime, now);
}

/**
 * Whether the departures of the current leg are outdated. If none have been loaded for this leg yet, the age of the
 * plan counts.
 */
export function areDeparturesStale(trip: RailTrip, now: number): boolean {
  const { context } = trip.state;
  if (context.offline) return true;
  const leg = currentLegOf(trip);
  const meta = leg.timingMeta ?? context.transportMeta;
  const serverTime = leg.timingSourceTime ?? context.sourceTime;
  return isTimingStale(meta, serverTime, now);
}

function areLoadedDeparturesFresh(trip: RailTrip, now: number): boolean {
  const { timingMeta, timingSourceTime } = currentLegOf(trip);
  return !areDeparturesStale(trip, now) && isTimingFresh(timingMeta, timingSourceTime, now / 1000);
}

function arePlannedDeparturesFresh(trip: RailTrip, now: number): boolean {
  const { transportMeta, sourceTime } = trip.state.context;
  return isPlanUpToDate(trip, now) && isTimingFresh(transportMeta, sourceTime, now / 1000);
}

/** Whether the departures of the current leg are recent enough for a countdown. `now` is in epoch ms. */
function canCountDown(trip: RailTrip, now: number): boolean {
  const hasLoadedDepartures = Boolean(currentLegOf(trip).timingMeta);
  return hasLoadedDepartures ? areLoadedDeparturesFresh(trip, now) : arePlannedDeparturesFresh(trip, now);
}

/** Returns the markup of the next train's departure. Empty if it is unknown, or if the traveller needs no train now. */
function nextTrainMarkup(trip: RailTrip, now: number): string {
  if (!isBeforeBoarding(trip) || !canCountDown(trip, now)) return '';
  const leg = currentLegOf(trip);
  const countdown = nextTrainCountdown(leg, { now: now / 1000, system: leg.system });
  const isDepartureKnown = countdown.kind === 'live' || countdown.kind === 'scheduled';
  if (!isDepartureKnown) return '';
  const { main: departureText, note: sourceText } = countdown;
  return transitIdentityMarkup(leg, {
    route: railServiceLabel(leg),
    time: `下一班 ${departureText} · ${sourceText}`,
  });
}

function arrivalText(trip: RailTrip, now: number): string {
  const nowS = now / 1000;
  const arrival = expectedTripArrival(trip, nowS);
  if (arrival === 'departureUnknown') return ARRIVAL_UNKNOWN_TEXT;
  const arrivalTimes = arrival === 'notInPlan' ? [] : [arrival.earliestAt, arrival.latestAt];
  return arrivalWindowText({ estimated_arrival_window: arrivalTimes }, { now: nowS });
}

/** Returns the markup of the arrival time at the destination and of the next train's departure. */
export const itineraryEtaMarkup = (trip: RailTrip, now: number): string =>
  joinMarkup(
    '<div class="app-guidance-eta" role="group" aria-label="行程時間">',
    `<div class="app-guidance-eta-row"><strong>全程${escapeHtml(arrivalText(trip, now))}</strong><small>班表參考</small></div>`,
    nextTrainMarkup(trip, now),
    '</div>',
  );
