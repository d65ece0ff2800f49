import type { AirportCode } from '../../core/capabilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { SECTION_ID, showTowerStatus, type TowerStatus } from './markup';
import type { PreparedATCPlayer } from './prepared-player';
import {
  createPlayerFrame,
  isPlayerMuted,
  type LoadApi,
  loadYouTubeAPI,
  type PlayerEvents,
  REPORT,
  tellPlayer,
} from './service';
import { ATC_STREAMS, type ATCStream, watchUrl } from './streams';
import { createATCPlayerSurface, isMostlyInView } from './surface';

const START_MS = 10_000;
const READY_MS = 15_000;
const BEHIND_EDGE_S = 1;

type State = Exclude<TowerStatus, 'muted' | 'buffering'>;
/** Out of these only a forced start leads. */
const SETTLED: readonly State[] = ['starting', 'playing', 'blocked', 'error', 'ended'];

export type ATCLivePlayer = {
  /** The user has chosen the tower again. */
  activate(): void;
  /** The camera's following or the card has changed. */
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
  /** Reports whether the player's area is in view, until the answer is called. */
  observeVisibility?: (report: (isVisible: boolean) => void) => () => void;
  measureVisibility?: () => boolean;
  prepared?: PreparedATCPlayer | null | undefined;
  isFollowing?: () => boolean;
  audioOnly?: boolean;
  /** With the card closed the player is only heard, and gets no dock. */
  zeroWhenFolded?: boolean;
  onRestore?: () => void;
  onStopFollow?: () => void;
};

let pagePlayer: ATCLivePlayer | undefined;

/** The tower's radio in its detail card: it sounds while the card is in view and the camera follows the tower. */
export function createATCLivePlayer(options: LivePlayerOptions): ATCLivePlayer | null {
  const stream = ATC_STREAMS[options.airport];
  const section = (options.document ?? document).getElementById(SECTION_ID);
  if (stream?.featureId !== options.feature.id || !section) return null;
  pagePlayer?.dispose();
  pagePlayer = bindPlayer(stream, section, options);
  pagePlayer.activate();
  return pagePlayer;
}

