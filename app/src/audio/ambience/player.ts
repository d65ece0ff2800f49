/*
 * Turns the camera's position into a music level and plays one looping audio element at that
 * level. The per-frame update recomputes the level at a limited rate, fades the gain and asks for
 * a start or a stop. Gestures, settings, page visibility, the live stream and the media controls
 * do the same through the same functions and share one set of closure variables. A start is
 * asynchronous: canStart() admits one at a time, and its outcome handlers check again whether the
 * music is still wanted.
 */
import { MathUtils, type Vector3Like } from 'three';
import { AIRPORT_FACTS } from '../../airports/facts';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings, type SoundSettings, type SoundState } from '../../runtime/settings/sound-settings-store';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createMediaSessionClient, type MediaSessionOptions } from '../media-session';
import { isPovLivePlaying as isLiveStreamPlaying, onPovLivePlaying, setPovLevel } from '../pov/state';
import { createGain } from './gain';
import { ambienceCorridors, ambienceLevel, peopleMoverHalls } from './level';
import { createAmbiencePreload } from './preload';
import { AMBIENCE_ELEMENT_ID, AMBIENCE_PERFORMER, AMBIENCE_TRACK, type AmbienceTrack } from './track';

const MIN_AUDIBLE_LEVEL = 0.002;
const UPDATE_INTERVAL_MS = 150;
/**
 * A short dip below the audible level keeps the element running at low volume, so that it need not
 * be started again.
 */
const STOP_AFTER_SILENCE_MS = 1000;

/**
 * stop() turns only 'playing' and 'starting' back into 'ready'. 'blocked' and 'error' survive it,
 * and update() starts nothing while either holds.
 */
type State = 'preloading' | 'ready' | 'starting' | 'playing' | 'blocked' | 'error';

