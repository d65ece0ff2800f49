import { type NativeHttp, type NativeHttpRequest, type NativeHttpResult, nativeHttp } from '../native/native-bridge';
import { updateAdsbSourceCredit } from './adsb-credit';
import {
  abortError,
  isAbortError,
  isLiveAllowed,
  jsonResponse,
  offlineResponse,
  requestUrl,
  withNativeTimeout,
} from './app-fetch';
import {
  BRIDGE_DEFAULTS,
  dispatchIfSchedule,
  type ServerPathSettings,
  SLOW_BOARD,
  SLOW_POSITIONS,
} from './live-responses';
import { createPreviewGate, readRetryAfterHeader } from './preview-gate';
import { isValidJourneyRequest } from './request-rules';

const JOURNEYS_PREVIEW = '/api/transit/journeys/preview';
const ROUTE_PREVIEW = '/api/transit/route-preview';
const READ_TIMEOUT_MS = 15_000;

/** Paths of the API server that the home page may request. All others below /api/ get the offline response. */
const homeApiPaths: Readonly<Record<string, ServerPathSettings>> = {
  '/api/transit/national-rail': {},
  '/api/transit/journeys/capabilities': {},
  [JOURNEYS_PREVIEW]: { method: 'POST', readTimeoutMs: 60_000, timeoutMs: 65_000 },
  [ROUTE_PREVIEW]: { method: 'POST' },
  '/api/transit/route-preview/capabilities': {},
  '/api/transit/bus-route': {},
  '/api/transit/bus-routes': {},
  '/api/transit/catalog': {},
  '/api/transit/stations': {},
  '/api/transit/plan': {},
  '/api/transit/status': {},
  '/api/transit/departures': {},
  '/api/flights': SLOW_POSITIONS,
  '/api/schedule': SLOW_BOARD,
  '/api/environment': {},
  '/api/island-flights': {},
  '/api/airline-brands': {},
  '/api/flight-airports': {},
};

export type HomeRouterOptions = {
  apiBaseUrl: string;
  platformFetch: typeof fetch;
  http?: Pick<NativeHttp, 'get' | 'post'>;
  now?: () => number;
};

/**
 * The home page's `fetch`. Sends requests to the API server through the native bridge, and all others through the
 * browser.
 */
export function createHomeRouter({
  apiBaseUrl,
  platformFetch,
  http = nativeHttp,
  now,
}: HomeRouterOptions): typeof fetch {
  const journeyPreviewGate = createPreviewGate(now);

  function sendToServer(
    { pathname, search }: URL,
    { method, readTimeoutMs = READ_TIMEOUT_MS }: ServerPathSettings,
    body: unknown,
  ): Promise<NativeHttpResult> {
    const request: NativeHttpRequest = {
      ...BRIDGE_DEFAULTS,
      url: apiBaseUrl + pathname + search,
      readTimeout: readTimeoutMs,
    };
    if (method !== 'POST') return http.get(request);
    return http.post({ ...request, headers: { 'Content-Type': 'application/json' }, data: body });
  }

  async function requestFromServer(url: URL, settings: ServerPathSettings, init: RequestInit): Promise<Response> {
    const method = settings.method ?? 'GET';
    if ((init.method ?? 'GET').toUpperCase() !== method) return new Response(null, { status: 405 });

    const body = method === 'POST' ? parseBody(init.body) : undefined;
    if (method === 'POST' && !isValidBody(url.pathname, body)) return new Response(null, { status: 400 });

    const isJourneyPreview = url.pathname === JOURNEYS_PREVIEW;
    const send = () => sendToServer(url, settings, body);
    const sendLimited = () => journeyPreviewGate.sendOrRefuse(send);
    const result = await withNativeTimeout(isJourneyPreview ? sendLimited : send, init.signal, {
      timeoutMs: settings.timeoutMs,
    });
    if (init.signal?.aborted) throw abortError();

    publishToPage(url, result);
    const retryAfter = isJourneyPreview ? readRetryAfterHeader(result.headers) : undefined;
    return jsonResponse(result.data, result.status, retryAfter ? { 'Retry-After': retryAfter } : {});
  }

  return async (input, init) => {
    const url = requestUrl(input);
    if (!url.pathname.startsWith('/api/')) return platformFetch(input, init);
    const path = Object.hasOwn(homeApiPaths, url.pathname) ? homeApiPaths[url.pathname] : undefined;
    if (!path || !isLiveAllowed()) return offlineResponse();
    if (init?.signal?.aborted) throw abortError();
    try {
      return await requestFromServer(url, path, init ?? {});
    } catch (error) {
      if (isAbortError(error)) throw error;
      return offlineResponse();
    }
  };
}

/**
 * Passes a response on to parts of the page that have not requested it: the source of aircraft positions to the credit
 * line, and schedules to the saved trips.
 */
function publishToPage(url: URL, result: NativeHttpResult): void {
  if (url.pathname === '/api/island-flights' && result.status === 200) updateAdsbSourceCredit(result.data);
  dispatchIfSchedule(url, result);
}

/** Parses a request's body. Returns undefined if the body is invalid JSON or the JSON value null. */
function parseBody(body: unknown): unknown {
  try {
    return JSON.parse(body as string) ?? undefined;
  } catch {
    return undefined;
  }
}

const isValidBody = (path: string, body: unknown): boolean =>
  path === JOURNEYS_PREVIEW ? isValidJourneyRequest(body) : isValidRouteRequest(body);

const MAX_ROUTE_REQUEST_LENGTH = 2048;

function isValidRouteRequest(request: unknown): boolean {
  if (!request || JSON.stringify(request).length > MAX_ROUTE_REQUEST_LENGTH) return false;
  const { mode, origin, destination } = request as Record<string, unknown>;
  return (mode === 'walking' || mode === 'taxi') && isValidPosition(origin) && isValidPosition(destination);
}

function isValidPosition(place: unknown): boolean {
  const { latitude, longitude } = (place ?? {}) as Record<string, unknown>;
  const isWithin = (value: unknown, limit: number) => typeof value === 'number' && Math.abs(value) <= limit;
  return isWithin(latitude, 90) && isWithin(longitude, 180);
}
