import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { SoundSettings, SoundState } from '../../runtime/settings/sound-settings-store';
import { createMediaSessionClient, setMediaPlayInterceptor } from '../media-session';
import { type CaptionPollerOptions, createPovCaptionPoller } from './captions';
import { askForOffer } from './offer';
import { isPovLivePlaying, onPovLivePlaying, povLevel, povScope, setPovController, setPovLivePlaying } from './state';
import { CHANGE_DELAY_MS, retryButton, showStreamStatus, streamPath, streamTitle } from './stream';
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

const TITLE_NAMES = { airport: '目前 POV', station: '' };
const UNDER_WAY: readonly State[] = ['starting', 'verifying', 'playing'];
const PRIORITY = 4;
/** A stream counts as playing once its clock has advanced so far, and as broken when it has not in time. */
const PROOF = { advanceS: 0.05, withinMs: 15_000 };
const PLAYER_WITHIN_MS = 30_000; // its own load, which only the first start waits for
const HAVE_FUTURE_DATA = 3;
const GESTURES = ['pointerup', 'touchend', 'click', 'keydown'];
/** Browsers let no sound start for these. */
const IDLE_KEYS = ['Shift', 'Control', 'Alt', 'Meta', 'Escape'];

export type PageStreamOptions = {
  airport: string;
  settings: Pick<SoundSettings, 'state' | 'subscribe'>;
  document: Document;
  events: EventTarget;
  navigator?: Navigator;
  makeAudio?: () => HTMLAudioElement;
  /** The server's word on whether it offers the stream. */
  read?: () => Promise<unknown>;
  readCaptions?: CaptionPollerOptions['read'];
  loadPlayer?: StreamElementOptions['loadPlayer'];
  autoStart?: boolean;
};

export type PovLiveAudio = ReturnType<typeof createPageStream>;

