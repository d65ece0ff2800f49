import type { AppConfig } from '../app-config';
import { type NativeHttp, nativeHttp } from '../native/native-bridge';
import type { PackagedBusData } from '../packages/data';
import { deviceClock } from '../page/device-clock';
import { onVisibilityChange } from '../page/page-visibility';
import { abortError, isAbortError, isLiveAllowed, responseWithParsedBody, withNativeTimeout } from './app-fetch';
import { BRIDGE_DEFAULTS } from './live-responses';

const CACHE_MS = 20_000;
const READ_TIMEOUT_MS = 15_000;
/** How long a page waits for live data. A later response is kept for the next request. */
const MAX_LIVE_WAIT_MS = 2500;

export type BusHandlerOptions = {
  airport: string;
  config: Pick<AppConfig, 'apiBaseUrl'>;
  /** Reads the bus data of the map package, which is used while there is no connection. */
  fixed: () => Promise<PackagedBusData>;
  http?: Pick<NativeHttp, 'get'>;
  now?: () => number;
};

/**
 * Handles requests to /api/bus. Responds with live buses, or with the packaged stops marked as offline if there is no
 * connection. Callers share one request, and its response is reused for 20 s.
 */
export function createBusHandler({
  airport,
  config,
  fixed: readPackagedBusData,
  http = nativeHttp,
  now = deviceClock.now,
}: BusHandlerOptions): typeof fetch {
  let cached: { payload: unknown; at: number } | undefined;
  let pendingRequest: Promise<unknown> | undefined;
  let invalidationCount = 0;

  /** Drops the cached response and the one under way, because they are no longer live after the page was hidden. */
  function invalidate(): void {
    invalidationCount += 1;
    cached = undefined;
    pendingRequest = undefined;
  }
  onVisibilityChange(invalidate);
  window.addEventListener('pagehide', invalidate);

  async function requestLiveData(): Promise<unknown> {
    const { status, data } = await http.get({
      ...BRIDGE_DEFAULTS,
      url: `${config.apiBaseUrl}/api/bus?airport=${encodeURIComponent(airport)}`,
      readTimeout: READ_TIMEOUT_MS,
    });
    const body = data as { airport?: unknown; stops?: unknown } | null;
    if (status < 200 || status > 299 || body?.airport !== airport || !Array.isArray(body.stops))
      throw new Error('No usable bus answer', { cause: status });
    return body;
  }

  /** Returns the live data, or undefined if there is none. */
  async function getLivePayload(): Promise<unknown> {
    if (cached && now() - cached.at < CACHE_MS) return cached.payload;
    pendingRequest ??= requestAndCache();
    return pendingRequest;
  }

  /** Requests live data for all callers. Resolves with undefined if that fails, or if the page was hidden meanwhile. */
  async function requestAndCache(): Promise<unknown> {
    const invalidationsBefore = invalidationCount;
    const wasInvalidated = () => invalidationCount !== invalidationsBefore;
    try {
      const payload = await requestLiveData();
      if (wasInvalidated() || !isLiveAllowed()) return undefined;
      cached = { payload, at: now() };
      return payload;
    } catch {
      return undefined;
    } finally {
      if (!wasInvalidated()) pendingRequest = undefined;
    }
  }

  /** Like `getLivePayload`, but gives up after `MAX_LIVE_WAIT_MS`. Rejects only if the signal aborts. */
  async function waitForLivePayload(signal?: AbortSignal | null): Promise<unknown> {
    try {
      return await withNativeTimeout(getLivePayload, signal, { timeoutMs: MAX_LIVE_WAIT_MS });
    } catch (error) {
      if (isAbortError(error)) throw error;
      return undefined; // after a timeout, because getLivePayload() itself never rejects
    }
  }

  async function createOfflinePayload(): Promise<unknown> {
    const busData = await readPackagedBusData();
    return {
      ...busData,
      realtime: {
        status: 'offline',
        message: '即時資料未更新，顯示離線站點。',
        services: [],
        vehicles: [],
        paths: busData.route_paths ?? [],
        anchors: busData.station_anchors ?? [],
      },
    };
  }

  return async (_input, { method = 'GET', signal } = {}) => {
    if (signal?.aborted) throw abortError();
    if (method.toUpperCase() !== 'GET') return new Response(null, { status: 405 });
    const livePayload = isLiveAllowed() ? await waitForLivePayload(signal) : undefined;
    const payload = livePayload && isLiveAllowed() ? livePayload : await createOfflinePayload();
    if (signal?.aborted) throw abortError();
    return responseWithParsedBody(payload);
  };
}
