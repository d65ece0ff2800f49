import { parseTrafficSnapshot, type TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { type Feed, startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { isWorthAsking } from './listening';

/** The scene is half a minute behind, and reports are some seconds old: an answer must not be late by more than the rest. */
export const POSITIONS = { intervalMs: 15_000, resendAfterMs: 7500 };

type PositionFeedOptions = {
  icao: string;
  clock: PageClock;
  /** Takes an accepted snapshot in, the first one since somebody looks again with `isReturn`. The next one waits for it. */
  merge(snapshot: TrafficSnapshot, isReturn: boolean): void | Promise<void>;
  /** Nothing new came; the aircraft at hand grow old. */
  onFailure(): void;
  fetcher?: typeof fetch | undefined;
};

/** A failure marks the last snapshot as delayed, and everything else stays as it is. */
export function pollTraffic({ icao, clock, merge, onFailure, fetcher }: PositionFeedOptions): Feed<TrafficSnapshot> {
  let merging = Promise.resolve();
  return startFeed({
    url: `/api/flights?airport=${encodeURIComponent(icao)}`,
    ...POSITIONS,
    clock,
    fetcher,
    isNeeded: isWorthAsking,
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
