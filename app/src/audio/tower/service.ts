/*
 * Loads the YouTube iframe API, builds the iframe that it controls and wraps calls to the player
 * that may throw. Callers that arrive during a load share its promise, and script error, timeout
 * and API callback all end in finishLoading, which cleans up before it settles the promise. Once
 * loaded, the API is found again through the global YT object, not through a stored promise.
 */
import { type ATCStream, embedUrl, PLAYER_API_URL } from './streams';

const LOAD_TIMEOUT_MS = 15_000;
const REFERRER_POLICY = 'strict-origin-when-cross-origin';

/** State numbers in the player's onStateChange event. */
export const PLAYER_STATE = { ended: 0, playing: 1, paused: 2, buffering: 3 } as const;

export type EmbeddedPlayer = {
  getDuration(): number;
  seekTo(seconds: number, allowSeekAhead: boolean): void;
  isMuted(): boolean;
} & Record<'mute' | 'unMute' | 'playVideo' | 'pauseVideo' | 'destroy', () => void>;

export type PlayerHandlers = {
  onStateChange(event: { data: number }): void;
  onAutoplayBlocked(): void;
  onError(): void;
};
export type PlayerEvents = PlayerHandlers & { onReady(event: { target: EmbeddedPlayer }): void };
export type PlayerApi = { Player: new (frame: HTMLIFrameElement, options: { events: PlayerEvents }) => EmbeddedPlayer };

type ServiceGlobals = { YT?: Partial<PlayerApi>; onYouTubeIframeAPIReady?: (() => void) | undefined };
export type LoadApi = (options?: { window?: object; document?: Document }) => Promise<PlayerApi>;

/**
 * Set only while a load is running; cleared on success and failure alike.
 */
let pendingLoad: Promise<PlayerApi> | undefined;

/** Loads the script of the video service once. After a failure, the next call tries again. */
export const loadYouTubeAPI: LoadApi = ({ window: view = window, document: page = document } = {}) => {
  const globals = view as ServiceGlobals;
  // YT alone is not enough, because the object can exist before its Player class does.
  if (globals.YT?.Player) return Promise.resolve(globals.YT as PlayerApi);
  pendingLoad ??= new Promise<PlayerApi>((resolve, reject) => {
    // The API calls a single global function, so a callback set by other code is kept, called
    // first and put back afterwards.
    const previousCallback = globals.onYouTubeIframeAPIReady;
    const script = page.createElement('script');
    const timer = setTimeout(() => finishLoading('YouTube timed out'), LOAD_TIMEOUT_MS);

    function finishLoading(failure?: string): void {
      clearTimeout(timer);
      script.onerror = null;
      // Other code may have replaced the callback during the load; its function is then left in
      // place.
      if (globals.onYouTubeIframeAPIReady === onReady) globals.onYouTubeIframeAPIReady = previousCallback;
      if (!failure) {
        resolve(globals.YT as PlayerApi);
        return;
      }
      script.remove();
      reject(new Error(failure));
    }
    function onReady(): void {
      previousCallback?.();
      // The callback alone does not prove success: without Player the load is rejected.
      finishLoading(globals.YT?.Player ? undefined : 'YouTube unavailable');
    }

    // Must be in place before the script is appended, because the API looks for this function when
    // it has loaded.
    globals.onYouTubeIframeAPIReady = onReady;
    script.onerror = () => finishLoading('YouTube unavailable');
    page.head.append(Object.assign(script, { src: PLAYER_API_URL, async: true, referrerPolicy: REFERRER_POLICY }));
  }).finally(() => {
    pendingLoad = undefined;
  });
  return pendingLoad;
};

/** Creates the iframe of a player. The player starts to play at once, unless `startsMutedAndPaused` is true. */
export function createPlayerIframe(
  page: Document,
  stream: ATCStream,
  { startsMutedAndPaused = false } = {},
): HTMLIFrameElement {
  // enablejsapi lets the API control this iframe, and origin names the page that does so.
  const query = new URLSearchParams({
    enablejsapi: '1',
    ...(startsMutedAndPaused ? { autoplay: '0', mute: '1' } : { autoplay: '1' }),
    playsinline: '1',
    controls: '1',
    origin: page.location.origin,
  });
  const iframe = page.createElement('iframe');
  iframe.id = 'atc-youtube-player';
  iframe.title = `${stream.name}即時 ATC · Ferrowind`;
  iframe.setAttribute('allow', 'autoplay; encrypted-media; picture-in-picture; fullscreen');
  iframe.setAttribute('allowfullscreen', '');
  iframe.setAttribute('referrerpolicy', REFERRER_POLICY);
  iframe.src = `${embedUrl(stream)}?${query}`;
  return iframe;
}

/**
 * Calls a method of the embedded player. Errors are only logged, because the player throws once its iframe has been
 * removed.
 */
export function callPlayer(player: EmbeddedPlayer | undefined, method: 'pauseVideo' | 'destroy'): void {
  try {
    // Does nothing without a player; a method that does not exist yet throws and is caught like
    // other errors.
    player?.[method]();
  } catch (cause) {
    console.warn(`The tower's player failed at ${method}`, cause);
  }
}

export function isPlayerMuted(player: EmbeddedPlayer | undefined): boolean | undefined {
  try {
    return player?.isMuted();
  } catch {
    return undefined; // isMuted() does not exist until the player is ready
  }
}