/** Outside the app the page plays the live stream itself, and shows the calls that it carries. */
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
  const listening = new AbortController();
  const { signal } = listening;
  let state: State = 'loading';
  let enabled = false;
  /** A start was made and not undone by switching off. */
  let wanted = false;
  let listenerPaused = false;
  /** The element's pauses are our own doing. */
  let inTransition = false;
  let confirmed = false;
  let provenFromS = 0;
  let attempt = 0;
  let wasBackground = settings.state.background;
  let proofTimer: ReturnType<typeof setTimeout> | undefined;
  let changeTimer: ReturnType<typeof setTimeout> | undefined;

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
    onPlay: resumeFromControl,
  });
  const captions = createPovCaptionPoller({
    read: readCaptions,
    getDate: stream.time,
    getUrl: () => streamUrl().replace('/live.m3u8', '/captions'),
    onCaption: (detail) => page.dispatchEvent(new CustomEvent('airport:pov-caption', { detail })),
  });

  const isOffered = () => !signal.aborted && enabled && settings.state.background;
  const isListening = () => !signal.aborted && !listenerPaused && settings.state.background;
  const restingState = (): State => (enabled ? (settings.state.background ? 'ready' : 'off') : 'unavailable');

  function streamUrl(): string {
    const scope = povScope();
    return streamPath({ ...settings.state, airport, scope, level: scope === 'airport' ? povLevel() : 0 });
  }

  function show(next: State): void {
    state = next;
    const canRetry = isOffered() && !UNDER_WAY.includes(state);
    showStreamStatus(page, { text: TEXTS[state], canRetry, isPaused: listenerPaused });
  }

  function syncCaptions(): void {
    const sounds = confirmed && isPovLivePlaying() && !audio.paused && !audio.seeking;
    const isFed = !(audio.readyState < HAVE_FUTURE_DATA);
    captions.setActive(
      sounds && isFed && !signal.aborted && !listenerPaused && isPageVisible(page) && settings.state.boarding,
    );
    captions.update();
  }

  /** Whatever an earlier attempt still has to say is dropped from here on. */
  function newAttempt(): number {
    clearTimeout(proofTimer);
    return ++attempt;
  }

  // ── Starting ──

  function limitTo(ms: number): void {
    clearTimeout(proofTimer);
    proofTimer = setTimeout(() => confirmed || stopWith('error'), ms);
  }

  function start(force = false, inPlace = false): void {
    if (!isOffered() || listenerPaused || !(force || wanted)) return;
    const url = streamUrl();
    const isLoaded = url === stream.url;
    if (wanted && isLoaded && state === 'playing' && !audio.paused) {
      media.resync();
      return;
    }

    const resumes = inPlace && isLoaded && !audio.error && Boolean(audio.currentSrc || audio.src);
    const attaches = !resumes && (!isLoaded || state === 'error');
    const own = newAttempt();
    inTransition = true;
    if (!resumes) audio.pause();
    setPovLivePlaying(false);
    confirmed = false;
    provenFromS = audio.currentTime || 0;
    wanted = true;
    show('starting');
    media.setMetadata(streamTitle(povScope(), TITLE_NAMES));
    media.update(false);

    function play(): void {
      if (own !== attempt) return;
      limitTo(PROOF.withinMs);
      try {
        if (resumes) stream.catchUp();
        if (attaches) {
          audio.dataset['povScope'] = povScope();
          stream.attach(url);
        }
        audio.play().catch((cause: Error) => {
          if (own === attempt) stopWith(cause.name === 'NotAllowedError' ? 'blocked' : 'error');
        });
      } catch (cause) {
        console.warn('The live sound did not start', cause);
        onError();
      }
    }
    if (!attaches || stream.isPrepared) {
      play();
      return;
    }
    limitTo(PLAYER_WITHIN_MS);
    void stream.prepare().then(play);
  }

  function tryAutoStart(byGesture = false): void {
    if (autoStart && (byGesture || isPageVisible(page)) && !UNDER_WAY.includes(state)) start(true, true);
  }

  function resumeFromControl(): boolean {
    if (!isOffered()) return false;
    listenerPaused = false;
    start(true, true);
    return true;
  }

  function changed(): void {
    if (!wanted || listenerPaused || state === 'blocked' || state === 'error' || streamUrl() === stream.url) return;
    clearTimeout(changeTimer);
    changeTimer = setTimeout(() => start(), CHANGE_DELAY_MS);
  }

  // ── Stopping ──

  function unload(): void {
    newAttempt();
    inTransition = true;
    stream.detach();
  }

  function stopWith(next: State): void {
    if (signal.aborted || listenerPaused) return;
    unload();
    if (!isPageVisible(page))
      media.update(false); // the locked screen keeps its play button
    else media.release();
    setPovLivePlaying(false);
    inTransition = false;
    show(next);
  }

  function onError(): void {
    if (isListening()) stopWith('error');
  }

  function hold(): void {
    newAttempt();
    listenerPaused = true;
    stream.hold();
    show('paused');
  }

  /** The page's other sounds stay held back: the listener asked for silence. */
  function pause(): void {
    hold();
    media.update(false);
    syncCaptions();
  }

  function preview(): () => void {
    if (!isPovLivePlaying()) return () => {};
    const wasPaused = listenerPaused;
    hold();
    media.release();
    setPovLivePlaying(false);
    let isResumed = false;
    return () => {
      if (isResumed) return;
      isResumed = true;
      if (!isOffered() || !wanted) return;
      listenerPaused = wasPaused;
      if (wasPaused) {
        setPovLivePlaying(true);
        media.update(false);
        show(state);
      } else {
        stream.forget();
        start();
      }
    };
  }

  function switchOff(): void {
    clearTimeout(changeTimer);
    unload();
    media.release();
    setPovLivePlaying(false);
    wanted = listenerPaused = false;
    show('off');
  }

  function dispose(): void {
    if (signal.aborted) return;
    listening.abort();
    captions.dispose();
    for (const remove of removers) remove();
    switchOff();
    audio.remove();
  }

  // ── What the element, the settings and the page report ──

  const elementHandlers = {
    playing() {
      inTransition = false;
      if (isListening() && !confirmed) {
        provenFromS = audio.currentTime;
        show('verifying');
      }
      syncCaptions();
    },
    timeupdate() {
      if (!isListening() || audio.paused || audio.seeking) return;
      if (!confirmed && audio.currentTime - provenFromS > PROOF.advanceS) {
        confirmed = true;
        clearTimeout(proofTimer);
        show('playing');
        setPovLivePlaying(true);
        media.update(true);
        media.resync();
      }
      syncCaptions();
    },
    seeked() {
      if (!confirmed) provenFromS = audio.currentTime;
      syncCaptions();
    },
    waiting: syncCaptions,
    stalled: syncCaptions,
    seeking: syncCaptions,
    pause() {
      // The event of our own pause comes after the stop that caused it, and must not turn "blocked" into "error".
      if (inTransition || !wanted || audio.ended || !isListening() || !stream.url) return;
      if (!isPageVisible(page)) resumeFromControl();
      else stopWith('error');
    },
    error: onError,
    ended: onError,
  };

  function onSettings({ background }: SoundState): void {
    const isSwitchedOn = background && !wasBackground;
    wasBackground = background;
    if (!background) {
      if (wanted) switchOff();
      else show('off');
      return;
    }
    if (!enabled) return;
    if (wanted && !isSwitchedOn) changed();
    else show('ready');
    if (isSwitchedOn) tryAutoStart();
    syncCaptions();
  }

  function followSight(): void {
    syncCaptions();
    if (confirmed && !listenerPaused && !audio.paused && !audio.ended) media.resync();
    if (!isPageVisible(page)) return;
    if (state === 'ready') tryAutoStart();
    else if (state === 'error') start();
  }

  function onGesture(event: Event): void {
    if (event.isTrusted !== false && !IDLE_KEYS.includes((event as KeyboardEvent).key)) tryAutoStart(true);
  }

  function onPageHide(event: Event): void {
    if (!(event as PageTransitionEvent).persisted) {
      dispose();
      return;
    }
    switchOff();
    show(restingState());
  }

  function onAnswer(isEnabled = false): void {
    enabled = isEnabled;
    show(restingState());
    tryAutoStart();
  }

  const controller = { changed, preview, audio };
  const removers = [
    setMediaPlayInterceptor(resumeFromControl),
    onPovLivePlaying(syncCaptions),
    settings.subscribe(onSettings),
    setPovController(controller),
  ];
  for (const [type, handler] of Object.entries(elementHandlers)) audio.addEventListener(type, handler, { signal });
  for (const type of GESTURES) events.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  onVisibilityChange(followSight, signal, page);
  retryButton(page)?.addEventListener('click', resumeFromControl, { signal });
  events.addEventListener('pagehide', onPageHide, { signal });
  show(state);

  return {
    audio,
    /** After the server has said whether it offers the stream. Never rejects. */
    ready: askForOffer({ read, page, events, signal, onAnswer }),
    dispose,
    start,
    pause,
    get state() {
      return state;
    },
  };
}
