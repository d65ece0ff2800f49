import { clamp } from '../../core/clamp';

/**
 * State of the live stream, which all sounds of the page share. In names, "POV" (point of view) stands for this stream.
 * The server mixes it for one listening place, in names also "scope": the whole airport, a station or a train. While
 * the stream plays, the page's other sounds are muted.
 */

export type LiveStreamControls = {
  /** Called after each change of the listening place or of the music's level. Then another stream must be played. */
  changed(): void;
  /** Pauses the stream while another sound is tried out. Returns a function that resumes it. */
  preview(): () => void;
};

const WHOLE_AIRPORT = 'airport';
const MAX_MUSIC_LEVEL = 4;
const MAX_MUSIC_VOLUME = 0.22;

let listeningPlace = WHOLE_AIRPORT;
/** Identifies the caller that has chosen the listening place, if any. */
let placeOwner: object | undefined;
/** Loudness of the terminal's music in the stream, from 0 to 4. */
let musicLevel = 0;
let isLivePlaying = false;
let liveStream: LiveStreamControls | undefined;
const subscribers = new Set<(playing: boolean) => void>();

const notifyLiveStream = () => liveStream?.changed();

export const getListeningPlace = (): string => listeningPlace;
export const getMusicLevel = (): number => musicLevel;

/** Chooses the listening place. `owner` is any object: `releasePovScope` needs the same one. */
export function setPovScope(place: string, owner: object): void {
  if (place === listeningPlace && owner === placeOwner) return;
  listeningPlace = place;
  placeOwner = owner;
  notifyLiveStream();
}

/** Resets the listening place to the whole airport, unless another owner has chosen it since. */
export function releasePovScope(owner: object): void {
  if (owner !== placeOwner) return;
  listeningPlace = WHOLE_AIRPORT;
  placeOwner = undefined;
  notifyLiveStream();
}

/** Chooses how loud the terminal's music is in the live stream. `musicVolume` is from 0 to 0.22. */
export function setPovLevel(musicVolume: number): void {
  const level = clamp(Math.round((musicVolume * MAX_MUSIC_LEVEL) / MAX_MUSIC_VOLUME), 0, MAX_MUSIC_LEVEL);
  if (level === musicLevel) return;
  musicLevel = level;
  notifyLiveStream();
}

/** Pauses the live stream while another sound is tried out. Returns a function that resumes it. */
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

export const isPovLivePlaying = (): boolean => isLivePlaying;

/** Call when the live stream starts or stops playing. Notifies the page's other sounds, which are muted meanwhile. */
export function setPovLivePlaying(playing: boolean): void {
  if (playing === isLivePlaying) return;
  isLivePlaying = playing;
  for (const subscriber of subscribers) subscriber(playing);
}

/**
 * Calls `callback` after each change, but not at once on subscribing. Returns a function that ends the subscription.
 */
export function onPovLivePlaying(callback: (playing: boolean) => void): () => void {
  subscribers.add(callback);
  return () => subscribers.delete(callback);
}
