import { type ATCStream, embedUrl, PLAYER_API_URL } from './streams';

const LOAD_MS = 15_000;
const REFERRER_POLICY = 'strict-origin-when-cross-origin';

/** What the embedded player reports of itself. */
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

/** One load serves the whole page; after a failure the next call loads again. */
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

/** The frame of an embedded player. One that is `prepared` waits, muted, until it is told to play. */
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

/** The embedded player is foreign code, and throws when its frame has gone. */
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
    return undefined; // it has no such call before it is ready
  }
}
