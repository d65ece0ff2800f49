import { createTransitClient } from '../../../journeys/transit/client';
import { appFetch } from '../../../runtime/requests/app-fetch';
import { pageNow } from '../../../runtime/requests/page-clock';
import { currentRuntime } from '../../../runtime/runtime-object';
import { currentLegOf, type GuidedLeg, type RailTrip } from './trip';

const REFRESH_MS = 90_000;

type Options = { getTrip(): RailTrip | null; isShown(): boolean; refresh(): void };
export type GuidanceDepartures = ReturnType<typeof createGuidanceDepartures>;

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
    const [{ context }, leg] = [trip.state, currentLegOf(trip)];
    const request = new AbortController();
    pendingRequest = request;
    trip.departuresRefreshedAt = pageNow();
    const { pattern_id = '', boarding_station: station, alighting_station: alighting } = leg;
    // A failed request counts as being offline.
    const response = await client
      .get('departures', { airport: context.airport, pattern_id, station, alighting }, { signal: request.signal })
      .catch(() => null);
    if (pendingRequest === request) pendingRequest = undefined;
    if (request.signal.aborted || getTrip() !== trip || currentLegOf(trip) !== leg) return;

    context.offline = response?.offline ?? true;
    if (response && !response.offline) {
      const { next_departures, live_arrivals, headway_reference, transport_meta, server_time } = response.payload;
      Object.assign(leg, {
        next_departures,
        live_arrivals,
        headway_reference,
        timingMeta: transport_meta,
        timingSourceTime: server_time,
      } satisfies Partial<GuidedLeg>);
    }
    refresh();
  }

  function cancel(): void {
    pendingRequest?.abort();
    pendingRequest = undefined;
  }

  return { refreshIfDue, cancel };
}
