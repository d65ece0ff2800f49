import { decodeBase64 } from '../../core/base64';
import { type NativeHttp, type NativeHttpRequest, type NativeHttpResult, nativeHttp } from '../native/native-bridge';
import { isUnpackagedLandmarkFile, type PackageData } from '../packages/data';
import { yieldToMain } from '../page/yield-to-main';
import { updateAdsbSourceCredit } from './adsb-credit';
import {
  abortError,
  isAbortError,
  isLiveAllowed,
  offlineResponse,
  requestPath,
  requestUrl,
  responseWithParsedBody,
  withNativeTimeout,
} from './app-fetch';
import type { ConnectionNote } from './connection-note';
import {
  BRIDGE_DEFAULTS,
  dispatchIfSchedule,
  type ServerPathSettings,
  SLOW_BOARD,
  SLOW_POSITIONS,
} from './live-responses';

const ANNOUNCEMENT_PATH = '/api/announcement';
const READ_TIMEOUT_MS = 10_000;

/** Paths of the API server that an airport page may request. All others below /api/ get the offline response. */
const sceneApiPaths: Readonly<Record<string, ServerPathSettings>> = {
  '/api/transit/national-rail': {},
  '/api/flights': SLOW_POSITIONS,
  '/api/schedule': SLOW_BOARD,
  '/api/flight-board': {},
  '/api/environment': {},
  '/api/metro': {},
  '/api/airline-brands': {},
  '/api/health': {},
  '/api/voice': {},
  [ANNOUNCEMENT_PATH]: { method: 'POST', readTimeoutMs: 90_000 },
  '/api/pov/status': {},
  '/api/airport-music': {},
};

/**
 * Returns the server's URL for a request, or undefined if the page may not send it. Adds the page's airport unless the
 * request names one.
 */
function sceneApiUrl(url: RequestInfo | URL, airport: string, apiBaseUrl: string): URL | undefined {
  const { pathname, search } = requestUrl(url);
  if (!Object.hasOwn(sceneApiPaths, pathname)) return undefined;
  const target = new URL(pathname + search, apiBaseUrl);
  const isSameForAllAirports = pathname === '/api/airline-brands';
  if (!isSameForAllAirports && !target.searchParams.has('airport')) target.searchParams.set('airport', airport);
  return target;
}

export type PackageAudio = {
  /** Returns a local URL for a packaged file, or the argument itself if that file is not available. */
  url(pathOrUrl: string): Promise<string>;
  /**
   * Creates a spoken announcement on the device. Resolves to null if that is not possible and the server must create
   * it. Rejects only if aborted.
   */
  announcement(requestBody?: string, signal?: AbortSignal | null): Promise<Response | null>;
};

export type SceneRouterOptions = {
  airport: string;
  apiBaseUrl: string;
  packageData: PackageData;
  audio: PackageAudio;
  busHandler: typeof fetch;
  note: Pick<ConnectionNote, 'set'>;
  platformFetch: typeof fetch;
  http?: Pick<NativeHttp, 'request'>;
};

/**
 * An airport page's `fetch`. Takes files from the installed map package, live data from the API server and everything
 * else from the browser.
 */
export function createSceneRouter({
  airport,
  apiBaseUrl,
  packageData,
  audio,
  busHandler,
  note: connectionNote,
  platformFetch,
  http = nativeHttp,
}: SceneRouterOptions): typeof fetch {
  const appFiles = new Set(['/static/audio/hsr-departure.mp3', `/static/data/national-rail-${airport}.json`]);

  async function requestFromServer(serverUrl: URL, init: RequestInit): Promise<Response> {
    const { method: allowedMethod = 'GET' } = sceneApiPaths[serverUrl.pathname];
    const method = (init.method ?? 'GET').toUpperCase();
    if (method !== allowedMethod) return new Response(null, { status: 405 });
    if (serverUrl.pathname === ANNOUNCEMENT_PATH) return requestAnnouncement(serverUrl, init);

    const result = await callServer(serverUrl, init);
    if (serverUrl.pathname === '/api/flights' && result.status === 200) updateAdsbSourceCredit(result.data);
    dispatchIfSchedule(serverUrl, result);
    connectionNote.set(isSuccess(result) ? 'live' : 'refused');
    return responseWithParsedBody(result.data, result.status);
  }

  /** Creates the announcement on the device or, if that is not possible, requests it from the server. */
  async function requestAnnouncement(serverUrl: URL, init: RequestInit): Promise<Response> {
    const createdOnDevice = await audio.announcement(String(init.body ?? ''), init.signal);
    if (createdOnDevice) return createdOnDevice;
    const data: unknown = JSON.parse(String(init.body ?? '{}'));
    return announcementResponse(await callServer(serverUrl, init, { data, responseType: 'arraybuffer' }));
  }

  async function callServer(
    serverUrl: URL,
    init: RequestInit,
    options: Partial<NativeHttpRequest> = {},
  ): Promise<NativeHttpResult> {
    const { method = 'GET', readTimeoutMs = READ_TIMEOUT_MS, timeoutMs } = sceneApiPaths[serverUrl.pathname];
    const requestNatively = () =>
      http.request({
        ...BRIDGE_DEFAULTS,
        url: serverUrl.href,
        method,
        headers: Object.fromEntries(new Headers(init.headers)),
        readTimeout: readTimeoutMs,
        ...options,
      });
    const result = await withNativeTimeout(requestNatively, init.signal, { timeoutMs });
    await yieldToMain(); // The bridge has just parsed the body in this task, so the work on it starts in a new one.
    if (init.signal?.aborted) throw abortError();
    return result;
  }

  async function fetchLiveData(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
    const serverUrl = sceneApiUrl(input, airport, apiBaseUrl);
    if (!serverUrl) return offlineResponse();
    if (!isLiveAllowed()) {
      connectionNote.set('offline');
      return offlineResponse();
    }
    if (init.signal?.aborted) throw abortError();
    try {
      return await requestFromServer(serverUrl, init);
    } catch (error) {
      if (isAbortError(error)) throw error;
      connectionNote.set('failed');
      return offlineResponse();
    }
  }

  return async (input, init) => {
    const path = requestPath(input);
    if (appFiles.has(path) || isUnpackagedLandmarkFile(path, airport)) return platformFetch(input, init);
    if (path.startsWith('/static/audio/')) return platformFetch(await audio.url(addressOf(input)), init);
    if (path === '/api/bus') return busHandler(input, init);
    if (packageData.has(path)) return packageData.respond(input, init);
    if (path.startsWith('/api/')) return fetchLiveData(input, init);
    return platformFetch(input, init);
  };
}

const addressOf = (input: RequestInfo | URL): string =>
  typeof input === 'object' && 'url' in input ? input.url : String(input);

const isSuccess = ({ status }: NativeHttpResult): boolean => status >= 200 && status <= 299;

/** The bridge returns sound as base64 text. Errors remain JSON. */
function announcementResponse(result: NativeHttpResult): Response {
  const { status, data } = result;
  const headers = new Headers(result.headers);
  const isAudio = isSuccess(result) && headers.get('Content-Type')?.startsWith('audio/') && typeof data === 'string';
  if (!isAudio) return new Response(JSON.stringify(data), { status, headers });
  return new Response(decodeBase64(data.replace(/\s+/g, '')), { status, headers });
}
