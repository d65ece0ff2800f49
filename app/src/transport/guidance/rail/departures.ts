import { createTransitClient } from '../../../journeys/transit/client';
import type { TransitDepartures } from '../../../journeys/transit/responses';
import { appFetch } from '../../../runtime/requests/app-fetch';
import { pageNow } from '../../../runtime/requests/page-clock';
import { currentRuntime } from '../../../runtime/runtime-object';
import { currentLegOf, type GuidedLeg, type RailTrip } from './trip';

const RELOAD_INTERVAL_MS = 90_000;

type Options = { getTrip(): RailTrip | null; isShown(): boolean; saveAndRedraw(): void };
export type GuidanceDepartures = ReturnType<typeof createGuidanceDepartures>;

function saveDepartures(leg: GuidedLeg, departures: TransitDepartures): void {
  leg.next_departures = departures.next_departures;
  leg.live_arrivals = departures.live_arrivals;
  leg.headway_reference = departures.headway_reference;
  leg.timingMeta = departures.transport_meta;
  leg.timingSourceTime = departures.server_time;
}

/** Requests the next departures from the boarding station. Repeats the request until the traveller has boarded. */
export function createGuidanceDepartures({ getTrip, isShown, saveAndRedraw }: Options) {
  const client = createTransitClient(appFetch);
  let pendingRequest: AbortController | undefined;

  function isDue({ state, departuresRequestedAt }: RailTrip, leg: GuidedLeg): boolean {
    const isOnWayToTrain = state.phase === 'approach' || state.phase === 'waiting';
    const isServerReachable = currentRuntime()?.centralTransitReady === true;
    const ageMs = pageNow() - departuresRequestedAt;
    return isOnWayToTrain && leg.mode === 'rail' && isServerReachable && ageMs >= RELOAD_INTERVAL_MS;
  }

  /**
   * Returns null if the request fails, even if the client then returns an older response, which is marked as `offline`.
   */
  async function requestDepartures(airport: string, leg: GuidedLeg, signal: AbortSignal) {
    const { pattern_id = '', boarding_station: station, alighting_station: alighting } = leg;
    const parameters = { airport, pattern_id, station, alighting };
    const response = await client.get('departures', parameters, { signal }).catch(() => null);
    return response === null || response.offline ? null : response.payload;
  }

  async function loadIfDue(): Promise<void> {
    const trip = getTrip();
    if (!trip || pendingRequest || !isShown()) return;
    const leg = currentLegOf(trip);
    if (!isDue(trip, leg)) return;

    const { context } = trip.state;
    const request = new AbortController();
    pendingRequest = request;
    trip.departuresRequestedAt = pageNow();
    const departures = await requestDepartures(context.airport, leg, request.signal);
    if (pendingRequest === request) pendingRequest = undefined;
    const isOutdated = request.signal.aborted || getTrip() !== trip || currentLegOf(trip) !== leg;
    if (isOutdated) return;

    context.offline = departures === null;
    if (departures) saveDepartures(leg, departures);
    saveAndRedraw();
  }

  function cancel(): void {
    pendingRequest?.abort();
    pendingRequest = undefined;
  }

  return { loadIfDue, cancel };
}
