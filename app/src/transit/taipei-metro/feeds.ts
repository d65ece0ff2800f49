import { startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { readMetroReport } from '../kit/airport-line/read-report';
import type { TaipeiMetroArrivals } from '../kit/next-trains';
import type { AirportLineTrains } from './a1-feed';
import { allEstimates, readTaipeiArrivals } from './arrivals';
import type { CityTrains } from './city-trains';

type TaipeiFeedOptions = {
  cityTrains: CityTrains;
  airportLineTrains: AirportLineTrains;
  fetcher: typeof fetch;
  clock: PageClock;
  /** Called after each request, successful or not. */
  onPolled(): void;
  /** Called for the first response after the page has become visible again. In it, all trains may have moved far. */
  onResume(): void;
};

const REQUEST_INTERVAL_MS = 30_000;

/** Requests Taipei's arrivals and the airport line's report regularly, and passes them to the trains. */
export function startTaipeiFeeds({
  cityTrains,
  airportLineTrains,
  fetcher,
  clock,
  onPolled,
  onResume,
}: TaipeiFeedOptions) {
  let arrivals: TaipeiMetroArrivals | undefined;
  const commonOptions = { intervalMs: REQUEST_INTERVAL_MS, fetcher, clock };
  const airportLine = startFeed({
    ...commonOptions,
    url: '/api/metro?airport=RCTP',
    read: readMetroReport,
    serverTime: ({ server_time }) => server_time,
    onChange({ response, receivedAt, isResuming }) {
      airportLineTrains.ingest(response, receivedAt); // also after a failed request, so that expired trains are removed
      if (isResuming) onResume();
      onPolled();
    },
  });
  const city = startFeed({
    ...commonOptions,
    url: '/api/metro?airport=TSA',
    read: readTaipeiArrivals,
    serverTime: ({ server_time }) => server_time,
    onChange({ response, hasFailed, isResuming }) {
      if (hasFailed && arrivals) Object.assign(arrivals, { status: 'delayed' });
      else if (response) {
        arrivals = response;
        cityTrains.applyEstimates(allEstimates(response));
      }
      if (isResuming) onResume();
      onPolled();
    },
  });

  return {
    get arrivals() {
      return arrivals;
    },
    /**
     * Whether the first response after the page became visible again is still missing. Until then, expired trains must
     * stay.
     */
    get isResuming() {
      return city.isResuming;
    },
    now: clock.nowS,
    refresh: () => Promise.all([airportLine.refresh(), city.refresh()]),
    dispose(): void {
      airportLine.dispose();
      city.dispose();
    },
  };
}

export type TaipeiFeeds = ReturnType<typeof startTaipeiFeeds>;
