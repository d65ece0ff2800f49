import type { AppConfig } from '../../runtime/app-config';
import { type ListenerHandle, type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch, isOnline } from '../../runtime/requests/app-fetch';
import type { SoundSettings, SoundState } from '../../runtime/settings/sound-settings-store';
import { checkAvailability } from './availability';
import { findRetryButton, RESTART_DELAY_MS, showStreamStatus, streamPath, streamTitle } from './stream';

const TEXTS = {
  loading: '正在確認 POV 聲音',
  ready: 'POV 已啟用，選取車站或航廈電車可切換聲音',
  starting: '正在連接目前 POV',
  playing: '正在收聽目前 POV · 可鎖屏繼續',
  paused: 'POV 已暫停',
  off: '鎖屏 POV 已關閉',
  error: 'POV 連線中斷，已恢復場景音效',
  unavailable: '目前使用一般場景音效',
};
const TITLE_NAMES = { airport: '目前機場 POV', stationPrefix: '車站 ' };
type State = keyof typeof TEXTS;

export type NativePlaybackEvent = {
  owner: string;
  url: string;
  state: 'starting' | 'playing' | 'paused' | 'error' | 'stopped';
  /** "preview" if the stream was paused so that the user can try out another sound. */
  reason?: string;
};

/** Native player of the live stream. It continues while the screen is locked. */
export type NativeStreamPlayer = PluginEvents<{ playback: NativePlaybackEvent }> & {
  play(options: { owner: string; url: string; title: string }): Promise<unknown>;
  pause(options: { owner: string; preview: boolean }): Promise<unknown>;
  stop(options: { owner: string }): Promise<unknown>;
};

export type NativeStreamOptions = {
  airport: string;
  settings: Pick<SoundSettings, 'state' | 'subscribe'>;
  document: Document;
  events: EventTarget;
  getScope(): string;
  /** Loudness of the terminal's music. Ignored, because the native stream contains no music. */
  getLevel?(): number;
  /** Called when the stream starts or stops playing. While it plays, the page must silence its other sounds. */
  onClaim(isPlaying: boolean): void;
};

export type NativeLiveStream = {
  /** Resolves after the first request for the stream's status, even if that fails. */
  ready: Promise<void>;
  changed(): void;
  preview(): () => void;
  start(): void;
  pause(): void;
  dispose(): void;
  readonly state: State;
};
export type NativeLiveStreamFactory = (options: NativeStreamOptions) => NativeLiveStream;

/** The native stream never contains the terminal's music. */
const WITHOUT_MUSIC = { musicLevel: 0, ambience: false };

const logFailure = (cause: unknown) => console.warn('A call of the native stream player failed', cause);

/** Returns a function that creates the live stream of an airport's sounds, played by the app's native player. */
export function createNativePovBinding(
  { apiBaseUrl }: Pick<AppConfig, 'apiBaseUrl'>,
  nativePlayer = registerPlugin<NativeStreamPlayer>('POVAudio'),
): NativeLiveStreamFactory {
  const serverUrl = apiBaseUrl.replace(/\/$/, '');
  return (options) => createNativeLiveStream(serverUrl, nativePlayer, options);
}

