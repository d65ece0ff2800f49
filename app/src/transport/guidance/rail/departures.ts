import { createTransitClient } from '../../../journeys/transit/client';
import { appFetch } from '../../../runtime/requests/app-fetch';
import { pageNow } from '../../../runtime/requests/page-clock';
import { currentRuntime } from '../../../runtime/runtime-object';
import { type GuidedLeg, legOf, type RailTrip } from './trip';

const REFRESH_MS = 90_000;

type Options = { current(): RailTrip | null; isShown(): boolean; refresh(): void };
export type GuidanceDepartures = ReturnType<typeof createGuidanceDepartures>;

/** Keeps the next trains at the boarding station current until the traveller has boarded. */
export function createGuidanceDepartures({ current, isShown, refresh }: Options) {
  const client = createTransitClient(appFetch);
  let running: AbortController | undefined;

  const isDue = (trip: RailTrip): boolean =>
    (trip.state.phase === 'approach' || trip.state.phase === 'waiting') &&
    legOf(trip).mode === 'rail' &&
    currentRuntime()?.centralTransitReady === true &&
    pageNow() - trip.departuresAskedAt >= REFRESH_MS;

  async function ask(): Promise<void> {
    const trip = current();
    if (!trip || running || !isShown() || !isDue(trip)) return;
    const [{ context }, leg] = [trip.state, legOf(trip)];
    const request = new AbortController();
    running = request;
    trip.departuresAskedAt = pageNow();
    const { pattern_id = '', boarding_station: station, alighting_station: alighting } = leg;
    // A failure is told by the card, which stops counting down.
    const answer = await client
      .get('departures', { airport: context.airport, pattern_id, station, alighting }, { signal: request.signal })
      .catch(() => null);
    if (running === request) running = undefined;
    if (request.signal.aborted || current() !== trip || legOf(trip) !== leg) return;

    context.offline = answer?.offline ?? true;
    if (answer && !answer.offline) {
      const { next_departures, live_arrivals, headway_reference, transport_meta, server_time } = answer.payload;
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
    running?.abort();
    running = undefined;
  }

  return { ask, cancel };
}
