/**
 * Shared state of the live stream. The server mixes the stream for one point of view (POV) in the scene: its `scope` is
 * the whole airport, a station or a train, its `level` the loudness of the terminal's music. While it plays, the page's
 * other sounds are muted.
 */

export type PovController = {
  /** Called after each change of the scope or the level. */
  changed(): void;
  /** Pauses the stream while another sound is tried out. Returns a function that resumes it. */
  preview(): () => void;
};

const AIRPORT_SCOPE = 'airport';
const MAX_LEVEL = 4;
const MAX_AMBIENCE = 0.22;

let scope = AIRPORT_SCOPE;
let scopeOwner: object | undefined;
let level = 0;
let isLivePlaying = false;
let controller: PovController | undefined;
const subscribers = new Set<(playing: boolean) => void>();

export const povScope = (): string => scope;
export const povLevel = (): number => level;

/** `owner` identifies the caller: only the same object can release the scope. */
export function setPovScope(next: string, owner: object): void {
  if (next === scope && owner === scopeOwner) return;
  scope = next;
  scopeOwner = owner;
  controller?.changed();
}

export function releasePovScope(owner: object): void {
  if (owner !== scopeOwner) return;
  scope = AIRPORT_SCOPE;
  scopeOwner = undefined;
  controller?.changed();
}

/** `ambience` is the volume of the terminal's music, 0 to 0.22. */
export function setPovLevel(ambience: number): void {
  const next = Math.min(MAX_LEVEL, Math.max(0, Math.round((ambience * MAX_LEVEL) / MAX_AMBIENCE)));
  if (next === level) return;
  level = next;
  controller?.changed();
}

export const previewPausePov = (): (() => void) => controller?.preview() ?? (() => undefined);

/** Replaces the current controller. Returns a function that removes it again. */
export function setPovController(next: PovController): () => void {
  controller = next;
  return () => {
    if (controller === next) controller = undefined;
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
