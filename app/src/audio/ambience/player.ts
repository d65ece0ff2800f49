import { MathUtils, type Vector3Like } from 'three';
import { AIRPORT_FACTS } from '../../airports/facts';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings, type SoundSettings, type SoundState } from '../../runtime/settings/sound-settings-store';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createMediaSessionClient, type MediaSessionOptions } from '../media-session';
import { isPovLivePlaying, onPovLivePlaying, setPovLevel } from '../pov/state';
import { createGain } from './gain';
import { ambienceCorridors, ambienceLevel, stopRooms } from './level';
import { createAmbiencePreload } from './preload';
import { AMBIENCE_ELEMENT_ID, AMBIENCE_PERFORMER, AMBIENCE_TRACK, type AmbienceTrack } from './track';

const AUDIBLE_ABOVE = 0.002;
const UPDATE_MS = 150;
const SILENT_BEFORE_STOP_MS = 1000;

type State = 'preloading' | 'ready' | 'starting' | 'playing' | 'blocked' | 'error';

export type AmbienceController = {
  /** `enclosed`: the view is inside a station or a train. */
  update(target: Vector3Like, camera: Vector3Like, enclosed: boolean): void;
  dispose(): void;
  readonly state: State;
  readonly level: number;
  readonly audio: HTMLAudioElement;
  /** The start that is under way, if any. */
  readonly ready: Promise<void>;
};

export type AmbienceOptions = Pick<MediaSessionOptions, 'navigator' | 'Metadata'> & {
  data: AirportSceneData;
  track?: AmbienceTrack;
  settings?: SoundSettings;
  document?: Document;
  events?: EventTarget;
  makeAudio?: () => HTMLAudioElement;
  makeContext?: () => AudioContext;
  prepareMedia?: typeof createAmbiencePreload;
  now?: () => number;
};

