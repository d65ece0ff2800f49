/*
 * Answers requests for sounds and spoken announcements from the files of an installed airport
 * package. The catalog is read once, at creation, and both returned methods work from it. For an
 * announcement the server sends only a plan; the clips it lists are read through local URLs and a
 * memory cache, then joined into one WAV response. A failure leads to a fallback, which is the
 * unchanged address or null, and only an abort makes an announcement reject.
 */
import { asRecord, isRecord } from '../../core/readers';
import type { AppConfig } from '../../runtime/app-config';
import { convertFileSrc, type NativeHttp, nativeHttp } from '../../runtime/native/native-bridge';
import type { MapPackagesPlugin } from '../../runtime/packages/map-packages';
import { requestPath } from '../../runtime/requests/app-fetch';
import { BRIDGE_DEFAULTS } from '../../runtime/requests/live-responses';
import type { PackageAudio } from '../../runtime/requests/scene-router';
import { type AudioFile, assembleAnnouncementWav, type PackageAudioCatalog } from './assembly';

const PLAN_PATH = '/api/app-audio/announcement-plan';
const PLAN_TIMEOUT_MS = 15_000;
/**
 * At 48,000 bytes per second of speech, this holds a little under six minutes of clips.
 */
const MAX_CACHE_BYTES = 16 * 1024 * 1024;

export type PackageAudioOptions = {
  maps: Pick<MapPackagesPlugin, 'audioAssets' | 'audioResourceUrl'>;
  airport: string;
  config: Pick<AppConfig, 'apiBaseUrl'>;
  /**
   * Reads the clips from their local URLs. The plan is requested through `http` instead.
   */
  fetcher: typeof fetch;
  http?: Pick<NativeHttp, 'post'>;
};

/** Serves sounds and announcements from the audio files of an installed airport package. */
export async function createPackageAudio({
  maps: mapPackages,
  airport,
  config,
  fetcher,
  http = nativeHttp,
}: PackageAudioOptions): Promise<PackageAudio> {
  const catalog = await readCatalog(mapPackages, airport);
  // Without a catalog the result has the same shape, but passes each address through and leaves
  // each announcement to the caller.
  if (!catalog) return { url: async (address) => address, announcement: async () => null };

  // Files without a `resource` replace no server path, so they can be used in announcements but
  // are not found by url().
  const filesByPath = new Map(catalog.files.flatMap((file) => (file.resource ? [[file.resource, file]] : [])));
  const localUrls = new Map<string, string>();

  async function localUrl({ id }: AudioFile): Promise<string> {
    const knownUrl = localUrls.get(id);
    if (knownUrl) return knownUrl;
    const { uri } = await mapPackages.audioResourceUrl({ airport, id });
    const url = convertFileSrc(uri);
    // Stored only after the lookup has succeeded, so a failed lookup is tried again on the next
    // request.
    localUrls.set(id, url);
    return url;
  }

  const readClip = createCachedClipReader(async (file) => {
    const response = await fetcher(await localUrl(file));
    if (!response.ok) throw new Error('Cached speech unavailable');
    const bytes = new Uint8Array(await response.arrayBuffer());
    // Throwing here, before the cache sees the bytes, keeps a file that no longer matches the
    // catalog's length out of memory.
    if (bytes.length !== file.bytes) throw new Error('Cached speech changed');
    return bytes;
  });

  const buildAnnouncement = async (body: string, throwIfAborted: () => void): Promise<Response | null> => {
    const spec = asRecord(JSON.parse(body));
    // A request that names no airport is taken to mean this one.
    if (spec['airport'] && spec['airport'] !== airport) return null;
    const plan = await http.post({
      ...BRIDGE_DEFAULTS,
      url: config.apiBaseUrl + PLAN_PATH,
      headers: { 'Content-Type': 'application/json' },
      data: { ...spec, airport, include_chime: false, version: catalog.version },
      readTimeout: PLAN_TIMEOUT_MS,
    });
    // The post is not given the signal, so an abort during the request is noticed only here. The
    // same check runs before each clip is read and once more after joining.
    throwIfAborted();
    if (plan.status !== 200) return null;
    const wav = await assembleAnnouncementWav(plan.data, catalog, (file) => {
      throwIfAborted();
      return readClip(file);
    });
    throwIfAborted();
    return new Response(wav, {
      headers: {
        'Content-Type': 'audio/wav',
        'X-Voice-Engine': 'segments|local-cache',
        'X-Airport-Audio-Version': catalog.version,
      },
    });
  };

  return {
    async url(address) {
      try {
        const file = filesByPath.get(requestPath(address));
        return file ? await localUrl(file) : address;
      } catch (cause) {
        console.warn('A sound of the airport package is not available', cause);
        return address;
      }
    },
    async announcement(body, signal) {
      const throwIfAborted = () => {
        if (signal?.aborted) throw new DOMException('Aborted', 'AbortError');
      };
      // Outside the `try`, so that an early abort rejects instead of being logged and turned into
      // null.
      throwIfAborted();
      try {
        return await buildAnnouncement(body || '{}', throwIfAborted);
      } catch (cause) {
        // If the request was aborted meanwhile, whatever error came up is replaced by the
        // AbortError, and no warning is logged.
        throwIfAborted();
        console.warn('The announcement could not be put together on the device', cause);
        return null;
      }
    },
  };
}

/** Returns the list of audio files in the installed package of an airport. Undefined if it has none. */
async function readCatalog(mapPackages: PackageAudioOptions['maps'], airport: string) {
  try {
    const { ready, catalog } = await mapPackages.audioAssets({ airport });
    if (ready !== true || !isRecord(catalog) || !Array.isArray(catalog['files'])) return undefined;
    // Only entries that are not records are dropped. The fields of the others are not checked
    // here; findClip() compares the id, hash and type when a plan uses a clip.
    return { ...catalog, files: catalog['files'].filter(isRecord) } as unknown as PackageAudioCatalog;
  } catch (cause) {
    console.warn('The list of sounds in the airport package could not be read', cause);
    return undefined;
  }
}

/** Returns a function that reads clips with `read`, and keeps the most recently used ones in memory. */
function createCachedClipReader(read: (file: AudioFile) => Promise<Uint8Array<ArrayBuffer>>) {
  const clips = new Map<string, Uint8Array<ArrayBuffer>>(); // from the least to the most recently used
  let cachedBytes = 0;

  function removeFromCache(id: string): void {
    // An id that is not cached subtracts 0, so the caller need not check first.
    cachedBytes -= clips.get(id)?.length ?? 0;
    clips.delete(id);
  }

  return async (file: AudioFile): Promise<Uint8Array<ArrayBuffer>> => {
    const bytes = clips.get(file.id) ?? (await read(file));
    removeFromCache(file.id); // so that it is added again as the most recently used clip
    clips.set(file.id, bytes);
    cachedBytes += bytes.length;
    // A Map iterates in insertion order, so the oldest clips go first. The newest is kept even if
    // it alone exceeds the limit.
    for (const id of clips.keys()) if (cachedBytes > MAX_CACHE_BYTES && clips.size > 1) removeFromCache(id);
    return bytes;
  };
}
