import type { AirportCode } from '../../core/capabilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { SECTION_ID, showTowerStatus, type TowerStatus } from './markup';
import type { PreparedATCPlayer } from './prepared-player';
import {
  callPlayer,
  createPlayerIframe,
  isPlayerMuted,
  type LoadApi,
  loadYouTubeAPI,
  PLAYER_STATE,
  type PlayerEvents,
} from './service';
import { ATC_STREAMS, type ATCStream, watchUrl } from './streams';
import { createATCPlayerSurface, isMostlyInView } from './surface';

const START_TIMEOUT_MS = 10_000;
const READY_TIMEOUT_MS = 15_000;
const LIVE_EDGE_MARGIN_S = 1;

type State = Exclude<TowerStatus, 'muted' | 'buffering'>;
/** States in which the stream is not started automatically: it runs already, or only the user can start it. */
const NOT_AUTOSTARTED: readonly State[] = ['starting', 'playing', 'blocked', 'error', 'ended'];

export type ATCLivePlayer = {
  /** Call when the user selects the tower, even if it is selected already. Also restarts a paused or failed stream. */
  activate(): void;
  /** Call when the camera starts or stops following the tower, and when the detail card closes. */
  refresh(): void;
  dispose(): void;
  readonly state: State;
};

export type LivePlayerOptions = {
  airport: AirportCode;
  feature: { id: string };
  document?: Document;
  events?: Window;
  loadAPI?: LoadApi;
  /**
   * Only for tests: replaces the browser's observers of the section's visibility. Returns a function that ends the
   * observation.
   */
  observeVisibility?: (report: (isVisible: boolean) => void) => () => void;
  measureVisibility?: () => boolean;
  prepared?: PreparedATCPlayer | null | undefined;
  isFollowing?: () => boolean;
  audioOnly?: boolean;
  /** When the card closes, keeps only the sound, instead of showing the player in the dock. */
  zeroWhenFolded?: boolean;
  onRestore?: () => void;
  onStopFollow?: () => void;
};

let currentPlayer: ATCLivePlayer | undefined;

/**
 * Where the player is shown: in the detail card, or, while that is closed, in the dock, which is a small window. With
 * "soundOnly", the card is closed, and the stream plays on without a visible player.
 */
type Placement = 'card' | 'dock' | 'soundOnly';

/**
 * Plays the tower's radio while the camera follows the tower. The player is shown in the tower's detail card. While the
 * card is closed, the player is in the dock, or only its sound goes on. Replaces the page's previous player.
 */
export function createATCLivePlayer(options: LivePlayerOptions): ATCLivePlayer | null {
  const { airport, feature: selectedFeature } = options;
  const stream = ATC_STREAMS[airport];
  const section = (options.document ?? document).getElementById(SECTION_ID);
  if (stream?.featureId !== selectedFeature.id || !section) return null;
  currentPlayer?.dispose();
  currentPlayer = createPlayer(stream, section, options);
  currentPlayer.activate();
  return currentPlayer;
}

