import { createMediaSessionClient, type MediaSessionClient } from '../../../audio/media-session';
import { isPovLivePlaying, onPovLivePlaying, releasePovScope, setPovScope } from '../../../audio/pov/state';
import { isPageVisible, onVisibilityChange } from '../../../runtime/page/page-visibility';
import { currentRuntime } from '../../../runtime/runtime-object';
import { getSoundSettings, type SoundSettings } from '../../../runtime/settings/sound-settings-store';

export type ClipPlayerState = 'idle' | 'muted' | 'loading' | 'ready' | 'playing' | 'blocked' | 'error';

/** The parts of the page that a player uses. Tests replace them. */
export type AudioSurroundings = {
  settings?: SoundSettings;
  makeContext?(): AudioContext;
  readAudio?(url: string): Promise<ArrayBuffer>;
  isHidden?(): boolean;
  document?: Document;
};

type ClipPlayerOptions = AudioSurroundings & {
  gain: number;
  /** How many played clips `hasPlayed` remembers, by their keys. The oldest are forgotten first. */
  maxRememberedKeys: number;
  /** The player's state after a clip could not be loaded. With "blocked", the settings show a retry button. */
  stateAfterFailedLoad?: 'error' | 'blocked';
  /** Called after `reloadClips`, whether the clips could be loaded or not. */
  onReloaded?(): void;
};

const MEDIA_PRIORITY = 2;

/**
 * Returns a function that loads a sound file: from the phone if the airport's map package is installed there, otherwise
 * from the server.
 */
export const createAudioLoader = (errorMessage: string) => async (url: string) => {
  const response = await fetch((await currentRuntime()?.audioUrl?.(url)) ?? url);
  if (!response.ok) throw new Error(errorMessage);
  return response.arrayBuffer();
};

/**
 * Plays short clips of a station or a train, one at a time. Obeys the switch for station sounds, the page's visibility
 * and the system's media controls. Is silent while the page plays the live stream, because the server mixes the sounds
 * of the station or train into that stream. The caller decides when a clip is due.
 */
