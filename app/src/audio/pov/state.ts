import { clamp } from '../../core/clamp';

/**
 * The state of the live stream, called "POV" (point of view) in names. The server mixes this stream from the sounds of
 * one listening place, its "scope": the whole airport, a station or a train. All modules that play sounds share the
 * state, because they are muted while the stream plays.
 */

export type LiveStreamControls = {
  /** Call after a change of the listening place or of the music's level. Switches to the stream for the new values. */
  changed(): void;
  /** Pauses the stream while the user tries out another sound. Returns a function that resumes it. */
  preview(): () => void;
};

const WHOLE_AIRPORT = 'airport';
const MAX_MUSIC_LEVEL = 4;
const MAX_MUSIC_VOLUME = 0.22;

let listeningPlace = WHOLE_AIRPORT;
/** Identifies the caller that has chosen the listening place, if any. */
let placeChosenBy: object | undefined;
/** Loudness of the terminal's music in the stream, from 0 to 4. */
let musicLevel = 0;
let isPlaying = false;
let liveStream: LiveStreamControls | undefined;
const playingSubscribers = new Set<(playing: boolean) => void>();

const updateLiveStream = () => liveStream?.changed();

export const getListeningPlace = (): string => listeningPlace;
export const getMusicLevel = (): number => musicLevel;

/** Sets the listening place. To reset it, pass the same `caller` to `releasePovScope`. */
export function setPovScope(place: string, caller: object): void {
  if (place === listeningPlace && caller === placeChosenBy) return;
  listeningPlace = place;
  placeChosenBy = caller;
  updateLiveStream();
}

/** Resets the listening place to the whole airport, unless another caller has chosen it since. */
export function releasePovScope(caller: object): void {
  if (caller !== placeChosenBy) return;
  listeningPlace = WHOLE_AIRPORT;
  placeChosenBy = undefined;
  updateLiveStream();
}

/** Chooses how loud the terminal's music is in the live stream. `musicVolume` is from 0 to 0.22. */
export function setPovLevel(musicVolume: number): void {
  const level = clamp(Math.round((musicVolume * MAX_MUSIC_LEVEL) / MAX_MUSIC_VOLUME), 0, MAX_MUSIC_LEVEL);
  if (level === musicLevel) return;
  musicLevel = level;
  updateLiveStream();
}

/** Pauses the live stream while the user tries out another sound. Returns a function that resumes it. */
export function previewPausePov(): () => void {
  const resumeLiveStream = liveStream?.preview();
  return resumeLiveStream ?? (() => undefined);
}

/** Replaces the controls of the current stream. Returns a function that removes them again. */
export function setLiveStreamControls(next: LiveStreamControls): () => void {
  liveStream = next;
  return () => {
    if (liveStream === next) liveStream = undefined;
  };
}

export const isPovLivePlaying = (): boolean => isPlaying;

/**
 * Call when the live stream starts or stops playing. Notifies the page's other sounds, which are muted while it plays.
 */
export function setPovLivePlaying(playing: boolean): void {
  if (playing === isPlaying) return;
  isPlaying = playing;
  for (const subscriber of playingSubscribers) subscriber(playing);
}

/**
 * Calls `callback` each time the live stream starts or stops playing, but not at once on subscribing. Returns a
 * function that ends the subscription.
 */
export function onPovLivePlaying(callback: (playing: boolean) => void): () => void {
  playingSubscribers.add(callback);
  return () => playingSubscribers.delete(callback);
}
