import { type NativeHttp, type NativeHttpRequest, nativeHttp } from '../native/native-bridge';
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
import { announceSchedule, BRIDGE_DEFAULTS, type LivePath, SLOW_BOARD, SLOW_POSITIONS } from './live-responses';
import { createPreviewGate, readRetryAfterHeader } from './preview-gate';
import { isValidJourneyRequest } from './request-rules';

const JOURNEYS_PREVIEW = '/api/transit/journeys/preview';
const ROUTE_PREVIEW = '/api/transit/route-preview';
const READ_TIMEOUT_MS = 15_000;

/** What the home page may ask the API server. Any other path below /api/ is answered offline. */
const homeApiPaths: Readonly<Record<string, LivePath>> = {
  '/api/transit/national-rail': {},
  '/api/transit/journeys/capabilities': {},
  [JOURNEYS_PREVIEW]: { method: 'POST', readTimeoutMs: 60_000, limitMs: 65_000 },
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

/** The home page's `fetch`: live paths go through the native bridge, everything else stays as it is. */
export function createHomeRouter({
  apiBaseUrl,
  platformFetch,
  http = nativeHttp,
  now,
}: HomeRouterOptions): typeof fetch {
  const previews = createPreviewGate(now);

  async function askServer(url: URL, path: LivePath, init: RequestInit): Promise<Response> {
    const method = path.method ?? 'GET';
    if ((init.method ?? 'GET').toUpperCase() !== method) return new Response(null, { status: 405 });

    const body = method === 'POST' ? parseBody(init.body) : undefined;
    if (method === 'POST' && !isValidBody(url.pathname, body)) return new Response(null, { status: 400 });

    const isPreview = url.pathname === JOURNEYS_PREVIEW;
    const refused = isPreview ? previews.refusal() : undefined;
    if (refused) return jsonResponse(refused.data, refused.status, refused.headers);

    const request: NativeHttpRequest = {
      ...BRIDGE_DEFAULTS,
      url: apiBaseUrl + url.pathname + url.search,
      readTimeout: path.readTimeoutMs ?? READ_TIMEOUT_MS,
    };
    const post = () => http.post({ ...request, headers: { 'Content-Type': 'application/json' }, data: body });
    const send = () => (isPreview ? previews.run(post) : method === 'POST' ? post() : http.get(request));
    const result = await withNativeTimeout(send, init.signal, { timeoutMs: path.limitMs });
    if (init.signal?.aborted) throw abortError();

    if (url.pathname === '/api/island-flights' && result.status === 200) updateAdsbSourceCredit(result.data);
    announceSchedule(url, result);
    const retryAfter = isPreview ? readRetryAfterHeader(result.headers) : undefined;
    return jsonResponse(result.data, result.status, retryAfter ? { 'Retry-After': retryAfter } : {});
  }

  return async (input, init) => {
    const url = requestUrl(input);
    if (!url.pathname.startsWith('/api/')) return platformFetch(input, init);
    const path = Object.hasOwn(homeApiPaths, url.pathname) ? homeApiPaths[url.pathname] : undefined;
    if (!path || !isLiveAllowed()) return offlineResponse();
    if (init?.signal?.aborted) throw abortError();
    try {
      return await askServer(url, path, init ?? {});
    } catch (error) {
      if (isAbortError(error)) throw error;
      return offlineResponse();
    }
  };
}

/** None when the body is no JSON text; no request that the server knows is null itself. */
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
  return (mode === 'walking' || mode === 'taxi') && isPlace(origin) && isPlace(destination);
}

function isPlace(place: unknown): boolean {
  const { latitude, longitude } = (place ?? {}) as Record<string, unknown>;
  const isWithin = (value: unknown, limit: number) => typeof value === 'number' && Math.abs(value) <= limit;
  return isWithin(latitude, 90) && isWithin(longitude, 180);
}
