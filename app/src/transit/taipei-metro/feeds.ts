import { readMetroReport } from '../kit/airport-line/read-report';
import { startFeedPoll } from '../kit/feed-poll';
import type { TaipeiMetroArrivals } from '../kit/next-trains';
import type { A1Feed } from './a1-feed';
import { allEstimates, readTaipeiArrivals } from './arrivals';
import type { CityTrains } from './city-trains';

type TaipeiFeedOptions = {
  cityTrains: CityTrains;
  a1: A1Feed;
  fetcher: typeof fetch;
  /** The device's clock, Unix seconds. */
  clock(): number;
  /** A poll has ended, well or not. */
  onPolled(): void;
};

const POLL_MS = 30_000;

/** Keeps Taipei's arrivals and the airport line's report fresh, and hands them to their trains. */
export function startTaipeiFeeds({ cityTrains, a1, fetcher, clock, onPolled }: TaipeiFeedOptions) {
  let arrivals: TaipeiMetroArrivals | undefined;
  let clockOffset = 0;

  const poll = (airport: string, accept: (payload: unknown) => void, fail: () => void) =>
    startFeedPoll({
      url: `/api/metro?airport=${airport}`,
      periodMs: POLL_MS,
      fetcher,
      onAnswer(payload) {
        accept(payload);
        onPolled();
      },
      onFailure(cause) {
        console.warn(`No trains from the feed of ${airport}`, cause);
        fail();
        onPolled();
      },
    });

  function acceptArrivals(payload: unknown): void {
    arrivals = readTaipeiArrivals(payload);
    if (Number.isFinite(arrivals.server_time)) clockOffset = arrivals.server_time - clock();
    cityTrains.accept(allEstimates(arrivals));
  }

  const polls = [
    poll(
      'RCTP',
      (payload) => a1.ingest(readMetroReport(payload)),
      () => a1.ingest(undefined),
    ),
    poll('TSA', acceptArrivals, () => arrivals && Object.assign(arrivals, { status: 'delayed' })),
  ];

  return {
    get arrivals() {
      return arrivals;
    },
    /** The clock of Taipei's feed. */
    now: () => clock() + clockOffset,
    refresh: () => Promise.all(polls.map(({ refresh }) => refresh())),
    dispose(): void {
      for (const { dispose } of polls) dispose();
    },
  };
}

export type TaipeiFeeds = ReturnType<typeof startTaipeiFeeds>;