/** The music of Taoyuan's corridor links, as loud as the camera's target is near them. */
export function createTerminalAmbience({
  data,
  track = AMBIENCE_TRACK,
  settings = getSoundSettings(),
  document: page = document,
  events = window,
  makeAudio = () => (page.getElementById(AMBIENCE_ELEMENT_ID) as HTMLAudioElement | null) ?? new Audio(),
  makeContext = () => new AudioContext(),
  prepareMedia = createAmbiencePreload,
  now = Date.now,
  ...platform
}: AmbienceOptions): AmbienceController | undefined {
  if (
    !track.playbackEnabled ||
    !AIRPORT_FACTS[data.meta.icao].hasAmbience ||
    currentRuntime()?.licensedMusicEnabled === false
  )
    return undefined;

  const corridors = ambienceCorridors(data);
  const place = { enclosed: false, rooms: stopRooms() };
  let { ambience: isOn, background: mayGoOnBehind } = settings.state;
  const audio = Object.assign(makeAudio(), { loop: true, controls: false, hidden: true });
  const preload = prepareMedia(audio, { start: isOn, track });
  audio.setAttribute('playsinline', '');
  audio.dataset['terminalAmbience'] = 'ab-corridor';
  if (!audio.isConnected) page.body.append(audio);

  const listening = new AbortController();
  const { signal } = listening;
  let gain: ReturnType<typeof createGain> | undefined;
  let state: State = 'preloading';
  let level = 0;
  let updatedAt = -Infinity;
  let silentSince: number | undefined;
  /** It goes on behind the locked screen. */
  let keptBehind = false;
  let listenerPaused = false;
  /** A start has succeeded once, so the next needs no gesture. */
  let unlocked = false;
  let pending: Promise<void> | undefined;

  const isAudible = () => level > AUDIBLE_ABOVE;
  const isShutOut = () => !isPageVisible(page) && !keptBehind;
  const suitsControls = () => mayGoOnBehind && isOn && unlocked && isAudible();

  const media = createMediaSessionClient({
    ...platform,
    title: track.title,
    artist: AMBIENCE_PERFORMER,
    album: 'A／B 廊廳連接通道 · POV',
    priority: 1,
    onPlay() {
      setPaused(false);
      keptBehind = !isPageVisible(page) && suitsControls();
      start(true);
    },
    onPause: pause,
  });

  function syncMedia(): void {
    if (suitsControls() && (state === 'playing' || listenerPaused)) media.update(!listenerPaused && !audio.paused);
    else media.release();
  }

  function setPaused(paused: boolean): void {
    listenerPaused = paused;
    settings.reportAmbiencePaused(paused);
  }

  function pause(): void {
    setPaused(true);
    stop(true);
  }

  function stop(keepsControls = false): void {
    if (state === 'playing' || state === 'starting') state = 'ready';
    keptBehind = false;
    audio.pause();
    gain?.suspend();
    if (keepsControls) syncMedia();
    else media.release();
  }

  /** Everybody hears the same bar at the same moment. */
  function seekToClock(): void {
    const { duration } = audio;
    if (Number.isFinite(duration) && duration > 0)
      audio.currentTime = MathUtils.euclideanModulo(now() / 1000, duration);
  }

  const applyGain = () => gain?.glideTo(isOn && !isShutOut() ? level : 0);

  function start(force = false): void {
    if (isPovLivePlaying() || signal.aborted || !isOn || listenerPaused || isShutOut() || pending) return;
    if (!force && !unlocked) return;
    if (!audio.paused && gain?.isRunning) {
      syncMedia();
      return;
    }
    if (state === 'error' && !force) return;
    pending = begin()
      .then(onStarted, onRefused)
      .finally(() => {
        pending = undefined;
      });
  }

  /** Up to its wait this runs within the gesture. */
  async function begin(): Promise<void> {
    if (state === 'error') audio.load();
    void preload.start();
    preload.prepare();
    gain ??= createGain(audio, makeContext());
    applyGain();
    if (!keptBehind) seekToClock();
    state = 'starting';
    await Promise.all([gain.resume(), audio.play()]);
  }

  function onStarted(): void {
    if (signal.aborted) return;
    unlocked = true;
    settings.reportAmbienceBlocked(false);
    state = 'playing';
    if (!isOn || !isAudible() || isShutOut()) stop();
    else syncMedia();
  }

  function onRefused(cause: unknown): void {
    if (signal.aborted) return;
    const isOwnDoing = isAbortError(cause) && (!isOn || !isAudible() || !isPageVisible(page));
    state = isOwnDoing ? 'ready' : 'blocked';
    if (!isOwnDoing) settings.reportAmbienceBlocked(true);
    media.release();
  }

  function update(target: Vector3Like, camera: Vector3Like, enclosed: boolean): void {
    if (!isPageVisible(page)) {
      if (!keptBehind && !listenerPaused) stop();
      return;
    }
    const time = now();
    if (time - updatedAt < UPDATE_MS) return;
    updatedAt = time;
    place.enclosed = enclosed;
    level = ambienceLevel(corridors, target, camera, place);
    setPovLevel(level);
    if (isPovLivePlaying()) {
      stop();
      return;
    }
    applyGain();
    if (!isOn) {
      stop();
      return;
    }
    if (isAudible()) {
      silentSince = undefined;
      if (state !== 'blocked' && state !== 'error') start();
    } else {
      silentSince ??= time;
      if (time - silentSince > SILENT_BEFORE_STOP_MS && !pending) stop();
    }
  }

  function onGesture(): void {
    if (!gain?.isRunning || !unlocked || isAudible()) start(true);
  }

  function followSight(): void {
    const isHidden = !isPageVisible(page);
    keptBehind = isHidden && suitsControls() && !listenerPaused && !audio.paused && state === 'playing';
    if (isHidden && !keptBehind) {
      stop(listenerPaused);
      return;
    }
    applyGain();
    if (!isHidden && isAudible() && unlocked && !listenerPaused) start();
    else syncMedia();
  }

  function onSettings({ ambience, background }: SoundState): void {
    if (ambience === isOn && background === mayGoOnBehind) return;
    const isSwitched = ambience !== isOn;
    isOn = ambience;
    mayGoOnBehind = background;
    applyGain();
    if (!isOn || (!background && !isPageVisible(page))) stop();
    else if (isSwitched) {
      setPaused(false);
      void preload.start();
      if (isAudible()) start(true);
    }
    syncMedia();
  }

  function onMetadata(): void {
    seekToClock();
    if (state === 'preloading') state = 'ready';
  }

  function onError(): void {
    state = 'error';
    stop();
  }

  function dispose(): void {
    if (signal.aborted) return;
    listening.abort();
    for (const remove of removers) remove();
    stop();
    settings.reportAmbiencePaused(false);
    audio.removeAttribute('src');
    audio.load();
    preload.dispose();
    audio.remove();
    gain?.dispose();
  }

  const removers = [
    settings.subscribe(onSettings),
    settings.onAmbienceResume(() => {
      setPaused(false);
      start(true);
    }),
    onPovLivePlaying((isLive) => isLive && stop()),
  ];
  for (const type of ['pointerdown', 'keydown'])
    events.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  onVisibilityChange(followSight, signal, page);
  audio.addEventListener('pause', () => state === 'playing' && pause(), { signal });
  audio.addEventListener('loadedmetadata', onMetadata, { signal });
  audio.addEventListener('error', onError, { signal });
  const onPageHide = (event: Event) => ((event as PageTransitionEvent).persisted ? stop() : dispose());
  events.addEventListener('pagehide', onPageHide, { signal });
  if (audio.readyState > 0) onMetadata();

  return {
    update,
    dispose,
    audio,
    get state() {
      return state;
    },
    get level() {
      return level;
    },
    get ready() {
      return pending ?? Promise.resolve();
    },
  };
}
