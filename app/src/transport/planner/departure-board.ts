import { escapeHtml } from '../../core/text';
import type { TransitClient } from '../../journeys/transit/client';
import { nextTrainCountdown, type TrainCountdown, trainRowMarkup } from '../../journeys/transit/next-train';
import {
  isTimingStale,
  type TransitCatalog,
  type TransitDepartures,
  type TransitPattern,
} from '../../journeys/transit/responses';
import { type BoardedPattern, patternsFromStation } from '../../journeys/transit/stations';
import { pageNow } from '../../runtime/requests/page-clock';

const REFRESH_MS = 90_000;

export type DepartureBoardEntry = {
  pattern: BoardedPattern<TransitPattern>;
  /** Nothing has been heard of it yet. */
  loading: boolean;
  payload?: TransitDepartures;
  offline?: boolean;
};

export type BoardWish = { catalog: TransitCatalog; boarding: string; destination: string };

/** The trains that go to the destination; where that needs a change, those of all directions. */
function patternsOf({ catalog, boarding, destination }: BoardWish): BoardedPattern<TransitPattern>[] {
  const direct = patternsFromStation(catalog, boarding, destination);
  return direct.length || destination === boarding ? direct : patternsFromStation(catalog, boarding);
}

export function boardCaption({ catalog, boarding, destination }: BoardWish): string {
  const isDirect = patternsFromStation(catalog, boarding, destination).length > 0;
  const shown = !destination
    ? '尚未選目的站，顯示各方向列車'
    : isDirect
      ? '依所選目的站顯示可搭乘方向'
      : '目的站需轉乘，先顯示本站各方向列車';
  return `${shown} · 請依現場指標確認月台`;
}

export type DepartureBoardOptions = {
  client: TransitClient;
  /** None while nothing is to be asked. */
  getWish(): BoardWish | null;
  onChange(): void;
};

/** The next trains at the boarding station: one request for each pattern, and the next batch 90 s after the last answer. */
export function createDepartureBoard({ client, getWish, onChange }: DepartureBoardOptions) {
  let entries: DepartureBoardEntry[] = [];
  let batch: AbortController | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    batch?.abort();
    clearTimeout(timer);
  }

  async function ask(airport: string, entry: DepartureBoardEntry, signal: AbortSignal): Promise<void> {
    const { id: pattern_id, station, alighting } = entry.pattern;
    // A pattern that fails has no payload, and its row says so.
    const answer = await client
      .get('departures', { airport, pattern_id, station, alighting }, { signal })
      .catch(() => undefined);
    if (!signal.aborted) Object.assign(entry, { payload: undefined, offline: undefined, ...answer, loading: false });
  }

  /** With what the last batch has heard of it, until this one has heard more. */
  function entryOf(pattern: BoardedPattern<TransitPattern>): DepartureBoardEntry {
    const last = entries.find(
      ({ pattern: { id, station, alighting } }) =>
        id === pattern.id && station === pattern.station && alighting === pattern.alighting,
    );
    return last ? { ...last, pattern } : { pattern, loading: true };
  }

  async function load(): Promise<void> {
    stop();
    const wish = getWish();
    if (!wish) return;
    batch = new AbortController();
    const { signal } = batch;
    entries = patternsOf(wish).map(entryOf);
    onChange();
    await Promise.resolve(); // one choice may change several things, each of which asks for a new board
    if (signal.aborted) return;
    await Promise.all(entries.map((entry) => ask(wish.catalog.airport, entry, signal)));
    if (signal.aborted) return;
    timer = setTimeout(reload, REFRESH_MS);
    onChange();
  }

  const reload = () => void load();

  return {
    get entries(): readonly DepartureBoardEntry[] {
      return entries;
    },
    reload,
    stop,
    clear(): void {
      stop();
      entries = [];
    },
  };
}

type Row = { entry: DepartureBoardEntry; countdown: TrainCountdown };
type Direction = { longest: TransitPattern; rows: Map<string, Row> };

/** A section for each direction, and in it the earliest train of each kind. */
export function departureBoardMarkup(
  entries: readonly DepartureBoardEntry[],
  boarding: string,
  now = pageNow(),
): string {
  if (!boarding) return '<p class="app-setting-note">選擇上車站，即可查看各方向下一班車。</p>';
  if (!entries.length) return '<p class="app-setting-note">目前車站尚無可提供的下一班車資訊。</p>';

  const directions = new Map<string, Direction>();
  for (const entry of entries) {
    const { pattern, payload, offline } = entry;
    const key = JSON.stringify([pattern.system, pattern.line, pattern.direction]);
    const direction = directions.get(key) ?? { longest: pattern, rows: new Map<string, Row>() };
    directions.set(key, direction);
    if (pattern.stations.length > direction.longest.stations.length) direction.longest = pattern;
    const stale = !payload || isTimingStale(payload.transport_meta, payload.server_time, now);
    const countdown = nextTrainCountdown(payload, { now: now / 1000, system: pattern.system, offline, stale });
    const service = pattern.service_type ?? 'metro';
    const kept = direction.rows.get(service);
    if (!kept || (countdown.at ?? Infinity) < (kept.countdown.at ?? Infinity))
      direction.rows.set(service, { entry, countdown });
  }

  return [...directions.values()]
    .map(({ longest, rows }) => {
      const trains = [...rows.values()].map(({ entry, countdown }) => trainRowMarkup(entry.pattern, countdown, entry));
      return `<section class="app-rail-direction"><h4>往 ${escapeHtml(longest.destination)}方向</h4>${trains.join('')}</section>`;
    })
    .join('');
}
