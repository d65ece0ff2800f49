import { isFiniteNumber } from '../../../core/readers';
import { escapeHtml } from '../../../core/text';
import type { GuidanceContext } from '../../../journeys/guidance/state';
import { transitIdentityMarkup } from '../../../journeys/transit/identity';
import { railServiceLabel } from '../../../journeys/transit/lines';
import { arrivalWindowText, nextTrainCountdown } from '../../../journeys/transit/next-train';
import { isTimingStale, type TransportMeta } from '../../../journeys/transit/responses';
import { joinMarkup } from '../common';
import { expectedTripArrivals } from './arrival';
import { currentLegOf, type GuidedLeg, isBeforeBoarding, type RailTrip } from './trip';

/** The times on the guidance card. Checks whether they are recent enough to be shown. */

const FRESH_STATUSES: readonly unknown[] = ['reference', 'available', 'live', 'fresh'];
const MAX_SERVER_TIME_AGE_S = 180;
const MAX_CLOCK_DIFFERENCE_S = 60; // the server's time may be this far ahead of the page's

type TimedResponse = { server_time?: number; transport_meta?: TransportMeta };
/** A response with times, and whether these can be trusted. */
type TimingEnvelope = { data: TimedResponse; availability: 'online' | 'stale' | 'offline' };

function isServerTimeRecent(serverTime: number | undefined, nowS: number): boolean {
  if (!isFiniteNumber(serverTime)) return false;
  const ageS = nowS - serverTime;
  return ageS >= -MAX_CLOCK_DIFFERENCE_S && ageS < MAX_SERVER_TIME_AGE_S;
}

/**
 * Whether the times of a response are recent enough for a countdown. This is not the exact opposite of `isTimingStale`,
 * which has other limits.
 */
function isTimingFresh({ server_time, transport_meta }: TimedResponse, nowS: number): boolean {
  const timing = transport_meta?.streams?.timing;
  if (!timing) return isServerTimeRecent(server_time, nowS);
  const isExpired = !isFiniteNumber(timing.fresh_until) || nowS >= timing.fresh_until;
  return FRESH_STATUSES.includes(timing.source_status) && !isExpired;
}

/** Returns the times of the plan, and how recent they are. */
function planEnvelope({ sourceTime, transportMeta, offline }: GuidanceContext, now: number): TimingEnvelope {
  const data = { server_time: sourceTime, transport_meta: transportMeta };
  if (offline || !navigator.onLine) return { data, availability: 'offline' };
  return { data, availability: isTimingStale(transportMeta, sourceTime, now) ? 'stale' : 'online' };
}

/** Whether the planned times can be trusted. `now` is in epoch ms. */
export const isPlanUpToDate = (context: GuidanceContext, now: number): boolean =>
  planEnvelope(context, now).availability === 'online';

/** Whether the departures of a leg are outdated. Until they are requested, those of the plan are used. */
export function areDeparturesStale(context: GuidanceContext, leg: GuidedLeg, now: number): boolean {
  if (context.offline) return true;
  const meta = leg.timingMeta ?? context.transportMeta;
  const serverTime = leg.timingSourceTime ?? context.sourceTime;
  return isTimingStale(meta, serverTime, now);
}

/** Returns the times of a leg's departures, and how recent they are. */
function departuresEnvelope(context: GuidanceContext, leg: GuidedLeg, now: number): TimingEnvelope {
  if (!leg.timingMeta) return planEnvelope(context, now);
  const data = { server_time: leg.timingSourceTime, transport_meta: leg.timingMeta };
  return { data, availability: areDeparturesStale(context, leg, now) ? 'stale' : 'online' };
}

/** Returns the markup of the next train's departure. Empty if it is unknown, or if the traveller needs no train now. */
function nextTrainMarkup(trip: RailTrip, { availability, data }: TimingEnvelope, nowS: number): string {
  const leg = currentLegOf(trip);
  const countdown = nextTrainCountdown(leg, {
    now: nowS,
    offline: availability === 'offline',
    stale: availability === 'stale' || !isTimingFresh(data, nowS),
    system: leg.system,
  });
  const isDepartureKnown = countdown.kind === 'live' || countdown.kind === 'scheduled';
  if (!isDepartureKnown || !isBeforeBoarding(trip)) return '';
  const time = `下一班 ${countdown.main} · ${countdown.note}`;
  return transitIdentityMarkup(leg, { route: railServiceLabel(leg), time });
}

function arrivalText(trip: RailTrip, nowS: number, isOffline: boolean): string {
  const arrivals = expectedTripArrivals(trip, nowS, isOffline);
  return arrivalWindowText({ estimated_arrival_window: arrivals }, { now: nowS, stale: arrivals === null });
}

/** Returns the markup of the arrival time at the destination and of the next train's departure. */
export function itineraryEtaMarkup(trip: RailTrip, now: number): string {
  const timingEnvelope = departuresEnvelope(trip.state.context, currentLegOf(trip), now);
  const nowS = now / 1000;
  const arrival = arrivalText(trip, nowS, timingEnvelope.availability === 'offline');
  return joinMarkup(
    '<div class="app-guidance-eta" role="group" aria-label="行程時間">',
    `<div class="app-guidance-eta-row"><strong>全程${escapeHtml(arrival)}</strong><small>班表參考</small></div>`,
    nextTrainMarkup(trip, timingEnvelope, nowS),
    '</div>',
  );
}
