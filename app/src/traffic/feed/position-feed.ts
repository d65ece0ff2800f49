import { parseTrafficSnapshot, type TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { type Feed, startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { shouldRequestData } from './listening';

/**
 * The scene shows positions 30 s late. The interval, a delayed response and the age of the reports together must not
 * exceed that.
 */
export const POLLING = { intervalMs: 15_000, resendAfterMs: 7500 };

type PositionFeedOptions = {
  icao: string;
  clock: PageClock;
  /**
   * Merges an accepted snapshot. `isReturn` marks the first one after the page has become visible again. The next
   * snapshot waits until this one is merged.
   */
  merge(snapshot: TrafficSnapshot, isReturn: boolean): void | Promise<void>;
  /** Called when no new positions arrived, so that the known ones get older. */
  onFailure(): void;
  fetcher?: typeof fetch | undefined;
};

/**
 * Requests positions regularly. After a failure, the last snapshot is marked as delayed, and everything else stays as
 * it is.
 */
export function pollTraffic({ icao, clock, merge, onFailure, fetcher }: PositionFeedOptions): Feed<TrafficSnapshot> {
  let merging = Promise.resolve();
  return startFeed({
    url: `/api/flights?airport=${encodeURIComponent(icao)}`,
    ...POLLING,
    clock,
    fetcher,
    isNeeded: shouldRequestData,
    read: (payload) => parseTrafficSnapshot(payload, icao),
    serverTime: ({ serverTime }) => serverTime,
    onChange({ response, hasFailed, isResuming }) {
      const fail = () => {
        if (response) response.status = 'delayed';
        onFailure();
      };
      if (!response || hasFailed) return fail();
      merging = merging
        .then(() => merge(response, isResuming))
        .catch((cause: unknown) => {
          console.warn('New positions could not be taken in', cause);
          fail();
        });
    },
  });
}
