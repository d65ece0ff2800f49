/*
 * Downloads a track into memory and gives an audio element the resulting object URL, or the
 * network URL as long as there is none. Each element has one preload, so an early call during page
 * load and a later one by the player share a single download. A failed download is no error for
 * callers: the element then streams.
 */
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import { AMBIENCE_ELEMENT_ID, AMBIENCE_TRACK, type AmbienceTrack } from './track';

/**
 * 8 MiB, or 8,388,608 bytes. A larger track is not kept in memory.
 */
const MAX_BYTES = 8 * 1024 * 1024;

export type AmbiencePreload = {
  /** Downloads the track. Resolves with false if that has failed and the track has to be streamed. */
  start(): Promise<boolean>;
  /** Sets the element's source: the downloaded track or, until it has arrived, its URL. */
  prepare(): void;
  readonly ready: Promise<boolean>;
  dispose(): void;
};

export type PreloadOptions = {
  fetchMedia?: typeof fetch;
  urls?: Pick<typeof URL, 'createObjectURL' | 'revokeObjectURL'>;
  start?: boolean;
  track?: AmbienceTrack;
};

/**
 * Weak keys let an entry go together with its element. dispose() deletes the entry, so a later
 * call creates a fresh preload.
 */
const preloads = new WeakMap<HTMLAudioElement, AmbiencePreload>();

/** Downloads the track, so that it starts and repeats without a gap. */
export function createAmbiencePreload(
  audio: HTMLAudioElement,
  { fetchMedia = fetch, urls = URL, start = true, track = AMBIENCE_TRACK }: PreloadOptions = {},
): AmbiencePreload {
  if (!track.playbackEnabled) {
    audio.muted = true;
    audio.pause();
    audio.removeAttribute('src');
    return { start: async () => false, prepare() {}, ready: Promise.resolve(false), dispose() {} };
  }
  // If the element already has a preload, the URL and the fetch options of this call are ignored.
  const preload = preloads.get(audio) ?? createPreload(audio, track.url, { fetchMedia, urls });
  preloads.set(audio, preload);
  if (start) void preload.start();
  return preload;
}

function createPreload(
  audio: HTMLAudioElement,
  url: string,
  { fetchMedia, urls }: Required<Pick<PreloadOptions, 'fetchMedia' | 'urls'>>,
): AmbiencePreload {
  const request = new AbortController();
  const { signal } = request;
  let result: Promise<boolean> | undefined;
  let objectUrl: string | undefined;

  function prepare(): void {
    const source = objectUrl ?? url;
    // Compares the attribute, because audio.src would return a relative URL in its absolute form.
    // Loading the same source again would interrupt playback.
    if (signal.aborted || audio.getAttribute('src') === source) return;
    audio.src = source;
    audio.preload = 'auto';
    audio.load();
  }

  async function download(): Promise<boolean> {
    audio.dataset['ambiencePreload'] = 'fetching';
    try {
      const response = await fetchMedia(url, { cache: 'force-cache', credentials: 'omit', signal });
      if (!response.ok) throw new Error('Ambience unavailable');
      // A missing header gives Number(null) = 0 and passes, so the blob's real size is checked as
      // well.
      const isTooLarge = Number(response.headers.get('Content-Length')) > MAX_BYTES;
      const body = isTooLarge ? undefined : await response.blob();
      if (!body?.size || body.size > MAX_BYTES) throw new Error('Ambience exceeds cache limit');
      // An object URL created after dispose() would never be revoked.
      if (signal.aborted) return false;
      objectUrl = urls.createObjectURL(body);
      audio.dataset['ambiencePreload'] = 'ready';
      // An element that already streams keeps its source for now; the next prepare() switches it
      // to the download.
      if (!audio.getAttribute('src')) prepare();
      return true;
    } catch (cause) {
      if (signal.aborted) return false;
      console.warn("The terminal's music is streamed, because its download failed", cause);
      audio.dataset['ambiencePreload'] = 'streaming';
      return false;
    }
  }

  return {
    start() {
      // A result of false is kept too, so a failed download is not repeated for this preload.
      result ??= signal.aborted ? Promise.resolve(false) : download();
      return result;
    },
    prepare,
    get ready() {
      return result ?? Promise.resolve(false);
    },
    dispose() {
      if (signal.aborted) return;
      request.abort();
      if (objectUrl) urls.revokeObjectURL(objectUrl);
      preloads.delete(audio);
    },
  };
}

/** Starts to download the background music while the page loads. Only Taoyuan's page has the audio element for it. */
export function preloadPageAmbience(): void {
  const audio = document.getElementById(AMBIENCE_ELEMENT_ID) as HTMLAudioElement | null;
  if (!audio || currentRuntime()?.licensedMusicEnabled === false) return;
  createAmbiencePreload(audio, { start: getSoundSettings().state.ambience });
}
