import { parseTrafficSnapshot, type TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { type Feed, startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { isWorthAsking } from './listening';

const EVERY_MS = 15_000;

type PositionFeedOptions = {
  icao: string;
  clock: PageClock;
  /** Takes an accepted snapshot in, the first one since somebody looks again with `isReturn`. The next request waits. */
  merge(snapshot: TrafficSnapshot, isReturn: boolean): void | Promise<void>;
  /** Nothing new came; the aircraft at hand grow old. */
  onFailure(): void;
  fetcher?: typeof fetch | undefined;
};

/** A failure marks the last snapshot as delayed, and everything else stays as it is. */
export const startPositionFeed = ({
  icao,
  clock,
  merge,
  onFailure,
  fetcher,
}: PositionFeedOptions): Feed<TrafficSnapshot> =>
  startFeed({
    url: `/api/flights?airport=${encodeURIComponent(icao)}`,
    everyMs: EVERY_MS,
    clock,
    fetcher,
    isWanted: isWorthAsking,
    read: (payload) => parseTrafficSnapshot(payload, icao),
    serverTime: ({ serverTime }) => serverTime,
    async onChange({ answer, failed, isCatchingUp }) {
      if (answer && !failed) return merge(answer, isCatchingUp);
      if (answer) answer.status = 'delayed';
      onFailure();
    },
  });
