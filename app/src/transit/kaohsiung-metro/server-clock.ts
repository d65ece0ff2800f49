import { asRecord } from '../../core/readers';
import { startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { timeOrNaN } from '../kit/feed-fields';

const REQUEST_INTERVAL_MS = 15_000;

/**
 * Sets the clock to the server's time from /api/metro. Nothing else in the response is used, because the trains run by
 * timetable.
 */
export function syncWithServerClock(fetcher: typeof fetch, clock: PageClock) {
  return startFeed({
    url: '/api/metro?airport=RCKH',
    intervalMs: REQUEST_INTERVAL_MS,
    fetcher,
    clock,
    read: serverTimeOf,
    serverTime: (time) => time, // startFeed sets the clock to it
    onChange() {},
  });
}

function serverTimeOf(snapshot: unknown): number {
  const { airport, mode, stations, server_time } = asRecord(snapshot);
  const time = timeOrNaN(server_time);
  if (airport !== 'RCKH' || mode !== 'station-page-snapshot' || !Array.isArray(stations) || Number.isNaN(time)) {
    throw new Error('wrong metro source');
  }
  return time;
}
