import { readMetroReport } from '../kit/airport-line/read-report';
import { isFeedLive, isTimetableBased, type MetroReport } from '../kit/airport-line/report';
import { startFeedPoll } from '../kit/feed-poll';
import type { MetroStation } from '../kit/network-data';

const POLL_MS = 20_000;
const WHILE_LOADING_MS = 2000;
const FAILED = { status: 'stale', message: '官方動態暫時無法更新，暫停位置估算' };
const STALLED = {
  withTimetable: { status: 'timetable_estimated', message: '無即時區間回報 · 依班次時刻推定' },
  without: { status: 'stale', message: '官方動態逾時，沒有有效班次時刻' },
};

type MetroFeedOptions = {
  stations: readonly MetroStation[];
  fetcher: typeof fetch;
  /** The device's clock, Unix seconds. */
  clock(): number;
  /** A new report, and the server's time. What this throws fails the poll. */
  onReport(report: MetroReport, now: number): void;
  /** Report or status have changed. */
  onChange(): void;
};

/** The Airport MRT's last report, kept fresh, and the server's clock. */
export function startMetroFeed({ stations, fetcher, clock, onReport, onChange }: MetroFeedOptions) {
  const names = Object.fromEntries(stations.map(({ id, name }) => [id, name]));
  let clockOffset = 0;

  function accept(payload: unknown): void {
    feed.report = readMetroReport(payload);
    feed.fetchedAt = clock();
    clockOffset = feed.report.server_time - feed.fetchedAt || 0;
    onReport(feed.report, feed.now());
    onChange();
  }

  function mark(state: Pick<MetroReport, 'status' | 'message'>): void {
    Object.assign(feed.report, state);
    onChange();
  }

  const feed = {
    report: readMetroReport({
      status: 'loading',
      trains: [],
      station_names: names,
      message: '正在取得官方列車與到站資訊',
    }),
    /** The last good poll, on the device's clock. */
    fetchedAt: Number.NaN,
    clock,
    now: () => clock() + clockOffset,
    stationName: (id: string | undefined): string => (id && (feed.report.station_names[id] || names[id] || id)) || '—',
    statusText: (): string =>
      feed.report.status === 'live_estimated' ? '官方區間／發車時刻 · 位置估算' : feed.report.message,
    /** A live feed that has stalled no longer passes for live. */
    expire(now: number): void {
      const { report, fetchedAt } = feed;
      if (report.status !== 'live_estimated' || isFeedLive(report, now, fetchedAt, clock())) return;
      mark(report.trains.some(isTimetableBased) ? STALLED.withTimetable : STALLED.without);
    },
  };

  const poll = startFeedPoll({
    url: '/api/metro',
    periodMs: POLL_MS,
    fetcher,
    onAnswer: accept,
    onFailure(cause) {
      console.warn('No report of the Airport MRT', cause);
      mark(FAILED);
    },
    soonMs: () => (feed.report.status === 'loading' ? WHILE_LOADING_MS : undefined),
  });
  return Object.assign(feed, poll);
}

export type MetroFeed = ReturnType<typeof startMetroFeed>;
