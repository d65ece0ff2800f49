import { convertFileSrc } from '../native/native-bridge';
import { parsedResponse, requestUrl, withNativeTimeout } from '../requests/app-fetch';
import type { MapPackageStatus, MapPackagesPlugin } from './map-packages';
import {
  isKnownOutdatedMetroNetwork,
  patchKaohsiungGroundCapability,
  patchPackagedAirport,
} from './packaged-corrections';

/** Songshan's landmark file goes with the app and not with the package. */
export const isUnpackagedLandmarkFile = (path: string, airport: string): boolean =>
  airport === 'RCSS' && path === '/static/data/taipei-landmark-sites.json';

/** What the package's scene data hold as far as this module changes them. */
type PackagedAirport = { context?: unknown[] } & Record<string, unknown>;
/** The packaged bus stops. */
export type PackagedBus = {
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

/** Serves what an airport's installed map package holds. Unreadable files reject: the callers decide. */
export function createPackageData({ airport, status, maps, platformFetch }: PackageDataOptions) {
  const { resources, rendererContract } = status;
  let airportData: Promise<PackagedAirport> | undefined;
  let bus: Promise<PackagedBus> | undefined;

  const has = (path: string): boolean => Object.hasOwn(resources, path);

  async function open(path: string, init?: RequestInit): Promise<Response> {
    const { uri } = await maps.resourceUrl({ airport, path: resources[path] });
    return platformFetch(convertFileSrc(uri), init);
  }

  async function readJson<Body>(path: string): Promise<Body> {
    const response = await open(path);
    if (!response.ok) throw new Error(`${resources[path]}: HTTP ${response.status}`);
    return response.json() as Promise<Body>;
  }

  async function readAirport(): Promise<PackagedAirport> {
    const context = { airport, rendererContract };
    const data = await readJson<PackagedAirport>('/api/airport');
    return patchPackagedAirport(patchKaohsiungGroundCapability(data, context), context);
  }

  /**
   * The largest file by far. A page may ask for the core first and for the whole right after it:
   * one read serves both, and is let go once the whole has been handed out.
   */
  async function answerAirport(view: string | null, signal?: AbortSignal | null): Promise<Response> {
    const reading = (airportData ??= readAirport());
    const forget = () => {
      if (airportData === reading) airportData = undefined;
    };
    reading.catch(forget);
    const data = await withNativeTimeout(() => reading, signal);
    if (view === 'core') return parsedResponse({ ...data, context: [] });
    forget();
    return parsedResponse(data);
  }

  async function answerMetroNetwork(): Promise<Response> {
    const network = await readJson('/api/metro/network');
    return (await isKnownOutdatedMetroNetwork(network))
      ? platformFetch('/static/data/native-metro-network.json')
      : parsedResponse(network);
  }

  function answer(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
    const { pathname, searchParams } = requestUrl(input);
    if (pathname === '/api/airport') return answerAirport(searchParams.get('view'), init?.signal);
    if (pathname === '/api/metro/network' && airport === 'RCTP') return answerMetroNetwork();
    return open(pathname, init);
  }

  /** The stops that are always there, read once. */
  function busStops(): Promise<PackagedBus> {
    if (!has('/api/bus')) return Promise.resolve({ airport, stops: [], sources: [] });
    const reading = (bus ??= readJson<PackagedBus>('/api/bus'));
    reading.catch(() => {
      bus = undefined;
    });
    return reading;
  }

  return { has, answer, busStops };
}

export type PackageData = ReturnType<typeof createPackageData>;
