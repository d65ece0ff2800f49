import { createMediaSessionClient, type MediaSessionClient } from '../../../audio/media-session';
import { isPovLivePlaying, onPovLivePlaying, releasePovScope, setPovScope } from '../../../audio/pov/state';
import { isPageVisible, onVisibilityChange } from '../../../runtime/page/page-visibility';
import { currentRuntime } from '../../../runtime/runtime-object';
import { getSoundSettings, type SoundSettings } from '../../../runtime/settings/sound-settings-store';

export type ClipPlayerState = 'idle' | 'muted' | 'loading' | 'ready' | 'playing' | 'blocked' | 'error';
type Clip = { url: string };

/** What a player needs of the page; tests bring their own. */
export type AudioSurroundings = {
  settings?: SoundSettings;
  makeContext?(): AudioContext;
  readAudio?(url: string): Promise<ArrayBuffer>;
  isHidden?(): boolean;
  document?: Document;
};

type ClipPlayerOptions = AudioSurroundings & {
  gain: number;
  /** How many played keys are remembered. */
  memory: number;
  /** What a clip that cannot be read leads to; "blocked" makes the settings offer their retry button. */
  failedLoad?: 'error' | 'blocked';
  /** The clips are ready again after a retry. */
  onRetried?(): void;
};

const MEDIA_PRIORITY = 2;

/** A reader of the app's sound files, which may lie in an airport's package. */
export const createAudioReader = (failure: string) => async (url: string) => {
  const response = await fetch((await currentRuntime()?.audioUrl?.(url)) ?? url);
  if (!response.ok) throw new Error(failure);
  return response.arrayBuffer();
};

/**
 * Plays short clips of a station or a train, one at a time. It follows the station sound switch, the page's
 * visibility and the system's media controls, and gives way to the live stream. When a clip is due is the owner's to say.
 */
