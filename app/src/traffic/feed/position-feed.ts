import { parseTrafficSnapshot, type TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { isAppForeground } from '../../runtime/page/sight';
import { appFetch } from '../../runtime/requests/app-fetch';
import type { PageClock } from '../../runtime/requests/page-clock';

const REQUEST_MS = 30_000;

type PositionFeedOptions = {
  icao: string;
  clock: PageClock;
  /** Takes an accepted snapshot in. The next request waits for it. */
  merge(snapshot: TrafficSnapshot): void | Promise<void>;
  /** Nothing new came; the aircraft at hand grow old. */
  onFailure(): void;
  fetcher?: typeof fetch;
  inForeground?: () => boolean;
};

type PositionFeed = {
  /** Never rejects: a failure marks the last snapshot as delayed, and everything else stays as it is. */
  poll(): Promise<void>;
  readonly snapshot: TrafficSnapshot | undefined;
};

export function createPositionFeed({
  icao,
  clock,
  merge,
  onFailure,
  fetcher = appFetch,
  inForeground = isAppForeground,
}: PositionFeedOptions): PositionFeed {
  const url = `/api/flights?airport=${encodeURIComponent(icao)}`;
  let snapshot: TrafficSnapshot | undefined;
  let asking = false;

  async function ask(): Promise<void> {
    const askedAt = clock.now();
    const response = await fetcher(url, { cache: 'no-store', signal: AbortSignal.timeout(REQUEST_MS) });
    if (!response.ok) throw new Error('Feed unavailable');
    const body: unknown = await response.json();
    if (!inForeground()) return;
    const next = parseTrafficSnapshot(body, icao);
    snapshot = next;
    clock.follow(next.serverTime, clock.now() - askedAt);
    await merge(next);
  }

  return {
    async poll() {
      if (asking || !inForeground()) return;
      asking = true;
      try {
        await ask();
      } catch (cause) {
        if (!inForeground()) return;
        console.warn('No new aircraft positions', cause);
        if (snapshot) snapshot.status = 'delayed';
        onFailure();
      } finally {
        asking = false;
      }
    },
    get snapshot() {
      return snapshot;
    },
  };
}