function bindPlayer(stream: ATCStream, section: HTMLElement, options: LivePlayerOptions): ATCLivePlayer {
  const { events = window, loadAPI = loadYouTubeAPI, isFollowing, audioOnly = false, zeroWhenFolded = true } = options;
  const { onRestore = () => {}, onStopFollow = () => {} } = options;
  const page = section.ownerDocument;
  const card = section.closest<HTMLElement>('#detail');
  const body = section.querySelector<HTMLElement>('[data-atc-body]')!;
  const prepared =
    options.prepared?.airport === options.airport && options.prepared.isReady ? options.prepared : undefined;
  const listening = new AbortController();
  const { signal } = listening;

  let surface = prepared?.surface;
  let player = prepared?.player;
  let frame = prepared?.frame;
  let isReady = prepared !== undefined;
  /** Marks the embedded player whose reports count. */
  let generation = 0;
  let state: State = 'loading';
  let status: TowerStatus = state;
  let visible = false;
  let zeroed = false;
  let dockBody: HTMLElement | undefined;
  let userPaused = false;
  /** The stream has ended or failed. */
  let finished = false;
  let expectsOwnPause = false;
  let startWatchdog: ReturnType<typeof setTimeout> | undefined;
  let readyWatchdog: ReturnType<typeof setTimeout> | undefined;

  function show(next: TowerStatus): void {
    status = next;
    showTowerStatus(section, status);
  }

  function setState(next: State): void {
    state = next;
    section.dataset['atcState'] = state;
    show(state === 'playing' && isPlayerMuted(player) ? 'muted' : state);
  }

  // ── Where it is, and whether it may sound ──

  function maySound(): boolean {
    const isThere = zeroed ? state === 'playing' : visible && Boolean(dockBody || !section.closest('[hidden]'));
    return isThere && (isFollowing?.() ?? true) && isPageVisible(page) && !page.querySelector('dialog[open]');
  }

  function layOut(): void {
    const isFolded = Boolean(isFollowing?.() && card?.hidden && frame);
    zeroed = isFolded && (zeroWhenFolded || audioOnly);
    dockBody = isFolded && !zeroed ? surface?.dock(stream, onRestore, onStopFollow) : undefined;
    if (zeroed) surface?.zero();
    else if (!dockBody) surface?.hideDock();
    show(status);
  }

  function position(): void {
    if (audioOnly || zeroed) surface?.zero();
    else surface?.place(dockBody ?? body);
  }

  function measure(): boolean {
    if (options.measureVisibility) return options.measureVisibility();
    if (zeroed || (!dockBody && events.getComputedStyle(section).visibility === 'hidden')) return false;
    return isMostlyInView(audioOnly ? section : (dockBody ?? body), events);
  }

  function reevaluate(): void {
    if (signal.aborted) return;
    if (!section.isConnected) {
      dispose();
      return;
    }
    layOut();
    if (zeroed || dockBody) visible = measure();
    if (!maySound()) {
      halt();
      return;
    }
    position();
    if (state === 'hidden') setState(userPaused ? 'paused' : finished ? 'error' : 'ready');
    void loadFrame();
    start();
  }

  function refresh(): void {
    if (signal.aborted) return;
    layOut();
    visible = measure();
    reevaluate();
  }

  function activate(): void {
    if (signal.aborted) return;
    layOut();
    visible = measure();
    if (!maySound()) return;
    if (state === 'error' && !isReady) {
      dropFrame(); // the network may be back
      finished = false;
    }
    void loadFrame();
    if (state === 'playing') position();
    else start(true);
  }

  // ── The embedded player ──

  async function loadFrame(): Promise<void> {
    if (frame) return;
    setState('loading');
    const own = ++generation;
    frame = createPlayerFrame(page, stream);
    surface ??= createATCPlayerSurface({ document: page, events });
    if (audioOnly) surface.root.dataset['atcAudioOnly'] = 'true';
    surface.root.replaceChildren(frame);
    position();
    try {
      const { Player } = await loadAPI({ window: events, document: page });
      if (own !== generation) return;
      player = new Player(frame, { events: handlersOf(own) });
      if (!isReady) readyWatchdog = setTimeout(() => setState('error'), READY_MS);
    } catch (cause) {
      console.warn('No live sound from the tower', cause);
      if (own !== generation) return;
      finished = true;
      setState('error');
    }
  }

  function dropFrame(): void {
    generation++;
    clearTimeout(readyWatchdog);
    tellPlayer(player, 'destroy');
    frame?.remove();
    player = frame = undefined;
  }

  function start(force = false): void {
    if (signal.aborted || !isReady || !player || !maySound()) return;
    if (!force && (userPaused || finished || SETTLED.includes(state))) return;
    userPaused = finished = expectsOwnPause = false;
    setState('starting');
    try {
      position();
      const duration = player.getDuration();
      if (Number.isFinite(duration) && duration > BEHIND_EDGE_S) player.seekTo(duration - BEHIND_EDGE_S, true);
      player.unMute();
      player.playVideo();
      clearTimeout(startWatchdog);
      startWatchdog = setTimeout(() => state === 'starting' && setState('blocked'), START_MS);
    } catch (cause) {
      console.warn("The tower's player did not start", cause);
      setState('error');
    }
  }

  function halt(): void {
    clearTimeout(startWatchdog);
    expectsOwnPause = true;
    if (!isReady)
      dropFrame(); // the next load starts afresh
    else if (!prepared?.disposed) tellPlayer(player, 'pauseVideo');
    surface?.hide();
    setState('hidden');
  }

  function onReport(code: number): void {
    if (code === REPORT.ended || code === REPORT.playing || code === REPORT.paused) clearTimeout(startWatchdog);
    if (code === REPORT.playing) {
      if (!maySound()) {
        halt();
        return;
      }
      userPaused = finished = expectsOwnPause = false;
      setState('playing');
    } else if (code === REPORT.paused) {
      if (expectsOwnPause) expectsOwnPause = false;
      else if (state === 'playing' || state === 'starting') {
        userPaused = state === 'playing';
        setState(userPaused ? 'paused' : 'blocked');
      }
    } else if (code === REPORT.buffering) {
      if (maySound()) show('buffering');
    } else if (code === REPORT.ended) {
      finished = true;
      setState('ended');
    }
  }

  function handlersOf(own: number): PlayerEvents {
    return {
      onReady({ target }) {
        if (own !== generation) return tellPlayer(target, 'destroy');
        clearTimeout(readyWatchdog);
        player = target;
        isReady = true;
        setState('ready');
        if (maySound()) start();
        else halt();
      },
      onStateChange: ({ data }) => own === generation && onReport(data),
      onAutoplayBlocked() {
        if (own !== generation || !maySound()) return;
        clearTimeout(startWatchdog);
        userPaused = false;
        setState('blocked');
      },
      onError() {
        if (own !== generation) return;
        finished = true;
        clearTimeout(startWatchdog);
        clearTimeout(readyWatchdog);
        setState('error');
      },
    };
  }

  function dispose(): void {
    if (signal.aborted) return;
    listening.abort();
    clearTimeout(startWatchdog);
    stopObserving();
    if (prepared) {
      generation++;
      if (!prepared.disposed) tellPlayer(player, 'pauseVideo');
      prepared.hide();
      surface?.hideDock();
      disconnect?.();
    } else {
      dropFrame();
      surface?.remove();
    }
    pagePlayer = undefined;
  }

  function onGesture({ isTrusted }: Event): void {
    if (isTrusted && state === 'blocked' && !userPaused && !finished) start(true);
  }

  function onVisibility(isVisible: boolean): void {
    visible = isVisible;
    reevaluate();
  }

  section.querySelector('[data-atc-source]')?.setAttribute('href', watchUrl(stream));
  if (audioOnly) for (const element of [section, surface?.root]) element?.setAttribute('data-atc-audio-only', 'true');
  section.hidden = false;
  onVisibilityChange(reevaluate, signal, page);
  for (const type of ['pointerup', 'touchend', 'keydown'])
    page.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  page.addEventListener('scroll', refresh, { capture: true, passive: true, signal });
  events.addEventListener('resize', refresh, { signal });
  events.addEventListener('pageshow', reevaluate, { signal });
  events.addEventListener('pagehide', ({ persisted }) => (persisted ? halt() : dispose()), { signal });
  const stopObserving =
    options.observeVisibility?.(onVisibility) ?? observe(audioOnly ? section : body, card, onVisibility, reevaluate);
  const disconnect = prepared?.connect(handlersOf(generation));
  setState('loading');

  return {
    activate,
    refresh,
    dispose,
    get state() {
      return state;
    },
  };
}

/** Watches how much of an area is in view, the card around it, and every dialog of the page. */
function observe(
  area: Element,
  card: Element | null,
  onVisibility: (isVisible: boolean) => void,
  onChange: () => void,
) {
  const view = new IntersectionObserver((entries) => onVisibility(entries.at(-1)!.intersectionRatio > 0.5), {
    threshold: [0, 0.5, 0.51, 1],
  });
  const changes = new MutationObserver(onChange);
  view.observe(area);
  if (card) changes.observe(card, { childList: true, attributeFilter: ['hidden'] });
  changes.observe(area.ownerDocument.body, { subtree: true, attributeFilter: ['open'] });
  return () => {
    view.disconnect();
    changes.disconnect();
  };
}
