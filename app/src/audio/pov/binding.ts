import type { AppConfig } from '../../runtime/app-config';
import { type ListenerHandle, type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch, isOnline } from '../../runtime/requests/app-fetch';
import type { SoundSettings, SoundState } from '../../runtime/settings/sound-settings-store';
import { askForOffer } from './offer';
import { CHANGE_DELAY_MS, retryButton, showStreamStatus, streamPath, streamTitle } from './stream';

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
const TITLE_NAMES = { airport: '目前機場 POV', station: '車站 ' };
type State = keyof typeof TEXTS;

export type PovPlayback = {
  owner: string;
  url: string;
  state: 'starting' | 'playing' | 'paused' | 'error' | 'stopped';
  /** "preview" for a pause that a preview asked for. */
  reason?: string;
};

/** Plays the live stream outside the page, so that it goes on behind a locked screen. */
export type PovAudioPlugin = PluginEvents<{ playback: PovPlayback }> & {
  play(options: { owner: string; url: string; title: string }): Promise<unknown>;
  pause(options: { owner: string; preview: boolean }): Promise<unknown>;
  stop(options: { owner: string }): Promise<unknown>;
};

export type NativePovOptions = {
  airport: string;
  settings: Pick<SoundSettings, 'state' | 'subscribe'>;
  document: Document;
  events: EventTarget;
  getScope(): string;
  /** The native stream has no ambience, so this is never asked. */
  getLevel?(): number;
  /** Whether the stream sounds, and the page's own sounds are to hold back. */
  onClaim(isPlaying: boolean): void;
};

export type NativePovBinding = {
  /** After the server has said whether it offers the stream. Never rejects. */
  ready: Promise<void>;
  changed(): void;
  preview(): () => void;
  start(): void;
  pause(preview?: boolean): void;
  dispose(): void;
  readonly state: State;
};
export type PovBindingFactory = (options: NativePovOptions) => NativePovBinding;

const passOver = (cause: unknown) => console.warn('The live player did not follow', cause);

/** The app's way to listen live to the scene's point of view. */
export function createNativePovBinding(
  { apiBaseUrl }: Pick<AppConfig, 'apiBaseUrl'>,
  plugin = registerPlugin<PovAudioPlugin>('POVAudio'),
): PovBindingFactory {
  return (options) => bindNativePov(apiBaseUrl.replace(/\/$/, ''), plugin, options);
}

function bindNativePov(origin: string, plugin: PovAudioPlugin, options: NativePovOptions): NativePovBinding {
  const { airport, settings, document: page, events, getScope, onClaim } = options;
  const owner = crypto.randomUUID();
  const listening = new AbortController();
  const { signal } = listening;
  let state: State = 'loading';
  let enabled = false;
  /** A start was made, and neither stopped nor refused. */
  let active = false;
  let paused = false;
  let attempt = 0;
  let currentUrl = '';
  let wasBackground = settings.state.background;
  let changeTimer: ReturnType<typeof setTimeout> | undefined;
  let listener: ListenerHandle | undefined;

  const isOffered = () => enabled && settings.state.background;
  const streamUrl = () =>
    origin + streamPath({ ...settings.state, airport, scope: getScope(), level: 0, ambience: false });

  function show(next: State): void {
    state = next;
    const canRetry = isOffered() && state !== 'starting' && state !== 'playing';
    showStreamStatus(page, { text: TEXTS[state], canRetry, isPaused: paused });
  }
  function enter(next: State): void {
    onClaim(next === 'playing');
    show(next);
  }

  function start(): void {
    if (signal.aborted || !isOffered() || !isPageVisible(page) || !isOnline()) return;
    const own = ++attempt;
    clearTimeout(changeTimer);
    currentUrl = streamUrl();
    active = true;
    paused = false;
    enter('starting');
    plugin.play({ owner, url: currentUrl, title: streamTitle(getScope(), TITLE_NAMES) }).catch((cause) => {
      if (own !== attempt || signal.aborted) return;
      passOver(cause);
      active = false;
      enter('error');
    });
  }

  function stop(next: State = 'off'): void {
    attempt++;
    clearTimeout(changeTimer);
    active = paused = false;
    currentUrl = '';
    enter(next);
    plugin.stop({ owner }).catch(passOver);
  }

  function pause(preview = false): void {
    attempt++;
    paused = true;
    enter('paused');
    plugin.pause({ owner, preview }).catch(passOver);
  }

  const isOutdated = () => active && !paused && settings.state.background && streamUrl() !== currentUrl;

  function changed(): void {
    if (signal.aborted || !isPageVisible(page) || !isOutdated()) return;
    clearTimeout(changeTimer);
    changeTimer = setTimeout(() => isOutdated() && start(), CHANGE_DELAY_MS); // a pause meanwhile holds
  }

  function preview(): () => void {
    if (!active || paused) return () => {};
    pause(true);
    let noted = attempt;
    return () => {
      if (noted === attempt) start();
      noted = Number.NaN;
    };
  }

  function onPlayback(event: PovPlayback): void {
    if (signal.aborted || event.owner !== owner || event.url !== currentUrl) return;
    if (event.state === 'playing') active = true;
    if (event.state === 'paused' && event.reason !== 'preview') attempt++;
    const next = event.state === 'stopped' ? 'paused' : event.state;
    if (!Object.hasOwn(TEXTS, next)) return;
    if (next !== 'starting') paused = next !== 'playing';
    enter(next);
  }

  function onSettings({ background }: SoundState): void {
    const isSwitchedOn = background && !wasBackground;
    wasBackground = background;
    if (!background) stop();
    else if (isSwitchedOn && enabled) {
      paused = false;
      show('ready');
      start();
    } else changed();
  }

  function onGesture({ isTrusted }: Event): void {
    if (isTrusted !== false && !paused && state === 'ready') start();
  }

  const onConnectivity = () => (isOnline() ? changed() : stop('error'));

  function retry(): void {
    paused = false;
    start();
  }

  async function startUp(): Promise<void> {
    try {
      listener = await plugin.addListener('playback', onPlayback);
      if (signal.aborted) return await listener.remove();
    } catch (cause) {
      console.warn('No live sound', cause);
      if (!signal.aborted) show('unavailable');
      return;
    }
    await askForOffer({ read: readStatus, page, events, signal, onAnswer });
  }

  async function readStatus(): Promise<unknown> {
    const response = await appFetch(`/api/pov/status?airport=${airport}`);
    if (!response.ok) throw new Error('POV unavailable');
    return response.json();
  }

  function onAnswer(isEnabled = false): void {
    enabled = isEnabled;
    show(enabled ? (settings.state.background ? 'ready' : 'off') : 'unavailable');
    start();
  }

  function dispose(): void {
    if (signal.aborted) return;
    listening.abort();
    stop();
    unsubscribe();
    listener?.remove().catch(passOver);
  }

  const ready = startUp();
  const unsubscribe = settings.subscribe(onSettings);
  retryButton(page)?.addEventListener('click', retry, { signal });
  for (const type of ['pointerup', 'keydown']) events.addEventListener(type, onGesture, { passive: true, signal });
  onVisibilityChange(onConnectivity, signal, page);
  events.addEventListener('offline', onConnectivity, { signal });
  const onStorage = (event: Event) => (event as StorageEvent).key === 'airport-app-online' && onConnectivity();
  events.addEventListener('storage', onStorage, { signal });
  events.addEventListener('pagehide', dispose, { signal }); // a page that is restored loads anew
  show(state);

  return {
    ready,
    changed,
    preview,
    start,
    pause,
    dispose,
    get state() {
      return state;
    },
  };
}
