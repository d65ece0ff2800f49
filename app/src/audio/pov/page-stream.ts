import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { SoundSettings, SoundState } from '../../runtime/settings/sound-settings-store';
import { createMediaSessionClient, setMediaPlayInterceptor } from '../media-session';
import { checkAvailability } from './availability';
import { type CaptionPollerOptions, createPovCaptionPoller } from './captions';
import {
  getListeningPlace,
  getMusicLevel,
  isPovLivePlaying,
  onPovLivePlaying,
  setLiveStreamControls,
  setPovLivePlaying,
} from './state';
import { findRetryButton, RESTART_DELAY_MS, showStreamStatus, streamPath, streamTitle } from './stream';
import { createStreamElement, loadStreamPlayer, type StreamElementOptions } from './stream-element';

const TEXTS = {
  loading: '正在確認聲音直播',
  unavailable: '目前使用一般場景音效',
  ready: 'POV 已預設接入，將自動開始收聽',
  starting: '正在連接目前 POV；一般音效繼續播放',
  verifying: '正在確認直播持續播放；一般音效繼續播放',
  playing: '正在收聽目前 POV · 聲音直播',
  paused: 'POV 聲音直播已暫停',
  blocked: '請輕觸畫面以接上 POV；一般音效繼續播放',
  error: '直播已中斷，已恢復一般音效',
  off: '背景 POV 已關閉',
};
type State = keyof typeof TEXTS;

const TITLE_NAMES = { airport: '目前 POV', stationPrefix: '' };
const LISTENING_PLACE_ATTRIBUTE = 'data-pov-scope';
const ACTIVE_STATES: readonly State[] = ['starting', 'verifying', 'playing'];
const PRIORITY = 4;
/** A start succeeds when the stream has advanced by `advanceS`, and fails if that takes longer than `withinMs`. */
const START_CHECK = { advanceS: 0.05, withinMs: 15_000 };
const PLAYER_LOAD_TIMEOUT_MS = 30_000; // maximum time to load the stream player, at the first start
const HAVE_FUTURE_DATA = 3;
const GESTURES = ['pointerup', 'touchend', 'click', 'keydown'];
/** Browsers do not accept these keys as a gesture that allows sound. */
const IGNORED_KEYS = ['Shift', 'Control', 'Alt', 'Meta', 'Escape'];

export type PageStreamOptions = {
  airport: string;
  settings: Pick<SoundSettings, 'state' | 'subscribe'>;
  document: Document;
  events: EventTarget;
  navigator?: Navigator;
  makeAudio?: () => HTMLAudioElement;
  /** Requests the status of the stream from the server. */
  read?: () => Promise<unknown>;
  readCaptions?: CaptionPollerOptions['read'];
  loadPlayer?: StreamElementOptions['loadPlayer'];
  autoStart?: boolean;
};

export type PovLiveAudio = ReturnType<typeof createPageStream>;

type StartMode = 'continue at live edge' | 'play loaded stream' | 'load stream';