export function createClipPlayer<Played extends Clip>({
  gain,
  memory,
  failedLoad = 'error',
  onRetried,
  settings = getSoundSettings(),
  makeContext = () => new AudioContext(),
  readAudio = createAudioReader('audio unavailable'),
  document = globalThis.document,
  isHidden = () => !isPageVisible(document),
}: ClipPlayerOptions) {
  const scopeOwner = {};
  const buffers = new Map<string, AudioBuffer>();
  const loads = new Map<string, Promise<void>>();
  const played = new Set<string>();
  let context: AudioContext | undefined;
  let selection: { scope: string | null; clips: readonly Played[] } | undefined;
  let playing: { clip: Played; source: AudioBufferSourceNode; volume: GainNode } | undefined;
  let mediaEntry: MediaSessionClient | undefined;
  let state: ClipPlayerState = 'idle';
  let ready = Promise.resolve();
  let generation = 0;
  let muted = !settings.state.metro;
  let pausedBySystem = false;
  let disposed = false;

  function block(): void {
    state = 'blocked';
    settings.reportMetroBlocked(true);
  }

  function resume(): Promise<void> | undefined {
    const asked = generation;
    return context?.resume().catch(() => {
      if (asked === generation) block();
    });
  }

  function suspend(): void {
    context?.suspend().catch((cause) => console.warn('The sound cannot rest', cause));
  }

  function releaseMediaEntry(): void {
    mediaEntry?.release();
    mediaEntry = undefined;
  }

  function stop(): void {
    releaseMediaEntry();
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

  function cancel(): void {
    releasePovScope(scopeOwner);
    generation++;
    stop();
    selection = undefined;
    state = 'idle';
    ready = Promise.resolve();
    suspend();
  }

  async function decode(url: string, decoder: AudioContext): Promise<void> {
    try {
      const buffer = await decoder.decodeAudioData(await readAudio(url));
      if (!disposed) buffers.set(url, buffer);
    } finally {
      loads.delete(url);
    }
  }

  async function load(clips: readonly Played[], decoder: AudioContext): Promise<void> {
    const asked = generation;
    const resumed = resume();
    for (const { url } of clips) if (!buffers.has(url) && !loads.has(url)) loads.set(url, decode(url, decoder));
    try {
      await Promise.all(clips.map(({ url }) => loads.get(url)));
      await settlesSoon(resumed);
    } catch (cause) {
      if (asked !== generation || state === 'blocked') return;
      console.warn('A sound cannot be loaded', cause);
      if (failedLoad === 'blocked') block();
      else state = 'error';
      return;
    }
    if (asked !== generation) return;
    if (decoder.state !== 'running') return block();
    state = 'ready';
    settings.reportMetroBlocked(false);
  }

  /** Loads the clips of one place. `scope` tells the live stream where the listener is. */
  function select(scope: string | null, clips: readonly Played[]): void {
    cancel();
    if (disposed) return;
    selection = { scope, clips };
    if (scope) setPovScope(scope, scopeOwner);
    state = muted ? 'muted' : 'loading';
    if (muted) return;
    try {
      context ??= makeContext();
    } catch (cause) {
      console.warn('This page has no sound', cause);
      block();
      return;
    }
    ready = load(clips, context);
  }

  function retry(): void {
    if (!selection || muted) return;
    select(selection.scope, selection.clips);
    const asked = generation;
    ready = ready.then(() => {
      if (asked === generation) onRetried?.();
    });
  }

  /** Ask before each look for a due clip. `isHere`: the selected place is the one in view. */
  function mayPlay(isHere: boolean): boolean {
    if (isPovLivePlaying()) {
      if (isHere && selection?.scope) setPovScope(selection.scope, scopeOwner);
      else releasePovScope(scopeOwner);
      return false;
    }
    if (isHidden()) {
      if (!settings.state.background) stop();
      return false;
    }
    if (pausedBySystem) return false;
    if (!isHere || muted) stop();
    return isHere && (state === 'ready' || state === 'playing');
  }

  function offerMediaControls(title: string): void {
    const entry = createMediaSessionClient({
      title,
      priority: MEDIA_PRIORITY,
      onPause() {
        pausedBySystem = true;
        context?.suspend().catch(block);
        entry.update(false);
      },
      onPlay() {
        pausedBySystem = false;
        resume();
        entry.update(true);
      },
    });
    mediaEntry = entry;
    entry.update(true);
  }

  /** Replaces what sounds, and remembers `key` as played. Without a `title` the system's media controls get no entry. */
  function play(clip: Played, key: string, title?: string): boolean {
    const buffer = buffers.get(clip.url);
    if (!buffer || context?.state !== 'running') {
      block();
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
    if (played.size > memory) played.delete(played.values().next().value!);
    return true;
  }

  function visibility(): void {
    if (!isHidden()) {
      if (selection && !muted && !pausedBySystem) resume();
    } else if (!settings.state.background) {
      stop();
      suspend();
    }
  }

  function followSettings({ metro, background }: SoundSettings['state']): void {
    if (!background) {
      releaseMediaEntry();
      if (isHidden()) stop();
    }
    if (muted === !metro) return;
    muted = !metro;
    if (!muted) {
      retry();
      return;
    }
    generation++;
    stop();
    state = selection ? 'muted' : 'idle';
    suspend();
  }

  const subscriptions = [
    settings.subscribe(followSettings),
    settings.onMetroResume(retry),
    onPovLivePlaying((isLive) => isLive && stop()),
  ];
  const life = new AbortController();
  onVisibilityChange(visibility, life.signal, document);

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    life.abort();
    for (const unsubscribe of subscriptions) unsubscribe();
    const closing = context;
    context = undefined;
    cancel();
    buffers.clear();
    closing?.close().catch((cause) => console.warn('The sound cannot be closed', cause));
  }

  return {
    select,
    mayPlay,
    play,
    hasPlayed: (key: string) => played.has(key),
    stop,
    cancel,
    retry,
    visibility,
    dispose,
    get state() {
      return state;
    },
    /** Settles when the selection's clips are loaded or have failed. */
    get ready() {
      return ready;
    },
    get current() {
      return playing?.clip;
    },
  };
}

const RESUME_WAIT_MS = 1500;

/** A browser that withholds sound never answers the request for it. */
function settlesSoon(request: Promise<void> | undefined): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, RESUME_WAIT_MS);
    request?.finally(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