function createNativeLiveStream(
  serverUrl: string,
  nativePlayer: NativeStreamPlayer,
  options: NativeStreamOptions,
): NativeLiveStream {
  const { airport, settings, document: page, events } = options;
  const { getScope: getListeningPlace, onClaim: reportPlaying } = options;
  const owner = crypto.randomUUID();
  const listeners = new AbortController();
  const { signal } = listeners;
  let state: State = 'loading';
  let isAvailable = false;
  /** True from a start until a stop or a failure, also during a pause. */
  let isStarted = false;
  /** True after the player was paused, has failed or has stopped by itself, until the stream starts again. */
  let isInterrupted = false;
  /**
   * Number of the current attempt to play. Each start, pause and stop increases it, so that late results of earlier
   * attempts are ignored.
   */
  let attempt = 0;
  let currentUrl = '';
  const isSwitchedOn = () => settings.state.background; // the switch for this stream
  let wasSwitchedOn = isSwitchedOn();
  let restartTimer: ReturnType<typeof setTimeout> | undefined;
  let playbackListener: ListenerHandle | undefined;

  const isStreamEnabled = () => isAvailable && isSwitchedOn();
  const streamUrl = () =>
    serverUrl + streamPath({ ...settings.state, ...WITHOUT_MUSIC, airport, listeningPlace: getListeningPlace() });

  function setState(next: State): void {
    reportPlaying(next === 'playing');
    state = next;
    showState();
  }
  function showState(): void {
    const canRetry = isStreamEnabled() && state !== 'starting' && state !== 'playing';
    showStreamStatus(page, { text: TEXTS[state], canRetry, isPaused: isInterrupted });
  }

  function cancelPendingStart(): void {
    attempt++;
  }

  function start(): void {
    if (signal.aborted || !isStreamEnabled() || !isPageVisible(page) || !isOnline()) return;
    cancelPendingStart();
    const ownAttempt = attempt;
    clearTimeout(restartTimer);
    currentUrl = streamUrl();
    isStarted = true;
    isInterrupted = false;
    setState('starting');
    const title = streamTitle(getListeningPlace(), TITLE_NAMES);
    nativePlayer.play({ owner, url: currentUrl, title }).catch((cause) => {
      if (ownAttempt !== attempt || signal.aborted) return;
      logFailure(cause);
      isStarted = false;
      setState('error');
    });
  }

  function stop(nextState: State = 'off'): void {
    cancelPendingStart();
    clearTimeout(restartTimer);
    isStarted = false;
    isInterrupted = false;
    currentUrl = '';
    setState(nextState);
    nativePlayer.stop({ owner }).catch(logFailure);
  }

  /** Pauses the stream for the user or, with `forSoundSample`, while the user tries out another sound. */
  function pause({ forSoundSample = false } = {}): void {
    cancelPendingStart();
    isInterrupted = true;
    setState('paused');
    nativePlayer.pause({ owner, preview: forSoundSample }).catch(logFailure);
  }

  const playsOldUrl = () => isStarted && !isInterrupted && isSwitchedOn() && streamUrl() !== currentUrl;

  function restartIfUrlChanged(): void {
    if (signal.aborted || !isPageVisible(page) || !playsOldUrl()) return;
    clearTimeout(restartTimer);
    restartTimer = setTimeout(() => {
      if (playsOldUrl()) start(); // the user may have paused by now
    }, RESTART_DELAY_MS);
  }

  /** Returns a function that resumes the stream once, unless it was started, stopped or paused in the meantime. */
  function pauseForSoundSample(): () => void {
    if (!isStarted || isInterrupted) return () => {};
    pause({ forSoundSample: true });
    const attemptAtPause = attempt;
    let hasSampleEnded = false;
    return function resumeAfterSoundSample() {
      const isStillSamePause = attempt === attemptAtPause;
      if (!hasSampleEnded && isStillSamePause) start();
      hasSampleEnded = true;
    };
  }

  function onPlayback(event: NativePlaybackEvent): void {
    if (signal.aborted || event.owner !== owner || event.url !== currentUrl) return;
    switch (event.state) {
      case 'starting':
        setState('starting');
        break;
      case 'playing':
        isStarted = true;
        isInterrupted = false;
        setState('playing');
        break;
      case 'error':
        isInterrupted = true;
        setState('error');
        break;
      case 'paused': {
        const isPausedByUser = event.reason !== 'preview';
        if (isPausedByUser) cancelPendingStart(); // the stream then stays paused when a sound sample ends
        isInterrupted = true;
        setState('paused');
        break;
      }
      case 'stopped': // shown as paused, because the user can resume the stream
        isInterrupted = true;
        setState('paused');
    }
  }

  function onSettings({ background: isOn }: SoundState): void {
    const hasBeenSwitchedOn = isOn && !wasSwitchedOn;
    wasSwitchedOn = isOn;
    if (!isOn) stop();
    else if (hasBeenSwitchedOn && isAvailable) {
      isInterrupted = false;
      setState('ready');
      start();
    } else restartIfUrlChanged();
  }

  function onGesture({ isTrusted }: Event): void {
    if (isTrusted !== false && !isInterrupted && state === 'ready') start();
  }

  /**
   * Stops the stream if the device is offline. Otherwise restarts it if its URL has changed while the page was hidden.
   */
  function onConnectionOrVisibilityChange(): void {
    if (isOnline()) restartIfUrlChanged();
    else stop('error');
  }

  function retry(): void {
    isInterrupted = false;
    start();
  }

  async function initialize(): Promise<void> {
    try {
      playbackListener = await nativePlayer.addListener('playback', onPlayback);
      if (signal.aborted) return await playbackListener.remove();
    } catch (cause) {
      console.warn('The native stream player is not available', cause);
      if (!signal.aborted) setState('unavailable');
      return;
    }
    await checkAvailability({ readStatus, page, events, signal, onAvailability });
  }

  async function readStatus(): Promise<unknown> {
    const response = await appFetch(`/api/pov/status?airport=${airport}`);
    if (!response.ok) throw new Error('POV unavailable');
    return response.json();
  }

  function onAvailability(available = false): void {
    isAvailable = available;
    if (!isAvailable) {
      setState('unavailable');
      return;
    }
    setState(isSwitchedOn() ? 'ready' : 'off');
    start();
  }

  function dispose(): void {
    if (signal.aborted) return;
    listeners.abort();
    stop();
    unsubscribe();
    playbackListener?.remove().catch(logFailure);
  }

  const ready = initialize();
  const unsubscribe = settings.subscribe(onSettings);
  findRetryButton(page)?.addEventListener('click', retry, { signal });
  for (const type of ['pointerup', 'keydown']) events.addEventListener(type, onGesture, { passive: true, signal });
  onVisibilityChange(onConnectionOrVisibilityChange, signal, page);
  events.addEventListener('offline', onConnectionOrVisibilityChange, { signal });
  const onStorage = (event: Event) => {
    if ((event as StorageEvent).key === 'airport-app-online') onConnectionOrVisibilityChange();
  };
  events.addEventListener('storage', onStorage, { signal });
  // Dispose even if the page goes into the browser's back/forward cache, because it reloads when the user returns.
  events.addEventListener('pagehide', dispose, { signal });
  showState();

  return {
    ready,
    changed: restartIfUrlChanged,
    preview: pauseForSoundSample,
    start,
    pause: () => pause(),
    dispose,
    get state() {
      return state;
    },
  };
}
