import { fieldsOf, timeOf } from '../kit/feed-fields';
import { startFeedPoll } from '../kit/feed-poll';

const POLL_MS = 15_000;

/** The server's time in Unix seconds, from its snapshots of the station pages. Nothing else of them is used. */
export function startServerClock(fetcher: typeof fetch, clock: () => number) {
  let offset: number | undefined;

  function accept(snapshot: unknown): void {
    const { airport, mode, stations, server_time } = fieldsOf(snapshot);
    const observed = timeOf(server_time) - clock();
    if (airport !== 'RCKH' || mode !== 'station-page-snapshot' || !Array.isArray(stations) || Number.isNaN(observed)) {
      throw new Error('wrong metro source');
    }
    offset = Math.max(offset ?? observed, observed); // a late answer must not pull the clock back
  }

  const poll = startFeedPoll({
    url: '/api/metro?airport=RCKH',
    periodMs: POLL_MS,
    fetcher,
    onAnswer: accept,
    onFailure: (cause) => console.warn("The metro's clock is unavailable", cause),
  });
  return { ...poll, now: () => clock() + (offset ?? 0) };
}
