import { createTransitClient } from '../../../journeys/transit/client';
import type { TransitDepartures } from '../../../journeys/transit/responses';
import { appFetch } from '../../../runtime/requests/app-fetch';
import { pageNow } from '../../../runtime/requests/page-clock';
import { currentRuntime } from '../../../runtime/runtime-object';
import { currentLegOf, type GuidedLeg, type RailTrip } from './trip';

const REFRESH_MS = 90_000;

type Options = { getTrip(): RailTrip | null; isShown(): boolean; refresh(): void };
export type GuidanceDepartures = ReturnType<typeof createGuidanceDepartures>;

function saveDepartures(leg: GuidedLeg, departures: TransitDepartures): void {
  leg.next_departures = departures.next_departures;
  leg.live_arrivals = departures.live_arrivals;
  leg.headway_reference = departures.headway_reference;
  leg.timingMeta = departures.transport_meta;
  leg.timingSourceTime = departures.server_time;
}

/** Requests the next departures from the boarding station. Repeats the request until the traveller has boarded. */
export function createGuidanceDepartures({ getTrip, isShown, refresh }: Options) {
  const client = createTransitClient(appFetch);
  let pendingRequest: AbortController | undefined;

  const isDue = (trip: RailTrip): boolean =>
    (trip.state.phase === 'approach' || trip.state.phase === 'waiting') &&
    currentLegOf(trip).mode === 'rail' &&
    currentRuntime()?.centralTransitReady === true &&
    pageNow() - trip.departuresRefreshedAt >= REFRESH_MS;

  async function refreshIfDue(): Promise<void> {
    const trip = getTrip();
    if (!trip || pendingRequest || !isShown() || !isDue(trip)) return;
    const { context } = trip.state;
    const leg = currentLegOf(trip);
    const request = new AbortController();
    pendingRequest = request;
    trip.departuresRefreshedAt = pageNow();
    const { pattern_id = '', boarding_station: station, alighting_station: alighting } = leg;
    const parameters = { airport: context.airport, pattern_id, station, alighting };
    const response = await client.get('departures', parameters, { signal: request.signal }).catch(() => null);
    if (pendingRequest === request) pendingRequest = undefined;
    const isOutdated = request.signal.aborted || getTrip() !== trip || currentLegOf(trip) !== leg;
    if (isOutdated) return;

    const isOnline = response !== null && !response.offline; // a failed request counts as being offline
    context.offline = !isOnline;
    if (isOnline) saveDepartures(leg, response.payload);
    refresh();
  }

  function cancel(): void {
    pendingRequest?.abort();
    pendingRequest = undefined;
  }

  return { refreshIfDue, cancel };
}