/** Plays the live stream without the native player, and dispatches its captions as events. */
export function createPageStream({
  airport,
  settings,
  document: page,
  events,
  navigator: platform = navigator,
  makeAudio = () => new Audio(),
  read = async () => (await fetch('/api/pov/status')).json(),
  readCaptions,
  loadPlayer = loadStreamPlayer,
  autoStart = true,
}: PageStreamOptions) {
  const listeners = new AbortController();
  const { signal } = listeners;
  let state: State = 'loading';
  let isAvailable = false;
  /** True from the first start until the stream is switched off, even after errors. */
  let isStarted = false;
  /** True after a pause by the user, and while the user tries out another sound. */
  let isPaused = false;
  /** True from a start until the element plays, because the start itself pauses or reloads the element. */
  let ignoresPauseEvents = false;
  let hasPlaybackProgressed = false;
  let startPositionS = 0;
  let attempt = 0;
  const isSwitchedOn = () => settings.state.background; // the switch for this stream
  let wasSwitchedOn = isSwitchedOn();
  let startTimeout: ReturnType<typeof setTimeout> | undefined;
  let restartTimer: ReturnType<typeof setTimeout> | undefined;

  const audio = Object.assign(makeAudio(), { hidden: true, preload: 'none' });
  audio.setAttribute('playsinline', '');
  audio.dataset['povLive'] = 'true';
  page.body.append(audio);
  const stream = createStreamElement({ audio, vendor: platform.vendor ?? '', loadPlayer, onFatal: onError });
  const media = createMediaSessionClient({
    navigator: platform,
    title: '目前 POV · 聲音直播',
    album: page.title.split('·')[0].trim(),
    live: true,
    priority: PRIORITY,
    onPause: pause,
    onPlay: resumeStream,
  });
  const captions = createPovCaptionPoller({
    read: readCaptions,
    getDate: stream.playingTime,
    getUrl: () => streamUrl().replace('/live.m3u8', '/captions'),
    onCaption: (detail) => page.dispatchEvent(new CustomEvent('airport:pov-caption', { detail })),
  });

  const isStreamEnabled = () => !signal.aborted && isAvailable && isSwitchedOn();
  const shouldPlay = () => isStreamEnabled() && !isPaused;
  const showPausedControls = () => media.update(false);

  function idleState(): State {
    if (!isAvailable) return 'unavailable';
    return isSwitchedOn() ? 'ready' : 'off';
  }

  function streamUrl(): string {
    const listeningPlace = getListeningPlace();
    return streamPath({
      ...settings.state,
      airport,
      listeningPlace,
      musicLevel: listeningPlace === 'airport' ? getMusicLevel() : 0,
    });
  }

  function setState(next: State): void {
    state = next;
    showState();
  }
  function showState(): void {
    const canRetry = isStreamEnabled() && !ACTIVE_STATES.includes(state);
    showStreamStatus(page, { text: TEXTS[state], canRetry, isPaused });
  }

  function updateCaptions(): void {
    const hasData = audio.readyState >= HAVE_FUTURE_DATA;
    const isElementPlaying = hasData && !audio.paused && !audio.seeking;
    const isHeard = isElementPlaying && hasPlaybackProgressed && isPovLivePlaying() && !isPaused;
    const areAnnouncementsOn = settings.state.boarding;
    captions.setActive(isHeard && areAnnouncementsOn && isPageVisible(page) && !signal.aborted);
    captions.update();
  }

  /** Ends the current attempt to play. Its late results are then ignored. */
  function cancelAttempt(): void {
    clearTimeout(startTimeout);
    attempt++;
  }

  // ── Starting ──

  function failAfter(ms: number): void {
    clearTimeout(startTimeout);
    startTimeout = setTimeout(() => {
      if (!hasPlaybackProgressed) stopAndSetState('error');
    }, ms);
  }

  function chooseStartMode(url: string, mayContinueAtLiveEdge: boolean): StartMode {
    const isAttached = url === stream.url;
    const hasSource = Boolean(audio.currentSrc || audio.src);
    if (mayContinueAtLiveEdge && isAttached && hasSource && !audio.error) return 'continue at live edge';
    return isAttached && state !== 'error' ? 'play loaded stream' : 'load stream';
  }

  /** Starts the stream for the first time, or continues it at the live edge. */
  const startOrContinue = () => startUnlessPaused({ mayContinueAtLiveEdge: true });

  /** Starts the stream again, for example with a new URL. Does nothing if it was never started. */
  function restart(): void {
    if (isStarted) startUnlessPaused({ mayContinueAtLiveEdge: false });
  }

  function startUnlessPaused({ mayContinueAtLiveEdge }: { mayContinueAtLiveEdge: boolean }): void {
    if (!shouldPlay()) return;
    const url = streamUrl();
    const isPlayingAlready = isStarted && url === stream.url && state === 'playing' && !audio.paused;
    if (isPlayingAlready) {
      media.resync();
      return;
    }

    const mode = chooseStartMode(url, mayContinueAtLiveEdge);
    cancelAttempt();
    const ownAttempt = attempt;
    ignoresPauseEvents = true;
    if (mode !== 'continue at live edge') audio.pause();
    setPovLivePlaying(false);
    hasPlaybackProgressed = false;
    startPositionS = audio.currentTime || 0;
    isStarted = true;
    setState('starting');
    media.setMetadata(streamTitle(getListeningPlace(), TITLE_NAMES));
    showPausedControls();

    if (mode !== 'load stream' || stream.isPrepared) {
      playStream(mode, url);
      return;
    }
    failAfter(PLAYER_LOAD_TIMEOUT_MS);
    void stream.prepare().then(() => {
      if (ownAttempt === attempt) playStream(mode, url);
    });
  }

  function playStream(mode: StartMode, url: string): void {
    const ownAttempt = attempt;
    failAfter(START_CHECK.withinMs);
    try {
      if (mode === 'continue at live edge') stream.catchUp();
      if (mode === 'load stream') {
        audio.setAttribute(LISTENING_PLACE_ATTRIBUTE, getListeningPlace());
        stream.attach(url);
      }
      audio.play().catch((cause: Error) => {
        if (ownAttempt === attempt) stopAndSetState(cause.name === 'NotAllowedError' ? 'blocked' : 'error');
      });
    } catch (cause) {
      console.warn('The live stream did not start', cause);
      onError();
    }
  }

  function tryAutoStart(byGesture = false): void {
    if (autoStart && (byGesture || isPageVisible(page)) && !ACTIVE_STATES.includes(state)) startOrContinue();
  }

  /** Starts or continues the stream, also after a pause by the user. Returns false if it is off or not available. */
  function resumeStream(): boolean {
    if (!isStreamEnabled()) return false;
    isPaused = false;
    startOrContinue();
    return true;
  }

  function restartIfUrlChanged(): void {
    const needsUserAction = isPaused || state === 'blocked' || state === 'error';
    if (!isStarted || needsUserAction || streamUrl() === stream.url) return;
    clearTimeout(restartTimer);
    restartTimer = setTimeout(restart, RESTART_DELAY_MS);
  }

  // ── Stopping ──

  function detachStream(): void {
    cancelAttempt();
    stream.detach();
    ignoresPauseEvents = false;
  }

  function stopAndSetState(nextState: State): void {
    if (signal.aborted || isPaused) return;
    detachStream();
    if (isPageVisible(page)) media.release();
    else showPausedControls(); // so that the lock screen has a play button
    setPovLivePlaying(false);
    setState(nextState);
  }

  function onError(): void {
    if (shouldPlay()) stopAndSetState('error');
  }

  function pauseStream(): void {
    cancelAttempt();
    isPaused = true;
    stream.pause();
    setState('paused');
  }

  /** Pauses the stream for the user. The page's other sounds stay muted, because the user wants silence. */
  function pause(): void {
    pauseStream();
    showPausedControls();
    updateCaptions();
  }

  /** Pauses the stream while the user tries out another sound. Returns a function that restores the previous state. */
  function pauseForSoundSample(): () => void {
    const isSampleMuted = isPovLivePlaying();
    if (!isSampleMuted) return () => {};
    const wasPausedByUser = isPaused;
    pauseStream();
    media.release();
    setPovLivePlaying(false);
    let hasSampleEnded = false;
    return function onSampleEnd() {
      if (hasSampleEnded) return;
      hasSampleEnded = true;
      restoreAfterSoundSample(wasPausedByUser);
    };
  }

  function restoreAfterSoundSample(wasPausedByUser: boolean): void {
    if (!isStreamEnabled() || !isStarted) return;
    isPaused = wasPausedByUser;
    if (wasPausedByUser) {
      setPovLivePlaying(true); // a paused stream keeps the page's other sounds muted, because the user wants silence
      showPausedControls();
      showState(); // the text of the retry button depends on `isPaused`
    } else {
      stream.reloadAtNextStart();
      restart();
    }
  }

  function switchOff(): void {
    clearTimeout(restartTimer);
    detachStream();
    media.release();
    setPovLivePlaying(false);
    isStarted = false;
    isPaused = false;
    setState('off');
  }

  function dispose(): void {
    if (signal.aborted) return;
    listeners.abort();
    captions.dispose();
    for (const remove of cleanups) remove();
    switchOff();
    audio.remove();
  }

  // ── Events of the element, the settings and the page ──

  const elementHandlers = {
    playing() {
      ignoresPauseEvents = false;
      if (shouldPlay() && !hasPlaybackProgressed) {
        startPositionS = audio.currentTime;
        setState('verifying');
      }
      updateCaptions();
    },
    timeupdate() {
      if (!shouldPlay() || audio.paused || audio.seeking) return;
      if (!hasPlaybackProgressed && audio.currentTime - startPositionS > START_CHECK.advanceS) {
        hasPlaybackProgressed = true;
        clearTimeout(startTimeout);
        setState('playing');
        setPovLivePlaying(true);
        media.update(true);
        media.resync();
      }
      updateCaptions();
    },
    seeked() {
      if (!hasPlaybackProgressed) startPositionS = audio.currentTime;
      updateCaptions();
    },
    waiting: updateCaptions,
    stalled: updateCaptions,
    seeking: updateCaptions,
    pause() {
      // stopAndSetState() also causes a pause event, which arrives later. By then, the stream has no URL, and the event
      // is ignored.
      const isStoppedAlready = !stream.url;
      if (ignoresPauseEvents || !isStarted || audio.ended || !shouldPlay() || isStoppedAlready) return;
      if (!isPageVisible(page)) resumeStream();
      else stopAndSetState('error');
    },
    error: onError,
    ended: onError,
  };

  function onSettings({ background: isOn }: SoundState): void {
    const hasBeenSwitchedOn = isOn && !wasSwitchedOn;
    wasSwitchedOn = isOn;
    if (!isOn) {
      if (isStarted) switchOff();
      else setState('off');
      return;
    }
    if (!isAvailable) return;
    if (hasBeenSwitchedOn) {
      setState('ready');
      tryAutoStart();
    } else if (isStarted) restartIfUrlChanged();
    else setState('ready');
    updateCaptions();
  }

  function updateForVisibility(): void {
    updateCaptions();
    const isPlaying = hasPlaybackProgressed && !isPaused && !audio.paused && !audio.ended;
    if (isPlaying) media.resync();
    if (!isPageVisible(page)) return;
    if (state === 'ready') tryAutoStart();
    else if (state === 'error') restart();
  }

  function onGesture(event: Event): void {
    if (event.isTrusted !== false && !IGNORED_KEYS.includes((event as KeyboardEvent).key)) tryAutoStart(true);
  }

  function onPageHide(event: Event): void {
    if (!(event as PageTransitionEvent).persisted) {
      dispose();
      return;
    }
    switchOff();
    setState(idleState());
  }

  function onAvailability(available = false): void {
    isAvailable = available;
    setState(idleState());
    tryAutoStart();
  }

  const controller = { changed: restartIfUrlChanged, preview: pauseForSoundSample, audio };
  const cleanups = [
    setMediaPlayInterceptor(resumeStream),
    onPovLivePlaying(updateCaptions),
    settings.subscribe(onSettings),
    setLiveStreamControls(controller),
  ];
  for (const [type, handler] of Object.entries(elementHandlers)) audio.addEventListener(type, handler, { signal });
  for (const type of GESTURES) events.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  onVisibilityChange(updateForVisibility, signal, page);
  findRetryButton(page)?.addEventListener('click', resumeStream, { signal });
  events.addEventListener('pagehide', onPageHide, { signal });
  showState();

  return {
    audio,
    /** Resolves after the first request for the stream's status, even if that fails. */
    ready: checkAvailability({ readStatus: read, page, events, signal, onAvailability }),
    dispose,
    start: restart,
    pause,
    get state() {
      return state;
    },
  };
}
