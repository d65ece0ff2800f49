import type { Vector3 } from 'three';
import { deviceClock } from '../../runtime/page/device-clock';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { appFetch } from '../../runtime/requests/app-fetch';
import { pageClock } from '../../runtime/requests/page-clock';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import type { AudioSurroundings } from '../kit/sound/clip-player';
import type { NationalRailModel } from './layer';
import { chime, createDepartureAudio, hasChimed } from './services/chime';
import {
  fetchNationalRailDepartures,
  type NationalDepartureRow,
  type NationalRailDepartures,
  POLL_MS,
} from './services/departures';
import { createNationalTrainTracker } from './services/tracker';
import type { NationalTrain, OnTrain } from './trains/train-pool';

export type NationalTrainLabels = {
  tick(frameMs: number): void;
  /** Returns a station's departures. The regular requests and an open board share one response. */
  read(stationId: string): Promise<NationalRailDepartures>;
  /** Whether the scene plays the departure chime. If not, an open board does. */
  sceneAudio: boolean;
  dispose(): void;
};
export type NationalTrainLabelOptions = {
  audibleStation?(): string | null;
  fetcher?: typeof appFetch;
  audio?: AudioSurroundings;
};

const DRAW_MS = 32;
const LAYOUT_MS = 80;
const REQUESTS_AT_ONCE = 4;
/**
 * Delay before failed requests are repeated. It doubles each time. Typically, the first requests after a phone wakes up
 * fail.
 */
const FIRST_RETRY_MS = 5000;
const AUDIBLE = { cameraM: 1200, stationM: 320 };
const LABEL_TITLE = 'TDX 班次 · 列車位置依車站時間推估';

const bindings = new WeakMap<NationalRailModel, NationalTrainLabels>();
export const trainLabelsOf = (layer: NationalRailModel): NationalTrainLabels | undefined => bindings.get(layer);

const createOutdatedError = () => new DOMException('The departures are no longer wanted', 'AbortError');

/**
 * Runs the trains of a layer: requests the departures of all stations, moves the trains, labels them and plays the
 * chime.
 */
