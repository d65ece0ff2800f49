import { convertFileSrc } from '../native/native-bridge';
import { requestUrl, responseWithParsedBody, withNativeTimeout } from '../requests/app-fetch';
import type { MapPackageStatus, MapPackagesPlugin } from './map-packages';
import {
  isKnownOutdatedMetroNetwork,
  patchKaohsiungGroundCapability,
  patchPackagedAirport,
} from './packaged-corrections';

/** Whether the path is Songshan's landmark file, which comes with the app and not with the map package. */
export const isUnpackagedLandmarkFile = (path: string, airport: string): boolean =>
  airport === 'RCSS' && path === '/static/data/taipei-landmark-sites.json';

/** The package's scene data. Only `context`, the list of surrounding buildings, is used here. */
type PackagedAirport = { context?: unknown[] } & Record<string, unknown>;
/** An airport's bus data in the map package: the stops and, in some packages, the routes. */
export type PackagedBusData = {
  airport: string;
  stops: unknown[];
  sources: unknown[];
  route_paths?: unknown[];
  station_anchors?: unknown[];
};

export type PackageDataOptions = {
  airport: string;
  status: MapPackageStatus;
  maps: Pick<MapPackagesPlugin, 'resourceUrl'>;
  platformFetch: typeof fetch;
};

/** Responds to requests with files of the installed map package. Rejects if a file cannot be read. */
export function createPackageData({ airport, status, maps, platformFetch }: PackageDataOptions) {
  const { resources, rendererContract } = status;
  let airportRequest: Promise<PackagedAirport> | undefined;
  let busRequest: Promise<PackagedBusData> | undefined;

  const has = (path: string): boolean => Object.hasOwn(resources, path);

  async function fetchFile(path: string, init?: RequestInit): Promise<Response> {
    const { uri } = await maps.resourceUrl({ airport, path: resources[path] });
    return platformFetch(convertFileSrc(uri), init);
  }

  async function readJson<Body>(path: string): Promise<Body> {
    const response = await fetchFile(path);
    if (!response.ok) throw new Error(`${resources[path]}: HTTP ${response.status}`);
    return response.json() as Promise<Body>;
  }

  async function readCorrectedAirport(): Promise<PackagedAirport> {
    const context = { airport, rendererContract };
    const data = await readJson<PackagedAirport>('/api/airport');
    return patchPackagedAirport(patchKaohsiungGroundCapability(data, context), context);
  }

  /**
   * Returns the airport's scene data, the largest file of the package. A page may request the view "core" first, which
   * lacks the surrounding buildings, and the full data next. The file is read once for both, and kept in memory only
   * until the full response.
   */
  async function respondWithAirport(view: string | null, signal?: AbortSignal | null): Promise<Response> {
    const request = (airportRequest ??= readCorrectedAirport());
    const forgetData = () => {
      if (airportRequest === request) airportRequest = undefined;
    };
    request.catch(forgetData);
    const data = await withNativeTimeout(() => request, signal);
    const isFullDataRequestedNext = view === 'core';
    if (isFullDataRequestedNext) return responseWithParsedBody({ ...data, context: [] });
    forgetData();
    return responseWithParsedBody(data);
  }

  async function respondWithMetroNetwork(): Promise<Response> {
    const network = await readJson('/api/metro/network');
    return (await isKnownOutdatedMetroNetwork(network))
      ? platformFetch('/static/data/native-metro-network.json')
      : responseWithParsedBody(network);
  }

  function respond(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
    const { pathname, searchParams } = requestUrl(input);
    if (pathname === '/api/airport') return respondWithAirport(searchParams.get('view'), init?.signal);
    if (pathname === '/api/metro/network' && airport === 'RCTP') return respondWithMetroNetwork();
    return fetchFile(pathname, init);
  }

  /** Reads the package's bus data once. Without such a file, there are no stops. */
  function readBusData(): Promise<PackagedBusData> {
    if (!has('/api/bus')) return Promise.resolve({ airport, stops: [], sources: [] });
    const request = (busRequest ??= readJson<PackagedBusData>('/api/bus'));
    request.catch(() => {
      busRequest = undefined;
    });
    return request;
  }

  return { has, respond, readBusData };
}

export type PackageData = ReturnType<typeof createPackageData>;