export type AmbienceController = {
  /** Call this in every frame. `enclosed` means that a station or a train is selected, where no music is heard. */
  update(target: Vector3Like, camera: Vector3Like, enclosed: boolean): void;
  dispose(): void;
  readonly state: State;
  readonly level: number;
  readonly audio: HTMLAudioElement;
  /** Resolves when a pending start has succeeded or failed. */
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

/**
 * Plays music near the connecting corridors of Taoyuan's Terminal 1. The closer the point at which the camera looks is
 * to a corridor, the louder the music.
 */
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
  // The runtime switch forbids the music only if it is exactly false; a missing runtime or value
  // allows it. With the default track, whose playbackEnabled is false, creation ends here, before
  // an element or a listener is set up.
  if (
    !track.playbackEnabled ||
    !AIRPORT_FACTS[data.meta.icao].hasAmbience ||
    currentRuntime()?.licensedMusicEnabled === false
  )
    return undefined;

  const corridors = ambienceCorridors(data);
  const levelOptions = { enclosed: false, rooms: peopleMoverHalls() };
  let { ambience: isMusicOn, background: isBackgroundPlaybackOn } = settings.state;
  const audio = Object.assign(makeAudio(), { loop: true, controls: false, hidden: true });
  // These functions are called without their object, so what prepareMedia returns must not rely on
  // `this`.
  const {
    start: downloadTrack,
    prepare: setAudioSource,
    dispose: disposeDownload,
  } = prepareMedia(audio, { start: isMusicOn, track });
  audio.setAttribute('playsinline', '');
  audio.dataset['terminalAmbience'] = 'ab-corridor';
  if (!audio.isConnected) page.body.append(audio);

  // This signal removes the DOM listeners and also serves as the "disposed" flag that late promise
  // handlers check.
  const listeners = new AbortController();
  const { signal } = listeners;
  let gain: ReturnType<typeof createGain> | undefined;
  let state: State = 'preloading';
  let level = 0;
  let updatedAt = -Infinity;
  // Time of the first update in the current inaudible stretch; undefined while the music is
  // audible.
  let silentSince: number | undefined;
  let playsInBackground = false;
  let isPausedByUser = false;
  /** True until the first successful start: until then, browsers allow sound only while they handle a gesture. */
  let needsGesture = true;
  let pendingStart: Promise<void> | undefined;

  /** Whether the listener is near enough to a corridor to hear the music while it plays. */
  const wouldBeAudible = () => level > MIN_AUDIBLE_LEVEL;
  const isPlaybackAllowed = () => isMusicOn && (isPageVisible(page) || playsInBackground);
  /** Whether the music may go on while the page is hidden. Only such music has media controls. */
  const canPlayInBackground = () => isBackgroundPlaybackOn && isMusicOn && !needsGesture && wouldBeAudible();

  const media = createMediaSessionClient({
    ...platform,
    title: track.title,
    artist: AMBIENCE_PERFORMER,
    album: 'A／B 廊廳連接通道 · POV',
    priority: 1,
    // The order matters: canStart() refuses while isPausedByUser is set, and on a hidden page it
    // also refuses unless playsInBackground is already true.
    onPlay() {
      setPaused(false);
      playsInBackground = !isPageVisible(page) && canPlayInBackground();
      start({ isUserAction: true });
    },
    onPause: pause,
  });

  function updateMediaControls(): void {
    // A pause by the user leaves the state at 'ready', so isPausedByUser has to keep the controls
    // alive; without them the user could not press play again.
    const isPlayingOrPaused = state === 'playing' || isPausedByUser;
    if (canPlayInBackground() && isPlayingOrPaused) media.update(!isPausedByUser && !audio.paused);
    else media.release();
  }

  function setPaused(paused: boolean): void {
    isPausedByUser = paused;
    settings.reportAmbiencePaused(paused);
  }

  function pause(): void {
    // Comes before stop(), which reads the flag to decide whether the controls stay.
    setPaused(true);
    stop({ keepsControls: true });
  }

  function stop({ keepsControls = false } = {}): void {
    // The state must change before audio.pause(): the pause event arrives later, and
    // onElementPause() would take it for a pause by the user if the state were still 'playing'.
    if (state === 'playing' || state === 'starting') state = 'ready';
    playsInBackground = false;
    audio.pause();
    gain?.suspend();
    if (keepsControls) updateMediaControls();
    else media.release();
  }

  /**
   * Seeks to a position that depends only on the current time, so that all devices play the same bar at the same
   * moment.
   */
  function seekToPositionForCurrentTime(): void {
    // The duration is NaN until the metadata has loaded; the position then stays as it is, and
    // onMetadata() seeks later. Example: at now() = 1,000,000 ms with a track of 180 s, the
    // position is 1000 mod 180 = 100 s.
    const { duration } = audio;
    if (Number.isFinite(duration) && duration > 0)
      audio.currentTime = MathUtils.euclideanModulo(now() / 1000, duration);
  }

  const updateVolume = () => gain?.fadeTo(isPlaybackAllowed() ? level : 0);

  // A user action makes up only for a missing gesture or an earlier error. It does not override a
  // pause, a pending start, the live stream or a switched-off setting, so callers that resume must
  // clear the pause first.
  function canStart(isUserAction: boolean): boolean {
    if (signal.aborted || pendingStart || isPausedByUser || !isPlaybackAllowed()) return false;
    if (isLiveStreamPlaying()) return false; // while the stream plays, the page's other sounds are silent
    const needsUserAction = needsGesture || state === 'error';
    return isUserAction || !needsUserAction;
  }

  function start({ isUserAction = false } = {}): void {
    if (!canStart(isUserAction)) return;
    // Both are needed: an element that plays into a suspended gain cannot be heard, so that case
    // goes through a full start.
    const isPlayingAlready = !audio.paused && gain?.isRunning;
    if (isPlayingAlready) {
      updateMediaControls();
      return;
    }
    pendingStart = startPlayback()
      .then(onStarted, onStartFailed)
      .finally(() => {
        pendingStart = undefined;
      });
  }

  /** Must call play() before its first await: browsers allow sound only while they handle a gesture. */
  async function startPlayback(): Promise<void> {
    // After an error the source may be unchanged, and setAudioSource() then returns early, so the
    // element has to be reloaded here.
    if (state === 'error') audio.load();
    // Not awaited, because that would leave the gesture. Until the download arrives, the element
    // plays from the track's URL.
    void downloadTrack();
    // Must precede the seek, since a new source resets the position. If the source changes here,
    // onMetadata() seeks once the new duration is known.
    setAudioSource();
    gain ??= createGain(audio, makeContext());
    updateVolume();
    // A start from the media controls of a hidden page goes on where the music was paused.
    if (!playsInBackground) seekToPositionForCurrentTime();
    state = 'starting';
    await Promise.all([gain.resume(), audio.play()]);
  }

  function onStarted(): void {
    if (signal.aborted) return;
    needsGesture = false;
    settings.reportAmbienceBlocked(false);
    state = 'playing';
    // The listener may have moved away, hidden the page or switched the music off while the start
    // was pending.
    if (!isPlaybackAllowed() || !wouldBeAudible()) stop();
    else updateMediaControls();
  }

  function onStartFailed(cause: unknown): void {
    if (signal.aborted) return;
    // Pausing an element whose play() is pending rejects with an AbortError. That is no block if
    // the music has meanwhile become unwanted; other failures are reported, so that the user can
    // be asked for a gesture.
    const isExpected = isAbortError(cause) && (!isMusicOn || !wouldBeAudible() || !isPageVisible(page));
    state = isExpected ? 'ready' : 'blocked';
    if (!isExpected) settings.reportAmbienceBlocked(true);
    media.release();
  }

  function update(target: Vector3Like, camera: Vector3Like, enclosed: boolean): void {
    if (!isPageVisible(page)) {
      // After a pause by the user, stop() is skipped because it would release the media controls.
      if (!playsInBackground && !isPausedByUser) stop();
      return;
    }
    const time = now();
    if (time - updatedAt < UPDATE_INTERVAL_MS) return;
    updatedAt = time;
    levelOptions.enclosed = enclosed;
    level = ambienceLevel(corridors, target, camera, levelOptions);
    // Passed on before the checks below, so the POV state follows the level even while the stream
    // plays or the music is off.
    setPovLevel(level);
    if (isLiveStreamPlaying()) {
      stop();
      return;
    }
    updateVolume();
    if (!isMusicOn) {
      stop();
      return;
    }
    if (wouldBeAudible()) {
      silentSince = undefined;
      // Repeating this at each update is harmless: canStart() refuses during a pending start, and
      // start() returns early if the music already runs.
      if (state !== 'blocked' && state !== 'error') start();
    } else {
      // Keeps the first silent time. If that is 5000, an update at 6000 does not stop yet, because
      // 1000 is not greater than 1000, but one at 6150 does. A pending start is left to
      // onStarted(), which stops inaudible music itself.
      silentSince ??= time;
      if (time - silentSince > STOP_AFTER_SILENCE_MS && !pendingStart) stop();
    }
  }

  function onGesture(): void {
    // A gesture far from the corridors also starts playback. onStarted() stops it at once, but
    // needsGesture is then false, so the music can start without a gesture when the listener comes
    // near.
    if (!gain?.isRunning || needsGesture || wouldBeAudible()) start({ isUserAction: true });
  }

  function onPageHidden(): void {
    const isPlaying = state === 'playing' && !audio.paused && !isPausedByUser;
    // Must be set before updateVolume(), which would otherwise fade to 0 because the page is
    // already hidden.
    playsInBackground = isPlaying && canPlayInBackground();
    if (playsInBackground) {
      updateVolume();
      updateMediaControls();
    } else stop({ keepsControls: isPausedByUser });
  }

  function onPageShown(): void {
    playsInBackground = false;
    updateVolume();
    if (wouldBeAudible() && !needsGesture && !isPausedByUser) start();
    else updateMediaControls();
  }

  function onSettings({ ambience, background }: SoundState): void {
    if (ambience === isMusicOn && background === isBackgroundPlaybackOn) return;
    const wasMusicOn = isMusicOn;
    isMusicOn = ambience;
    isBackgroundPlaybackOn = background;
    updateVolume();
    // With background playback switched off, music on a hidden page has to end at once; on a
    // visible page that setting affects only the controls.
    const mustStop = !isMusicOn || (!isBackgroundPlaybackOn && !isPageVisible(page));
    if (mustStop) stop();
    else if (!wasMusicOn) {
      setPaused(false); // the user has just switched the music on
      void downloadTrack();
      if (wouldBeAudible()) start({ isUserAction: true });
    }
    updateMediaControls();
  }

  function onMetadata(): void {
    seekToPositionForCurrentTime();
    if (state === 'preloading') state = 'ready';
  }

  function onError(): void {
    // Set before stop(), which leaves 'error' in place.
    state = 'error';
    stop();
  }

  function onLiveStream(isPlaying: boolean): void {
    if (isPlaying) stop();
  }

  function onElementPause(): void {
    // The code's own stops have already left 'playing', so a pause event in this state came from
    // elsewhere and counts as the user's.
    if (state === 'playing') pause();
  }

  function dispose(): void {
    if (signal.aborted) return;
    // Comes first, so that the events and the rejected play() caused by the steps below no longer
    // change the state.
    listeners.abort();
    for (const remove of cleanups) remove();
    stop();
    settings.reportAmbiencePaused(false);
    audio.removeAttribute('src');
    audio.load();
    // Follows the removal of the source, so the object URL is revoked only when the element no
    // longer uses it.
    disposeDownload();
    audio.remove();
    gain?.dispose();
  }

  const cleanups = [
    settings.subscribe(onSettings),
    settings.onAmbienceResume(() => {
      setPaused(false);
      start({ isUserAction: true });
    }),
    onPovLivePlaying(onLiveStream),
  ];
  // Capturing on the window sees a gesture even if an element on the page stops its propagation.
  for (const type of ['pointerdown', 'keydown'])
    events.addEventListener(type, onGesture, { capture: true, passive: true, signal });
  onVisibilityChange(() => (isPageVisible(page) ? onPageShown() : onPageHidden()), signal, page);
  audio.addEventListener('pause', onElementPause, { signal });
  audio.addEventListener('loadedmetadata', onMetadata, { signal });
  audio.addEventListener('error', onError, { signal });
  // A persisted page may return from the back/forward cache and needs its listeners then, so it is
  // only silenced.
  const onPageHide = (event: Event) => ((event as PageTransitionEvent).persisted ? stop() : dispose());
  events.addEventListener('pagehide', onPageHide, { signal });
  // An element that was already in the page may have loaded its metadata before the listener was
  // added.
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
      return pendingStart ?? Promise.resolve();
    },
  };
}