export function bindNationalTrainLabels(
  airport: string,
  layer: NationalRailModel,
  createLabel: (train: NationalTrain) => HTMLElement,
  invalidateLabels: () => void,
  { audibleStation, fetcher, audio: surroundings }: NationalTrainLabelOptions = {},
): NationalTrainLabels {
  bindings.get(layer)?.dispose();
  for (const train of layer.trains) layer.hideTrain(train);
  const tracker = createNationalTrainTracker();
  const labels = new Map<NationalTrain, { element: HTMLElement; row: NationalDepartureRow | null }>();
  const requests = new Map<string, { at: number; answer: Promise<NationalRailDepartures> }>();
  const lifetime = new AbortController();
  /** Replaced whenever the page becomes hidden or visible. Responses to earlier requests are dropped. */
  let generation = new AbortController();
  let mustPlaceTrainsAgain = false;
  let isPolling = false;
  let nextPollAt = 0;
  let retryMs = FIRST_RETRY_MS;
  let nextDrawAt = 0;
  let nextLayoutAt = 0;
  let audibleStationId: string | null = null;

  const hasHighSpeed = [...layer.routes.values()].some(({ stop }) => stop.system === 'THSR');
  const settings = surroundings?.settings ?? getSoundSettings();
  const audio =
    audibleStation && hasHighSpeed
      ? createDepartureAudio(settings, lifetime.signal, () => audibleStationId !== null, surroundings)
      : undefined;
  const isActive = () => !lifetime.signal.aborted && isPageVisible() && layer.root.visible;

  /** Requests a station's departures, and moves the trains by them from then on. */
  async function requestDepartures(stationId: string): Promise<NationalRailDepartures> {
    const { signal } = generation;
    const payload = await fetchNationalRailDepartures(airport, stationId, signal, fetcher);
    if (signal.aborted) throw createOutdatedError();
    const now = pageClock.nowS();
    const hadValidRows = tracker.hasValidRows(stationId, now);
    tracker.ingest(stationId, payload, now);
    if (!hadValidRows && tracker.hasValidRows(stationId, now)) mustPlaceTrainsAgain = true;
    return payload;
  }

  function read(stationId: string): Promise<NationalRailDepartures> {
    if (!isActive()) return Promise.reject(createOutdatedError());
    const lastRequest = requests.get(stationId);
    const isReusable = lastRequest !== undefined && deviceClock.now() - lastRequest.at < POLL_MS;
    if (isReusable) return lastRequest.answer;
    const answer = requestDepartures(stationId);
    requests.set(stationId, { at: deviceClock.now(), answer });
    return answer;
  }

  /** Requests the departures of all stations. `startedAt` is the timestamp of the current frame, in milliseconds. */
  async function poll(startedAt: number): Promise<void> {
    const { signal } = generation;
    isPolling = true;
    const hasFailed = await requestAllStations(signal);
    if (signal.aborted) return;
    isPolling = false;
    if (hasFailed) nextPollAt = startedAt + retryMs;
    retryMs = hasFailed ? Math.min(2 * retryMs, POLL_MS) : FIRST_RETRY_MS;
  }

  /** Requests each station's departures, a few at a time. Returns whether a request failed. */
  async function requestAllStations(signal: AbortSignal): Promise<boolean> {
    // Forgets the requests that were sent late in the last round. They are younger than the polling interval, so `read`
    // would return their responses again.
    for (const [stationId, { at }] of requests) if (deviceClock.now() - at > POLL_MS / 2) requests.delete(stationId);
    const remainingIds = [...layer.stations.keys()];
    let hasFailed = false;
    async function requestRemaining(): Promise<void> {
      while (remainingIds.length && isActive() && !signal.aborted) {
        const stationId = remainingIds.shift()!;
        await read(stationId).catch((cause) => {
          if (signal.aborted) return;
          console.warn('No new departures', cause);
          requests.delete(stationId);
          hasFailed = true;
        });
      }
    }
    await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, requestRemaining));
    return hasFailed;
  }

  const showLabel: OnTrain = (train, row) => {
    if (row && !labels.has(train)) labels.set(train, { element: createLabel(train), row: null });
    const label = labels.get(train);
    if (!label || label.row === row) return;
    label.row = row;
    const text = row ? `${row.train} 次 · 往 ${row.destination}` : '';
    if (label.element.textContent === text) return;
    label.element.textContent = text;
    label.element.title = row ? LABEL_TITLE : '';
    invalidateLabels();
  };

  const hasNotChimed = (row: NationalDepartureRow) => !hasChimed(audibleStationId!, row, pageClock.nowS());

  function updateChime(now: number): void {
    if (!audio) return;
    const station = isActive() ? audibleStation!() : null;
    if (station !== audibleStationId) {
      audibleStationId = station;
      audio.stop();
      audio.prepare();
    }
    const row = audibleStationId && tracker.recentDeparture(audibleStationId, now, hasNotChimed);
    if (row) chime(audio, audibleStationId!, row, now);
  }

  function tick(frameMs: number): void {
    const now = pageClock.nowS();
    if (!isActive()) {
      updateChime(now);
      return;
    }
    if (!isPolling && frameMs >= nextPollAt) {
      nextPollAt = frameMs + POLL_MS;
      void poll(frameMs);
    }
    if (frameMs < nextDrawAt) return;
    nextDrawAt = frameMs + DRAW_MS;
    const services = tracker.active(layer.routes, now);
    // Until now, positions were estimated without this station's departures, and may be wrong by a kilometre. A train
    // that is too far ahead would wait for minutes. So all trains are removed first, and placed again.
    if (mustPlaceTrainsAgain) removeAllTrains(now);
    mustPlaceTrainsAgain = false;
    layer.drawServices(services, showLabel, now);
    if (!isPolling) layer.setAwaitingBoards(false);
    updateChime(now);
    if (services.size === 0 || frameMs < nextLayoutAt) return;
    nextLayoutAt = frameMs + LAYOUT_MS;
    invalidateLabels();
  }

  function removeAllTrains(now: number): void {
    const noServices = new Map();
    layer.drawServices(noServices, showLabel, now);
  }

  function restart(): void {
    audibleStationId = null;
    audio?.stop();
    generation.abort();
    generation = new AbortController();
    requests.clear();
    isPolling = false;
    nextPollAt = nextDrawAt = 0;
    retryMs = FIRST_RETRY_MS;
    layer.setAwaitingBoards(isActive());
    if (isActive()) return;
    removeAllTrains(pageClock.nowS());
    invalidateLabels();
  }
  onVisibilityChange(restart, lifetime.signal);

  const binding: NationalTrainLabels = {
    tick,
    read,
    sceneAudio: audibleStation !== undefined,
    dispose() {
      if (lifetime.signal.aborted) return;
      lifetime.abort();
      restart();
      bindings.delete(layer);
    },
  };
  bindings.set(layer, binding);
  return binding;
}

/** Returns the id of the nearest high-speed station if it is close enough to hear its chime. */
export function nearbyHighSpeedStation(
  layer: NationalRailModel,
  target: Vector3,
  cameraPosition: Vector3,
): string | null {
  if (!layer.root.visible || cameraPosition.distanceTo(target) > AUDIBLE.cameraM) return null;
  let nearest: string | null = null;
  let maxDistance = AUDIBLE.stationM;
  for (const { stop } of layer.routes.values()) {
    const distance = Math.hypot(stop.point[0] - target.x, stop.point[1] - target.z);
    if (stop.system !== 'THSR' || distance > maxDistance) continue;
    nearest = stop.id;
    maxDistance = distance;
  }
  return nearest;
}
