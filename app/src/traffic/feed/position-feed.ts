import { parseTrafficSnapshot, type TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { type Feed, startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { shouldRequestData } from './listening';

/**
 * The scene shows positions 30 s late. The polling interval, a slow response and the age of the reports must together
 * fit into these 30 s.
 */
export const POLLING = { intervalMs: 15_000, resendAfterMs: 7500 };

type PositionFeedOptions = {
  icao: string;
  clock: PageClock;
  /**
   * Merges a new snapshot into the scene. `isReturn` is set for the first one after the page has become visible again.
   * The next snapshot waits until this one is merged.
   */
  merge(snapshot: TrafficSnapshot, isReturn: boolean): void | Promise<void>;
  /** Called when a request has failed. The known positions are then outdated. */
  onFailure(): void;
  fetcher?: typeof fetch | undefined;
};

/**
 * Requests aircraft positions regularly. After a failure, the last snapshot is marked as delayed, and its positions
 * stay.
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
      const markDelayed = () => {
        if (response) response.status = 'delayed';
        onFailure();
      };
      if (!response || hasFailed) return markDelayed();
      merging = merging
        .then(() => merge(response, isResuming))
        .catch((cause: unknown) => {
          console.warn('New positions could not be taken in', cause);
          markDelayed();
        });
    },
  });
}
