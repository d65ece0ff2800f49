import { groupBy } from '../../core/group-by';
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

/** The stops of a line in one direction, with the stations where the user boards and alights. */
type TrainService = BoardedPattern<TransitPattern>;

export type DepartureBoardEntry = {
  pattern: TrainService;
  /** True until the first response has arrived. */
  loading: boolean;
  payload?: TransitDepartures;
  offline?: boolean;
};

export type DeparturesRequest = { catalog: TransitCatalog; boardingStationId: string; destinationStationId: string };

/**
 * Returns the train services from the boarding station to the destination. If there is no direct train, returns all
 * services from the boarding station.
 */
function findServicesToShow({ catalog, boardingStationId, destinationStationId }: DeparturesRequest): TrainService[] {
  const directServices = patternsFromStation(catalog, boardingStationId, destinationStationId);
  if (directServices.length > 0) return directServices;
  if (destinationStationId === boardingStationId) return [];
  return patternsFromStation(catalog, boardingStationId);
}

function describeShownTrains({ catalog, boardingStationId, destinationStationId }: DeparturesRequest): string {
  if (!destinationStationId) return '尚未選目的站，顯示各方向列車';
  const hasDirectTrain = patternsFromStation(catalog, boardingStationId, destinationStationId).length > 0;
  return hasDirectTrain ? '依所選目的站顯示可搭乘方向' : '目的站需轉乘，先顯示本站各方向列車';
}

export const departuresCaption = (request: DeparturesRequest): string =>
  `${describeShownTrains(request)} · 請依現場指標確認月台`;

export type DepartureBoard = ReturnType<typeof createDepartureBoard>;

export type DepartureBoardOptions = {
  client: TransitClient;
  /** Returns the stations for which departures are needed, or null if none are needed. */
  getRequest(): DeparturesRequest | null;
  onChange(): void;
};

/**
 * Loads the next trains at the boarding station, and updates them every 90 s. Each train service needs its own request.
 */
export function createDepartureBoard({ client, getRequest, onChange }: DepartureBoardOptions) {
  let entries: DepartureBoardEntry[] = [];
  let currentRequests: AbortController | undefined;
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    currentRequests?.abort();
    clearTimeout(refreshTimer);
  }

  async function requestDepartures(airport: string, entry: DepartureBoardEntry, signal: AbortSignal): Promise<void> {
    const { id: pattern_id, station, alighting } = entry.pattern;
    const response = await client
      .get('departures', { airport, pattern_id, station, alighting }, { signal })
      .catch(() => undefined);
    if (signal.aborted) return;
    entry.loading = false;
    entry.payload = response?.payload; // without it, the board shows that there is no data for this service
    entry.offline = response?.offline;
  }

  /**
   * Creates the departure board's entry for a train service. Previous departures stay visible until new ones are
   * loaded.
   */
  function entryFor(pattern: TrainService): DepartureBoardEntry {
    const previousEntry = entries.find(
      ({ pattern: { id, station, alighting } }) =>
        id === pattern.id && station === pattern.station && alighting === pattern.alighting,
    );
    return previousEntry ? { ...previousEntry, pattern } : { pattern, loading: true };
  }

  /** Shows the train services of the current boarding station, and requests their departures. */
  function reload(): void {
    stop();
    const request = getRequest();
    if (!request) return;
    currentRequests = new AbortController();
    const { signal } = currentRequests;
    entries = findServicesToShow(request).map(entryFor);
    onChange();
    // One choice of the user can reload the board several times in a row. Each reload aborts the signal of the previous
    // one, so that only the last reload sends requests.
    queueMicrotask(() => {
      const isLastReload = !signal.aborted;
      if (isLastReload) void loadDeparturesAndScheduleReload(request.catalog.airport, signal);
    });
  }

  async function loadDeparturesAndScheduleReload(airport: string, signal: AbortSignal): Promise<void> {
    await Promise.all(entries.map((entry) => requestDepartures(airport, entry, signal)));
    if (signal.aborted) return;
    refreshTimer = setTimeout(reload, REFRESH_MS);
    onChange();
  }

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

/** Returns the time until the next train of a service. */
function countdownOf({ pattern, payload, offline }: DepartureBoardEntry, now: number): TrainCountdown {
  const stale = !payload || isTimingStale(payload.transport_meta, payload.server_time, now);
  return nextTrainCountdown(payload, { now: now / 1000, system: pattern.system, offline, stale });
}

const isEarlier = (a: TrainCountdown, b: TrainCountdown): boolean => (a.at ?? Infinity) < (b.at ?? Infinity);

type NextTrain = { entry: DepartureBoardEntry; countdown: TrainCountdown };

/** Returns the next train of each service type, for example the next express and the next commuter train. */
function findNextTrains(entries: readonly DepartureBoardEntry[], now: number): NextTrain[] {
  const nextTrains = new Map<string, NextTrain>();
  for (const entry of entries) {
    const serviceType = entry.pattern.service_type ?? 'metro';
    const countdown = countdownOf(entry, now);
    const earliest = nextTrains.get(serviceType);
    if (!earliest || isEarlier(countdown, earliest.countdown)) nextTrains.set(serviceType, { entry, countdown });
  }
  return [...nextTrains.values()];
}

function findPatternWithMostStops(entries: readonly DepartureBoardEntry[]): TransitPattern {
  const patterns = entries.map(({ pattern }) => pattern);
  return patterns.reduce((longest, pattern) => (pattern.stations.length > longest.stations.length ? pattern : longest));
}

/** Returns the markup for all train services in one direction. The heading says where the longest of them ends. */
function directionMarkup(entries: readonly DepartureBoardEntry[], now: number): string {
  const { destination } = findPatternWithMostStops(entries);
  const rows = findNextTrains(entries, now).map(({ entry, countdown }) =>
    trainRowMarkup(entry.pattern, countdown, entry),
  );
  return `<section class="app-rail-direction"><h4>往 ${escapeHtml(destination)}方向</h4>${rows.join('')}</section>`;
}

const directionKeyOf = ({ pattern: { system, line, direction } }: DepartureBoardEntry): string =>
  JSON.stringify([system, line, direction]);

/** Returns the markup of the departure board. It has a section for each direction. */
export function departureBoardMarkup(
  entries: readonly DepartureBoardEntry[],
  boarding: string,
  now = pageNow(),
): string {
  if (!boarding) return '<p class="app-setting-note">選擇上車站，即可查看各方向下一班車。</p>';
  if (!entries.length) return '<p class="app-setting-note">目前車站尚無可提供的下一班車資訊。</p>';
  const entriesByDirection = groupBy(entries, directionKeyOf);
  return [...entriesByDirection.values()].map((group) => directionMarkup(group, now)).join('');
}
