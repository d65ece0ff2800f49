/**
 * Where the live sound of the scene's point of view is heard from, how loud the surroundings are there, and whether it
 * plays. One state a page: the other sounds steer it and give way to it.
 */

export type PovController = {
  /** Scope or level changed: read them again. */
  changed(): void;
  /** Pauses for a preview; the answer resumes. */
  preview(): () => void;
};

const AIRPORT_SCOPE = 'airport';
const TOP_LEVEL = 4;
const FULL_AMBIENCE = 0.22;

let scope = AIRPORT_SCOPE;
let scopeOwner: object | undefined;
let level = 0;
let livePlaying = false;
let controller: PovController | undefined;
const subscribers = new Set<(playing: boolean) => void>();

export const povScope = (): string => scope;
export const povLevel = (): number => level;

/** `owner` is an empty record of the caller's own; only with it can he give the scope back. */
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

/** `ambience` is the volume of the terminal's ambience, 0 to 0.22. */
export function setPovLevel(ambience: number): void {
  const next = Math.min(TOP_LEVEL, Math.max(0, Math.round((ambience * TOP_LEVEL) / FULL_AMBIENCE)));
  if (next === level) return;
  level = next;
  controller?.changed();
}

export const previewPausePov = (): (() => void) => controller?.preview() ?? (() => undefined);

/** The live audio that was created last; the answer takes it out again. */
export function setPovController(next: PovController): () => void {
  controller = next;
  return () => {
    if (controller === next) controller = undefined;
  };
}

export const isPovLivePlaying = (): boolean => livePlaying;

export function setPovLivePlaying(playing: boolean): void {
  if (playing === livePlaying) return;
  livePlaying = playing;
  for (const subscriber of subscribers) subscriber(playing);
}

/** Calls back on each change, not at once. */
export function onPovLivePlaying(callback: (playing: boolean) => void): () => void {
  subscribers.add(callback);
  return () => subscribers.delete(callback);
}
