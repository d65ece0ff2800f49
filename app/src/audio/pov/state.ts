/**
 * Shared state of the live stream. The server mixes the stream for one point of view (POV) in the scene: its `listeningPlace` is
 * the whole airport, a station or a train, its `musicLevel` the loudness of the terminal's music. While it plays, the page's
 * other sounds are muted.
 */

export type LiveStreamControls = {
  /** Called after each change of the scope or the level. */
  changed(): void;
  /** Pauses the stream while another sound is tried out. Returns a function that resumes it. */
  preview(): () => void;
};

const WHOLE_AIRPORT = 'airport';
const MAX_MUSIC_LEVEL = 4;
const MAX_MUSIC_VOLUME = 0.22;

let listeningPlace = WHOLE_AIRPORT;
let placeOwner: object | undefined;
let musicLevel = 0;
let isLivePlaying = false;
let liveStream: LiveStreamControls | undefined;
const subscribers = new Set<(playing: boolean) => void>();

export const getListeningPlace = (): string => listeningPlace;
export const getMusicLevel = (): number => musicLevel;

/** `owner` identifies the caller: only the same object can release the scope. */
export function setPovScope(next: string, owner: object): void {
  if (next === listeningPlace && owner === placeOwner) return;
  listeningPlace = next;
  placeOwner = owner;
  liveStream?.changed();
}

export function releasePovScope(owner: object): void {
  if (owner !== placeOwner) return;
  listeningPlace = WHOLE_AIRPORT;
  placeOwner = undefined;
  liveStream?.changed();
}

/** `ambience` is the volume of the terminal's music, 0 to 0.22. */
export function setPovLevel(ambience: number): void {
  const next = Math.min(MAX_MUSIC_LEVEL, Math.max(0, Math.round((ambience * MAX_MUSIC_LEVEL) / MAX_MUSIC_VOLUME)));
  if (next === musicLevel) return;
  musicLevel = next;
  liveStream?.changed();
}

export const previewPausePov = (): (() => void) => liveStream?.preview() ?? (() => undefined);

/** Replaces the current controller. Returns a function that removes it again. */
export function setLiveStreamControls(next: LiveStreamControls): () => void {
  liveStream = next;
  return () => {
    if (liveStream === next) liveStream = undefined;
  };
}

export const isPovLivePlaying = (): boolean => isLivePlaying;

export function setPovLivePlaying(playing: boolean): void {
  if (playing === isLivePlaying) return;
  isLivePlaying = playing;
  for (const subscriber of subscribers) subscriber(playing);
}

/** Calls back after each change, but not with the current value. */
export function onPovLivePlaying(callback: (playing: boolean) => void): () => void {
  subscribers.add(callback);
  return () => subscribers.delete(callback);
}
