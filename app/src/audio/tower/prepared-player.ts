import type { AirportCode } from '../../core/capabilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import {
  createPlayerFrame,
  type EmbeddedPlayer,
  isPlayerMuted,
  type LoadApi,
  loadYouTubeAPI,
  type PlayerEvents,
  type PlayerHandlers,
  REPORT,
  tellPlayer,
} from './service';
import { ATC_STREAMS } from './streams';
import { createATCPlayerSurface } from './surface';

export type PreparedATCPlayer = NonNullable<ReturnType<typeof prepareATCEntry>>;

export type PrepareOptions = {
  airport: AirportCode;
  document?: Document;
  events?: Window;
  loadAPI?: LoadApi;
  /** From now until the player is ready, with the load of the service's code. */
  timeoutMs?: number;
};

/** A hidden, muted and paused player of the tower's stream, which can sound at once when the tower is chosen. */
export function prepareATCEntry({
  airport,
  document: page = document,
  events = window,
  loadAPI = loadYouTubeAPI,
  timeoutMs = 18_000,
}: PrepareOptions) {
  const stream = ATC_STREAMS[airport];
  if (!stream) return null;

  const surface = createATCPlayerSurface({ document: page, events, id: 'atc-prepared-player' });
  const { root } = surface;
  const frame = createPlayerFrame(page, stream, { prepared: true });
  Object.assign(root.dataset, { atcPrepared: 'loading', atcZero: 'true' });
  root.append(frame);

  const listening = new AbortController();
  const { signal } = listening;
  let player: EmbeddedPlayer | undefined;
  let handlers: PlayerHandlers | undefined;
  let isReady = false;
  let settle: (isReady: boolean) => void;
  const ready = new Promise<boolean>((resolve) => {
    settle = resolve;
  });
  const timer = setTimeout(() => fail('not ready in time'), timeoutMs);

  function dispose(): void {
    if (signal.aborted) return;
    listening.abort();
    clearTimeout(timer);
    handlers = undefined;
    if (isReady) tellPlayer(player, 'pauseVideo');
    tellPlayer(player, 'destroy');
    surface.remove();
    settle(false);
  }

  function fail(cause: unknown): void {
    if (signal.aborted) return;
    console.warn("The tower's player was not prepared", cause);
    root.dataset['atcPrepared'] = 'failed';
    dispose();
  }

  function noteMuted(): void {
    root.dataset['youtubeMuted'] = String(isPlayerMuted(player) ?? 'unknown');
  }

  function rest(): void {
    if (handlers) return;
    surface.hide();
    if (isReady) tellPlayer(player, 'pauseVideo');
  }

  const playerEvents: PlayerEvents = {
    onReady({ target }) {
      if (signal.aborted) return tellPlayer(target, 'destroy');
      player = target;
      try {
        target.mute();
        target.pauseVideo();
      } catch (cause) {
        return fail(cause);
      }
      noteMuted();
      clearTimeout(timer);
      isReady = true;
      root.dataset['atcPrepared'] = 'ready';
      settle(true);
    },
    onStateChange(event) {
      root.dataset['youtubeState'] = String(event.data);
      noteMuted();
      if (event.data === REPORT.playing && (root.hidden || !isPageVisible(page) || !handlers))
        tellPlayer(player, 'pauseVideo');
      else handlers?.onStateChange(event);
    },
    onAutoplayBlocked: () => handlers?.onAutoplayBlocked(),
    onError: () => (isReady ? handlers?.onError() : fail('it reported an error')),
  };

  async function load(): Promise<void> {
    const { Player } = await loadAPI({ window: events, document: page });
    if (!signal.aborted) player = new Player(frame, { events: playerEvents });
  }

  onVisibilityChange((seen) => seen || rest(), signal, page);
  events.addEventListener('pagehide', ({ persisted }) => (persisted ? rest() : dispose()), { signal });
  load().catch(fail);

  return {
    airport,
    /** False when it failed, or was disposed first. */
    ready,
    frame,
    root,
    surface,
    place: surface.place,
    hide: surface.hide,
    dispose,
    get player() {
      return player;
    },
    get isReady() {
      return isReady && !signal.aborted;
    },
    get disposed() {
      return signal.aborted;
    },
    /** Passes the player's reports on, until the answer is called. */
    connect(next: PlayerHandlers): () => void {
      handlers = next;
      return () => {
        if (handlers === next) handlers = undefined;
      };
    },
  };
}