export function createClipPlayer<Clip extends { url: string }>({
  gain,
  maxRememberedKeys,
  stateAfterFailedLoad = 'error',
  onReloaded,
  settings = getSoundSettings(),
  makeContext = () => new AudioContext(),
  readAudio = createAudioLoader('audio unavailable'),
  document = globalThis.document,
  isHidden = () => !isPageVisible(document),
}: ClipPlayerOptions) {
  const playerToken = {};
  const buffers = new Map<string, AudioBuffer>();
  const loads = new Map<string, Promise<void>>();
  const played = new Set<string>();
  let context: AudioContext | undefined;
  let selection: { listeningPlace: string | null; clips: readonly Clip[] } | undefined;
  let playing: { clip: Clip; source: AudioBufferSourceNode; volume: GainNode } | undefined;
  let mediaControls: MediaSessionClient | undefined;
  let state: ClipPlayerState = 'idle';
  let loading = Promise.resolve();
  /** Identifies the current call of `loadAndResume`. Earlier ones that are not finished yet have no effect any more. */
  let currentLoadId = 0;
  let muted = !settings.state.metro;
  let pausedBySystem = false;
  let disposed = false;

  function ignoreCurrentLoad(): void {
    currentLoadId++;
  }

  /** Reports that sound is blocked. The settings then show a retry button. */
  function offerRetry(): void {
    state = 'blocked';
    settings.reportMetroBlocked(true);
  }

  function resumeContext(): Promise<void> | undefined {
    const loadId = currentLoadId;
    return context?.resume().catch(() => {
      if (loadId === currentLoadId) offerRetry();
    });
  }

  function suspendContext(): void {
    context?.suspend().catch((cause) => console.warn('The sound cannot rest', cause));
  }

  function removeMediaControls(): void {
    mediaControls?.release();
    mediaControls = undefined;
  }

  function stop(): void {
    removeMediaControls();
    pausedBySystem = false;
    if (playing) {
      playing.source.onended = null;
      playing.source.stop();
      playing.source.disconnect();
      playing.volume.disconnect();
    }
    playing = undefined;
    if (state === 'playing') state = 'ready';
  }

  /** Chooses the place whose sounds the live stream plays. Without a `place`, it plays those of the whole airport. */
  function setListeningPlace(place: string | null | undefined): void {
    if (place) setPovScope(place, playerToken);
    else releasePovScope(playerToken);
  }

  function clearSelection(): void {
    setListeningPlace(undefined);
    ignoreCurrentLoad();
    stop();
    selection = undefined;
    state = 'idle';
    loading = Promise.resolve();
    suspendContext();
  }

  async function decode(url: string, audioContext: AudioContext): Promise<void> {
    try {
      const buffer = await audioContext.decodeAudioData(await readAudio(url));
      if (!disposed) buffers.set(url, buffer);
    } finally {
      loads.delete(url);
    }
  }

  /** Loads a clip, unless it is loaded already or being loaded. */
  async function loadBuffer(url: string, audioContext: AudioContext): Promise<void> {
    if (buffers.has(url)) return;
    if (!loads.has(url)) loads.set(url, decode(url, audioContext));
    await loads.get(url);
  }

  function handleFailedLoad(cause: unknown): void {
    console.warn('A sound cannot be loaded', cause);
    const shouldOfferRetry = stateAfterFailedLoad === 'blocked';
    if (shouldOfferRetry) offerRetry();
    else state = 'error';
  }

  /** Loads the selected clips, and waits until the browser allows sound. */
  async function loadAndResume(clips: readonly Clip[], audioContext: AudioContext): Promise<void> {
    const loadId = currentLoadId;
    const resumed = resumeContext();
    try {
      await Promise.all(clips.map(({ url }) => loadBuffer(url, audioContext)));
    } catch (cause) {
      if (loadId === currentLoadId && state !== 'blocked') handleFailedLoad(cause);
      return;
    }
    await settleOrTimeOut(resumed);
    if (loadId !== currentLoadId) return;
    if (audioContext.state !== 'running') {
      offerRetry();
      return;
    }
    state = 'ready';
    settings.reportMetroBlocked(false);
  }

  /**
   * Loads the clips of a station or a train, instead of the previous ones. `listeningPlace` is the place whose sounds
   * the live stream plays from now on. Null stands for the whole airport.
   */
  function loadClips(listeningPlace: string | null, clips: readonly Clip[]): void {
    clearSelection();
    if (disposed) return;
    selection = { listeningPlace, clips };
    setListeningPlace(listeningPlace);
    state = muted ? 'muted' : 'loading';
    if (muted) return;
    try {
      context ??= makeContext();
    } catch (cause) {
      console.warn('This page has no sound', cause);
      offerRetry();
      return;
    }
    loading = loadAndResume(clips, context);
  }

  /** Loads the selected clips again, after a tap on the retry button or when sound is switched on. */
  function reloadClips(): void {
    if (!selection || muted) return;
    loadClips(selection.listeningPlace, selection.clips);
    const loadId = currentLoadId;
    loading = loading.then(() => {
      if (loadId === currentLoadId) onReloaded?.();
    });
  }

  /**
   * Call it regularly. `isInView` is true while the station or train whose clips are loaded is in view. When it is
   * false, the current clip stops, and the live stream plays the sounds of the whole airport again.
   */
  function updateForView(isInView: boolean): void {
    if (isPovLivePlaying()) {
      setListeningPlace(isInView ? selection?.listeningPlace : undefined);
      return;
    }
    if (isHidden()) {
      if (!settings.state.background) stop();
      return;
    }
    const isWanted = isInView && !muted;
    if (!isWanted && !pausedBySystem) stop();
  }

  /** Whether a clip may start now. It would replace one that is already playing. */
  function canPlay(): boolean {
    const isLoaded = state === 'ready' || state === 'playing';
    return isLoaded && !isPovLivePlaying() && !isHidden() && !pausedBySystem;
  }

  function offerMediaControls(title: string): void {
    const entry = createMediaSessionClient({
      title,
      priority: MEDIA_PRIORITY,
      onPause() {
        pausedBySystem = true;
        context?.suspend().catch(offerRetry);
        entry.update(false);
      },
      onPlay() {
        pausedBySystem = false;
        resumeContext();
        entry.update(true);
      },
    });
    mediaControls = entry;
    entry.update(true);
  }

  /**
   * Plays a clip instead of the current one. Remembers `key` for `hasPlayed`. The system's media controls show the clip
   * only if it has a `title`.
   */
  function play(clip: Clip, key: string, title?: string): boolean {
    const buffer = buffers.get(clip.url);
    if (!buffer || context?.state !== 'running') {
      offerRetry();
      return false;
    }
    stop();
    const volume = context.createGain();
    volume.gain.value = gain;
    volume.connect(context.destination);
    const source = context.createBufferSource();
    source.buffer = buffer;
    source.connect(volume);
    source.onended = stop;
    playing = { clip, source, volume };
    state = 'playing';
    if (title && settings.state.background) offerMediaControls(title);
    source.start();
    played.add(key);
    if (played.size > maxRememberedKeys) played.delete(played.values().next().value!);
    return true;
  }

  function updateForPageVisibility(): void {
    if (!isHidden()) {
      if (selection && !muted && !pausedBySystem) resumeContext();
    } else if (!settings.state.background) {
      stop();
      suspendContext();
    }
  }

  function applySettings({ metro: isSoundOn, background: playsInBackground }: SoundSettings['state']): void {
    if (!playsInBackground) {
      removeMediaControls();
      if (isHidden()) stop();
    }
    const wasMuted = muted;
    muted = !isSoundOn;
    if (muted === wasMuted) return;
    if (!muted) {
      reloadClips();
      return;
    }
    ignoreCurrentLoad();
    stop();
    state = selection ? 'muted' : 'idle';
    suspendContext();
  }

  const subscriptions = [
    settings.subscribe(applySettings),
    settings.onMetroResume(reloadClips),
    onPovLivePlaying((isPlaying) => {
      if (isPlaying) stop();
    }),
  ];
  const listeners = new AbortController();
  onVisibilityChange(updateForPageVisibility, listeners.signal, document);

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    listeners.abort();
    for (const unsubscribe of subscriptions) unsubscribe();
    const closing = context;
    context = undefined;
    clearSelection();
    buffers.clear();
    closing?.close().catch((cause) => console.warn('The sound cannot be closed', cause));
  }

  return {
    loadClips,
    updateForView,
    canPlay,
    play,
    hasPlayed: (key: string) => played.has(key),
    stop,
    clearSelection,
    reloadClips,
    updateForPageVisibility,
    dispose,
    get state() {
      return state;
    },
    /** Resolves when the selected clips have been loaded, or could not be loaded. */
    get ready() {
      return loading;
    },
    get current() {
      return playing?.clip;
    },
  };
}

const RESUME_WAIT_MS = 1500;

/** Waits for `AudioContext.resume()`, but no longer than 1.5 s, because it never settles while sound is blocked. */
function settleOrTimeOut(request: Promise<void> | undefined): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, RESUME_WAIT_MS);
    request?.finally(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