function createPlayer(stream: ATCStream, section: HTMLElement, options: LivePlayerOptions): ATCLivePlayer {
  const { events: pageWindow = window, loadAPI = loadYouTubeAPI } = options;
  const { isFollowing: isCameraFollowingTower, audioOnly: neverShowsVideo = false, zeroWhenFolded = true } = options;
  const hidesVideoWithCard = zeroWhenFolded || neverShowsVideo;
  const { onRestore: onReopenCard = () => {}, onStopFollow: onStopFollowingTower = () => {} } = options;
  const page = section.ownerDocument;
  const card = section.closest<HTMLElement>('#detail');
  const areaInCard = section.querySelector<HTMLElement>('[data-atc-body]')!;
  const preparedPlayer =
    options.prepared?.airport === options.airport && options.prepared.isReady ? options.prepared : undefined;
  const listeners = new AbortController();
  const { signal } = listeners;

  let playerSurface = preparedPlayer?.surface;
  let player = preparedPlayer?.player;
  let iframe = preparedPlayer?.frame;
  let isReady = preparedPlayer !== undefined;
  /** Number of the current embedded player. Events of earlier players may arrive late, and are ignored. */
  let generation = 0;
  let state: State = 'loading';
  let status: TowerStatus = state;
  let isInView = false;
  let placement: Placement = 'card';
  /** Element over which the player is laid. */
  let playerArea = areaInCard;
  let isPausedByUser = false;
  /** The stream has ended or failed. */
  let hasEndedOrFailed = false;
  let ignoresNextPause = false;
  let startTimeout: ReturnType<typeof setTimeout> | undefined;
  let readyTimeout: ReturnType<typeof setTimeout> | undefined;

  function showStatus(next: TowerStatus): void {
    status = next;
    showTowerStatus(section, status);
  }

  function setState(next: State): void {
    state = next;
    section.dataset['atcState'] = state;
    showStatus(state === 'playing' && isPlayerMuted(player) ? 'muted' : state);
  }

  // ── Layout and visibility ──

  function mayStartOrContinue(): boolean {
    const isTowerFollowed = isCameraFollowingTower?.() ?? true;
    if (!isTowerFollowed || !isPageVisible(page) || page.querySelector('dialog[open]')) return false;
    switch (placement) {
      case 'card':
        return isInView && section.closest('[hidden]') === null;
      case 'dock':
        return isInView;
      case 'soundOnly':
        return state === 'playing'; // the stream may continue, but not start
    }
  }

  const hidePlayerButNotSound = () => playerSurface?.zero();

  function choosePlacement(): Placement {
    const isCardClosed = Boolean(card?.hidden);
    const continuesWithoutCard = iframe !== undefined && isCameraFollowingTower?.();
    if (!isCardClosed || !continuesWithoutCard) return 'card';
    return hidesVideoWithCard ? 'soundOnly' : 'dock';
  }

  function updateLayout(): void {
    placement = choosePlacement();
    playerArea = areaInCard;
    if (placement === 'dock') playerArea = playerSurface!.dock(stream, onReopenCard, onStopFollowingTower);
    else if (placement === 'soundOnly') hidePlayerButNotSound();
    else playerSurface?.hideDock();
    showStatus(status);
  }

  function placePlayer(): void {
    if (neverShowsVideo || placement === 'soundOnly') hidePlayerButNotSound();
    else playerSurface?.place(playerArea);
  }

  function isPlayerInView(): boolean {
    if (options.measureVisibility) return options.measureVisibility();
    if (placement === 'soundOnly') return false;
    if (placement === 'card' && pageWindow.getComputedStyle(section).visibility === 'hidden') return false;
    return isMostlyInView(neverShowsVideo ? section : playerArea, pageWindow);
  }

  /** Returns the state that the stream gets when its player is shown again. */
  function stateWhenShownAgain(): State {
    if (isPausedByUser) return 'paused';
    return hasEndedOrFailed ? 'error' : 'ready';
  }

  /**
   * Places the player, and starts or pauses it. Set `checksIfInView` after a scroll or resize, which watchVisibility()
   * may not report.
   */
  function updatePlayback({ checksIfInView = false } = {}): void {
    if (signal.aborted) return;
    if (!section.isConnected) {
      dispose();
      return;
    }
    updateLayout();
    const isViewWatched = placement === 'card'; // by watchVisibility()
    if (checksIfInView || !isViewWatched) isInView = isPlayerInView();
    if (mayStartOrContinue()) showAndStart();
    else pauseAndHide();
  }
  const refresh = () => updatePlayback({ checksIfInView: true });

  function showAndStart(): void {
    placePlayer();
    if (state === 'hidden') setState(stateWhenShownAgain());
    void loadPlayer();
    start();
  }

  function playOnUserRequest(): void {
    if (signal.aborted) return;
    updateLayout();
    isInView = isPlayerInView();
    if (!mayStartOrContinue()) return;
    const hasLoadingFailed = state === 'error' && !isReady;
    if (hasLoadingFailed) {
      removePlayer(); // loadPlayer() then tries again: the network may be back
      hasEndedOrFailed = false;
    }
    void loadPlayer();
    if (state === 'playing') placePlayer();
    else start({ isUserAction: true });
  }

  // ── The embedded player ──

  async function loadPlayer(): Promise<void> {
    if (iframe) return;
    setState('loading');
    const ownGeneration = ++generation;
    iframe = createPlayerIframe(page, stream);
    playerSurface ??= createATCPlayerSurface({ document: page, events: pageWindow });
    if (neverShowsVideo) playerSurface.root.dataset['atcAudioOnly'] = 'true';
    playerSurface.root.replaceChildren(iframe);
    placePlayer();
    try {
      const { Player } = await loadAPI({ window: pageWindow, document: page });
      if (ownGeneration !== generation) return;
      player = new Player(iframe, { events: createPlayerEvents(ownGeneration) });
      if (!isReady) readyTimeout = setTimeout(() => setState('error'), READY_TIMEOUT_MS);
    } catch (cause) {
      console.warn("The tower's player could not be loaded", cause);
      if (ownGeneration !== generation) return;
      hasEndedOrFailed = true;
      setState('error');
    }
  }

  function removePlayer(): void {
    generation++;
    clearTimeout(readyTimeout);
    callPlayer(player, 'destroy');
    iframe?.remove();
    player = undefined;
    iframe = undefined;
  }

  function resetPlaybackFlags(): void {
    isPausedByUser = false;
    hasEndedOrFailed = false;
    ignoresNextPause = false;
  }

  function start({ isUserAction = false } = {}): void {
    if (signal.aborted || !isReady || !player || !mayStartOrContinue()) return;
    const canAutostart = !isPausedByUser && !hasEndedOrFailed && !NOT_AUTOSTARTED.includes(state);
    if (!canAutostart && !isUserAction) return;
    resetPlaybackFlags();
    setState('starting');
    try {
      placePlayer();
      const duration = player.getDuration();
      if (Number.isFinite(duration) && duration > LIVE_EDGE_MARGIN_S)
        player.seekTo(duration - LIVE_EDGE_MARGIN_S, true);
      player.unMute();
      player.playVideo();
      clearTimeout(startTimeout);
      startTimeout = setTimeout(() => {
        if (state === 'starting') setState('blocked');
      }, START_TIMEOUT_MS);
    } catch (cause) {
      console.warn("The tower's stream did not start", cause);
      setState('error');
    }
  }

  function pauseAndHide(): void {
    clearTimeout(startTimeout);
    if (isReady) pausePlayer();
    else removePlayer(); // it is still loading, and loadPlayer() creates another one when it is shown again
    playerSurface?.hide();
    setState('hidden');
  }

  function pausePlayer(): void {
    ignoresNextPause = true; // this pause is not the user's
    if (!preparedPlayer?.disposed) callPlayer(player, 'pauseVideo');
  }

  function onPlayerState(code: number): void {
    switch (code) {
      case PLAYER_STATE.playing:
        onPlaying();
        break;
      case PLAYER_STATE.paused:
        onPaused();
        break;
      case PLAYER_STATE.ended:
        clearTimeout(startTimeout);
        hasEndedOrFailed = true;
        setState('ended');
        break;
      case PLAYER_STATE.buffering:
        if (mayStartOrContinue()) showStatus('buffering');
    }
  }

  function onPlaying(): void {
    clearTimeout(startTimeout);
    if (!mayStartOrContinue()) {
      pauseAndHide();
      return;
    }
    resetPlaybackFlags();
    setState('playing');
  }

  function onPaused(): void {
    clearTimeout(startTimeout);
    if (ignoresNextPause) {
      ignoresNextPause = false;
    } else if (state === 'playing') {
      isPausedByUser = true;
      setState('paused');
    } else if (state === 'starting') {
      isPausedByUser = false;
      setState('blocked'); // the browser has paused the stream, because it allows no sound yet
    }
  }

  function createPlayerEvents(ownGeneration: number): PlayerEvents {
    return {
      onReady({ target }) {
        if (ownGeneration !== generation) return callPlayer(target, 'destroy');
        clearTimeout(readyTimeout);
        player = target;
        isReady = true;
        setState('ready');
        if (mayStartOrContinue()) start();
        else pauseAndHide();
      },
      onStateChange({ data }) {
        if (ownGeneration === generation) onPlayerState(data);
      },
      onAutoplayBlocked() {
        if (ownGeneration !== generation || !mayStartOrContinue()) return;
        clearTimeout(startTimeout);
        isPausedByUser = false;
        setState('blocked');
      },
      onError() {
        if (ownGeneration !== generation) return;
        hasEndedOrFailed = true;
        clearTimeout(startTimeout);
        clearTimeout(readyTimeout);
        setState('error');
      },
    };
  }

  function dispose(): void {
    if (signal.aborted) return;
    listeners.abort();
    clearTimeout(startTimeout);
    stopObserving();
    if (preparedPlayer) releasePreparedPlayer(preparedPlayer);
    else {
      removePlayer();
      playerSurface?.remove();
    }
    currentPlayer = undefined;
  }

  /** Hides the prepared player, but does not remove it, because the page uses it again for the next selection. */
  function releasePreparedPlayer(prepared: PreparedATCPlayer): void {
    generation++;
    pausePlayer();
    prepared.hide();
    playerSurface?.hideDock();
    disconnect?.();
  }

  function onGesture({ isTrusted }: Event): void {
    if (isTrusted && state === 'blocked' && !isPausedByUser && !hasEndedOrFailed) start({ isUserAction: true });
  }

  function onInViewChange(isVisible: boolean): void {
    isInView = isVisible;
    updatePlayback();
  }

  section.querySelector('[data-atc-source]')?.setAttribute('href', watchUrl(stream));
  if (neverShowsVideo)
    for (const element of [section, playerSurface?.root]) element?.setAttribute('data-atc-audio-only', 'true');
  section.hidden = false;
  onVisibilityChange(() => updatePlayback(), signal, page);
  for (const type of ['pointerup', 'touchend', 'keydown'])
    page.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  page.addEventListener('scroll', refresh, { capture: true, passive: true, signal });
  pageWindow.addEventListener('resize', refresh, { signal });
  pageWindow.addEventListener('pageshow', () => updatePlayback(), { signal });
  pageWindow.addEventListener('pagehide', ({ persisted }) => (persisted ? pauseAndHide() : dispose()), { signal });
  const stopObserving =
    options.observeVisibility?.(onInViewChange) ??
    watchVisibility(neverShowsVideo ? section : areaInCard, card, onInViewChange, () => updatePlayback());
  const disconnect = preparedPlayer?.connect(createPlayerEvents(generation));
  setState('loading');

  return {
    activate: playOnUserRequest,
    refresh,
    dispose,
    get state() {
      return state;
    },
  };
}

/**
 * Watches whether more than half of `area` is in view. Calls `onCardOrDialogChange` when the card changes, and when any
 * dialog opens or closes.
 */
function watchVisibility(
  area: Element,
  card: Element | null,
  onInViewChange: (isVisible: boolean) => void,
  onCardOrDialogChange: () => void,
) {
  const viewObserver = new IntersectionObserver((entries) => onInViewChange(entries.at(-1)!.intersectionRatio > 0.5), {
    threshold: [0, 0.5, 0.51, 1],
  });
  const changeObserver = new MutationObserver(onCardOrDialogChange);
  viewObserver.observe(area);
  if (card) changeObserver.observe(card, { childList: true, attributeFilter: ['hidden'] });
  changeObserver.observe(area.ownerDocument.body, { subtree: true, attributeFilter: ['open'] });
  return () => {
    viewObserver.disconnect();
    changeObserver.disconnect();
  };
}
