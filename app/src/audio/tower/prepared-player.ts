/*
 * Builds an iframe player ahead of use, mutes and pauses it when it reports ready, and lends it to
 * handlers that connect later. Without handlers, playback that starts is paused again. The path
 * runs from the attached iframe through loading the API and constructing the player to onReady,
 * which settles ready with true; fail and dispose settle it with false. The abort signal also
 * marks the player as disposed, which the asynchronous steps check before they go on.
 */
import type { AirportCode } from '../../core/capabilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import {
  callPlayer,
  createPlayerIframe,
  type EmbeddedPlayer,
  isPlayerMuted,
  type LoadApi,
  loadYouTubeAPI,
  PLAYER_STATE,
  type PlayerEvents,
  type PlayerHandlers,
} from './service';
import { ATC_STREAMS } from './streams';
import { createATCPlayerSurface } from './surface';

export type PreparedATCPlayer = NonNullable<ReturnType<typeof prepareATCEntry>>;

export type PrepareOptions = {
  airport: AirportCode;
  document?: Document;
  events?: Window;
  loadAPI?: LoadApi;
  /** Maximum time until the player is ready, including the download of the video service's script. */
  timeoutMs?: number;
};

/** Prepares a hidden, muted player, so that the tower is heard as soon as the user selects it. */
export function prepareATCEntry({
  airport,
  document: page = document,
  events = window,
  loadAPI = loadYouTubeAPI,
  timeoutMs = 18_000,
}: PrepareOptions) {
  const stream = ATC_STREAMS[airport];
  if (!stream) return null;

  const playerSurface = createATCPlayerSurface({ document: page, events, id: 'atc-prepared-player' });
  const { root } = playerSurface;
  const iframe = createPlayerIframe(page, stream, { startsMutedAndPaused: true });
  Object.assign(root.dataset, { atcPrepared: 'loading', atcZero: 'true' });
  root.append(iframe);

  const listeners = new AbortController();
  const { signal } = listeners;
  let player: EmbeddedPlayer | undefined;
  /** Event handlers of the `ATCLivePlayer` that shows this embedded player now. Undefined while none does. */
  let handlers: PlayerHandlers | undefined;
  const isInUse = () => handlers !== undefined;
  let isReady = false;
  let resolveReady: (isReady: boolean) => void;
  const ready = new Promise<boolean>((resolve) => {
    resolveReady = resolve;
  });
  // Runs across both steps: if the script takes 10 s of the default 18 s, the player has 8 s left
  // to report ready.
  const readyTimeout = setTimeout(() => fail('not ready in time'), timeoutMs);

  function dispose(): void {
    if (signal.aborted) return;
    // Comes first, so that later calls return at once and a pending load or ready event sees the
    // disposal.
    listeners.abort();
    clearTimeout(readyTimeout);
    handlers = undefined;
    if (isReady) callPlayer(player, 'pauseVideo');
    callPlayer(player, 'destroy');
    playerSurface.remove();
    // Has no effect once ready has resolved with true.
    resolveReady(false);
  }

  function fail(cause: unknown): void {
    if (signal.aborted) return;
    console.warn("The tower's player could not be prepared", cause);
    root.dataset['atcPrepared'] = 'failed';
    dispose();
  }

  function updateMutedAttribute(): void {
    root.dataset['youtubeMuted'] = String(isPlayerMuted(player) ?? 'unknown');
  }

  function pauseIfUnused(): void {
    if (isInUse()) return;
    playerSurface.hide();
    if (isReady) callPlayer(player, 'pauseVideo');
  }

  const playerEvents: PlayerEvents = {
    onReady({ target }) {
      if (signal.aborted) return callPlayer(target, 'destroy');
      // Set before the calls below, so that dispose can destroy the player if one of them throws.
      player = target;
      try {
        target.mute();
        target.pauseVideo();
      } catch (cause) {
        return fail(cause);
      }
      updateMutedAttribute();
      clearTimeout(readyTimeout);
      isReady = true;
      root.dataset['atcPrepared'] = 'ready';
      resolveReady(true);
    },
    onStateChange(event) {
      root.dataset['youtubeState'] = String(event.data);
      updateMutedAttribute();
      // A connected player is also paused if it starts while its root or the page is hidden. The
      // handlers are not told of that playing event.
      const mayPlay = isInUse() && !root.hidden && isPageVisible(page);
      if (event.data === PLAYER_STATE.playing && !mayPlay) callPlayer(player, 'pauseVideo');
      else handlers?.onStateChange(event);
    },
    onAutoplayBlocked: () => handlers?.onAutoplayBlocked(),
    // An error before ready ends the preparation; a later one goes to the connected handlers and
    // is dropped if there are none.
    onError: () => (isReady ? handlers?.onError() : fail('it reported an error')),
  };

  async function loadPlayer(): Promise<void> {
    const { Player } = await loadAPI({ window: events, document: page });
    // The script may arrive after dispose; no player is built then.
    if (!signal.aborted) player = new Player(iframe, { events: playerEvents });
  }

  const pauseIfHidden = (isVisible: boolean) => {
    if (!isVisible) pauseIfUnused();
  };
  onVisibilityChange(pauseIfHidden, signal, page);
  // A persisted page may return from the back/forward cache, so its player is kept; otherwise it
  // is disposed.
  events.addEventListener('pagehide', ({ persisted }) => (persisted ? pauseIfUnused() : dispose()), { signal });
  loadPlayer().catch(fail);

  return {
    airport,
    /** Resolves with false if the player has failed or was disposed before it was ready. */
    ready,
    frame: iframe,
    root,
    surface: playerSurface,
    place: playerSurface.place,
    hide: playerSurface.hide,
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
    /** Forwards the player's events until the returned function is called. */
    connect(newHandlers: PlayerHandlers): () => void {
      handlers = newHandlers;
      return () => {
        // If a second caller has connected meanwhile, the first one's disconnect must not remove
        // the newer handlers.
        if (handlers === newHandlers) handlers = undefined;
      };
    },
  };
}
