import { startFeed } from '../../runtime/requests/feed';
import type { PageClock } from '../../runtime/requests/page-clock';
import { readMetroReport } from '../kit/airport-line/read-report';
import { isFeedLive, isTimetableBased, type MetroReport } from '../kit/airport-line/report';
import type { MetroStation } from '../kit/network-data';

const REQUEST_INTERVAL_MS = 20_000;
const WHILE_LOADING_MS = 2000;
const FAILED_STATUS = { status: 'stale', message: '官方動態暫時無法更新，暫停位置估算' };
const STALLED_STATUS = {
  withTimetable: { status: 'timetable_estimated', message: '無即時區間回報 · 依班次時刻推定' },
  without: { status: 'stale', message: '官方動態逾時，沒有有效班次時刻' },
};

type MetroFeedOptions = {
  stations: readonly MetroStation[];
  fetcher: typeof fetch;
  clock: PageClock;
  /**
   * Called for each new report, with the server's time. `isFirstSinceHidden` is true for the first one after the page
   * became visible again.
   */
  onReport(report: MetroReport, now: number, isFirstSinceHidden: boolean): void;
  /** Called when the report or its status has changed. */
  onChange(): void;
};

/** Requests the report of the Airport MRT regularly. */
export function startMetroFeed({ stations, fetcher, clock, onReport, onChange }: MetroFeedOptions) {
  const names = Object.fromEntries(stations.map(({ id, name }) => [id, name]));
  let report = readMetroReport({
    status: 'loading',
    trains: [],
    station_names: names,
    message: '正在取得官方列車與到站資訊',
  });

  const feed = startFeed({
    url: '/api/metro',
    intervalMs: REQUEST_INTERVAL_MS,
    fetcher,
    clock,
    read: readMetroReport,
    serverTime: ({ server_time }) => server_time,
    nextRequestDelayMs: () => (report.status === 'loading' ? WHILE_LOADING_MS : undefined),
    onChange({ response, receivedAt, hasFailed, isResuming }) {
      if (!hasFailed && response) {
        report = response;
        onReport(report, clock.nowS(), isResuming);
      } else if (!isFeedLive(report, clock.nowS(), receivedAt)) Object.assign(report, FAILED_STATUS);
      onChange();
    },
  });

  return {
    get report() {
      return report;
    },
    /** When the last valid response arrived, by the page clock. */
    get receivedAt() {
      return feed.receivedAt;
    },
    now: clock.nowS,
    stationName(id: string | undefined): string {
      if (!id) return '—';
      return report.station_names[id] || names[id] || id;
    },
    statusText: (): string => (report.status === 'live_estimated' ? '官方區間／發車時刻 · 位置估算' : report.message),
    /**
     * Marks a live report as outdated when it is too old. After the page has become visible again, this waits for the
     * first response.
     */
    expire(now: number): void {
      if (feed.isResuming || report.status !== 'live_estimated') return;
      if (isFeedLive(report, now, feed.receivedAt)) return;
      Object.assign(
        report,
        report.trains.some(isTimetableBased) ? STALLED_STATUS.withTimetable : STALLED_STATUS.without,
      );
      onChange();
    },
    refresh: feed.refresh,
    dispose: feed.dispose,
  };
}

export type MetroFeed = ReturnType<typeof startMetroFeed>;
