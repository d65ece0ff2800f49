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
  tick(frameTimeMs: number): void;
  /** Returns a station's departures. The labels and the station's departure board share one response. */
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
  { audibleStation: findAudibleStation, fetcher, audio: surroundings }: NationalTrainLabelOptions = {},
): NationalTrainLabels {
  bindings.get(layer)?.dispose();
  for (const train of layer.trains) layer.hideTrain(train);
  const tracker = createNationalTrainTracker();
  const labels = new Map<NationalTrain, { element: HTMLElement; row: NationalDepartureRow | null }>();
  const requests = new Map<string, { at: number; answer: Promise<NationalRailDepartures> }>();
  const lifetime = new AbortController();
  /** Replaced whenever the page becomes hidden or visible. Responses to earlier requests are dropped. */
  let requestsController = new AbortController();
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
    findAudibleStation && hasHighSpeed
      ? createDepartureAudio(settings, lifetime.signal, () => audibleStationId !== null, surroundings)
      : undefined;
  const isActive = () => !lifetime.signal.aborted && isPageVisible() && layer.root.visible;

  /** Requests a station's departures. From then on, the positions of the trains are estimated from them. */
  async function requestDepartures(stationId: string): Promise<NationalRailDepartures> {
    const { signal } = requestsController;
    const payload = await fetchNationalRailDepartures(airport, stationId, signal, fetcher);
    if (signal.aborted) throw createOutdatedError();
    const now = pageClock.nowS();
    const hadValidRows = tracker.hasValidRows(stationId, now);
    tracker.ingest(stationId, payload, now);
    if (!hadValidRows && tracker.hasValidRows(stationId, now)) mustPlaceTrainsAgain = true;
    return payload;
  }

  function fetchOrReuseDepartures(stationId: string): Promise<NationalRailDepartures> {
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
    const { signal } = requestsController;
    isPolling = true;
    const haveAllSucceeded = await requestAllStations(signal);
    if (signal.aborted) return;
    isPolling = false;
    if (haveAllSucceeded) {
      retryMs = FIRST_RETRY_MS;
      return;
    }
    nextPollAt = startedAt + retryMs;
    retryMs = Math.min(2 * retryMs, POLL_MS);
  }

  /** Requests each station's departures, a few at a time. Returns whether all requests succeeded. */
  async function requestAllStations(signal: AbortSignal): Promise<boolean> {
    // Forgets requests after only half the polling interval: those from late in the last round are not a whole interval
    // old yet, but must be repeated in this round.
    for (const [stationId, { at }] of requests) if (deviceClock.now() - at > POLL_MS / 2) requests.delete(stationId);
    const remainingIds = [...layer.stations.keys()];
    let haveAllSucceeded = true;
    async function requestRemaining(): Promise<void> {
      while (remainingIds.length && isActive() && !signal.aborted) {
        const stationId = remainingIds.shift()!;
        await fetchOrReuseDepartures(stationId).catch((cause) => {
          if (signal.aborted) return;
          console.warn('No new departures', cause);
          requests.delete(stationId);
          haveAllSucceeded = false;
        });
      }
    }
    await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, requestRemaining));
    return haveAllSucceeded;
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

  const isChimeDue = (row: NationalDepartureRow) => !hasChimed(audibleStationId!, row, pageClock.nowS());

  function updateChime(now: number): void {
    if (!audio) return;
    const station = isActive() ? findAudibleStation!() : null;
    if (station !== audibleStationId) {
      audibleStationId = station;
      audio.stop();
      audio.prepare();
    }
    const row = audibleStationId && tracker.recentDeparture(audibleStationId, now, isChimeDue);
    if (row) chime(audio, audibleStationId!, row, now);
  }

  function tick(frameTimeMs: number): void {
    const now = pageClock.nowS();
    if (!isActive()) {
      updateChime(now);
      return;
    }
    if (!isPolling && frameTimeMs >= nextPollAt) {
      nextPollAt = frameTimeMs + POLL_MS;
      void poll(frameTimeMs);
    }
    if (frameTimeMs < nextDrawAt) return;
    nextDrawAt = frameTimeMs + DRAW_MS;
    const services = tracker.active(layer.routes, now);
    // A station's first departures have arrived. Positions that were estimated without them may be wrong by a
    // kilometre, and a train that is too far ahead would wait for minutes. So all trains are removed first, and placed
    // again.
    if (mustPlaceTrainsAgain) removeAllTrains(now);
    mustPlaceTrainsAgain = false;
    layer.drawServices(services, showLabel, now);
    if (!isPolling) layer.setAwaitingDepartures(false);
    updateChime(now);
    if (services.size === 0 || frameTimeMs < nextLayoutAt) return;
    nextLayoutAt = frameTimeMs + LAYOUT_MS;
    invalidateLabels();
  }

  function removeAllTrains(now: number): void {
    const noServices = new Map();
    layer.drawServices(noServices, showLabel, now);
  }

  function reset(): void {
    audibleStationId = null;
    audio?.stop();
    requestsController.abort();
    requestsController = new AbortController();
    requests.clear();
    isPolling = false;
    nextPollAt = nextDrawAt = 0;
    retryMs = FIRST_RETRY_MS;
    layer.setAwaitingDepartures(isActive());
    if (isActive()) return;
    removeAllTrains(pageClock.nowS());
    invalidateLabels();
  }
  onVisibilityChange(reset, lifetime.signal);

  const binding: NationalTrainLabels = {
    tick,
    read: fetchOrReuseDepartures,
    sceneAudio: findAudibleStation !== undefined,
    dispose() {
      if (lifetime.signal.aborted) return;
      lifetime.abort();
      reset();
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
  let nearestDistance = AUDIBLE.stationM; // stations farther away are ignored
  for (const { stop } of layer.routes.values()) {
    const distance = Math.hypot(stop.point[0] - target.x, stop.point[1] - target.z);
    if (stop.system !== 'THSR' || distance > nearestDistance) continue;
    nearest = stop.id;
    nearestDistance = distance;
  }
  return nearest;
}
