import { type ATCStream, embedUrl, PLAYER_API_URL } from './streams';

const LOAD_MS = 15_000;
const REFERRER_POLICY = 'strict-origin-when-cross-origin';

/** State numbers in the player's onStateChange event. */
export const REPORT = { ended: 0, playing: 1, paused: 2, buffering: 3 } as const;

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

let loading: Promise<PlayerApi> | undefined;

/** Loads the script of the video service, once for the whole page. After a failure, the next call tries again. */
export const loadYouTubeAPI: LoadApi = ({ window: view = window, document: page = document } = {}) => {
  const globals = view as ServiceGlobals;
  if (globals.YT?.Player) return Promise.resolve(globals.YT as PlayerApi);
  loading ??= new Promise<PlayerApi>((resolve, reject) => {
    const former = globals.onYouTubeIframeAPIReady;
    const script = page.createElement('script');
    const timer = setTimeout(() => settle('YouTube timed out'), LOAD_MS);

    function settle(failure?: string): void {
      clearTimeout(timer);
      script.onerror = null;
      if (globals.onYouTubeIframeAPIReady === onReady) globals.onYouTubeIframeAPIReady = former;
      if (!failure) {
        resolve(globals.YT as PlayerApi);
        return;
      }
      script.remove();
      reject(new Error(failure));
    }
    function onReady(): void {
      former?.();
      settle(globals.YT?.Player ? undefined : 'YouTube unavailable');
    }

    globals.onYouTubeIframeAPIReady = onReady;
    script.onerror = () => settle('YouTube unavailable');
    page.head.append(Object.assign(script, { src: PLAYER_API_URL, async: true, referrerPolicy: REFERRER_POLICY }));
  }).finally(() => {
    loading = undefined;
  });
  return loading;
};

/** Creates the iframe of an embedded player. It plays at once, or, if `prepared`, starts muted and paused. */
export function createPlayerFrame(page: Document, stream: ATCStream, { prepared = false } = {}): HTMLIFrameElement {
  const query = new URLSearchParams({
    enablejsapi: '1',
    ...(prepared ? { autoplay: '0', mute: '1' } : { autoplay: '1' }),
    playsinline: '1',
    controls: '1',
    origin: page.location.origin,
  });
  const frame = page.createElement('iframe');
  frame.id = 'atc-youtube-player';
  frame.title = `${stream.name}即時 ATC · Ferrowind`;
  frame.setAttribute('allow', 'autoplay; encrypted-media; picture-in-picture; fullscreen');
  frame.setAttribute('allowfullscreen', '');
  frame.setAttribute('referrerpolicy', REFERRER_POLICY);
  frame.src = `${embedUrl(stream)}?${query}`;
  return frame;
}

/** Calls a method of the embedded player and logs errors, because it throws once its iframe has been removed. */
export function tellPlayer(player: EmbeddedPlayer | undefined, call: 'pauseVideo' | 'destroy'): void {
  try {
    player?.[call]();
  } catch (cause) {
    console.warn(`The tower's player refused ${call}`, cause);
  }
}

export function isPlayerMuted(player: EmbeddedPlayer | undefined): boolean | undefined {
  try {
    return player?.isMuted();
  } catch {
    return undefined; // isMuted() does not exist until the player is ready
  }
}
