// Not built yet: the user's sound switches. Nothing is kept or changed.

export type SoundKey = 'boarding' | 'metro' | 'ambience' | 'background';

export type SoundState = Record<SoundKey, boolean> & {
  persistent: boolean;
  metroBlocked: boolean;
  ambienceBlocked: boolean;
  ambiencePaused: boolean;
};

export type SoundSettings = {
  readonly state: SoundState;
  set(key: string, value: unknown): boolean;
  subscribe(listener: (state: SoundState) => void): () => void;
};

const state: SoundState = {
  boarding: true,
  metro: true,
  ambience: true,
  background: true,
  persistent: false,
  metroBlocked: false,
  ambienceBlocked: false,
  ambiencePaused: false,
};

const settings: SoundSettings = {
  state,
  set: () => false,
  subscribe(listener) {
    listener(state);
    return () => {};
  },
};

export const getSoundSettings = (): SoundSettings => settings;

export function applyFirstRunSoundDefaults(): void {}

export function bindSoundSettingsControls(_options: { document?: Document } = {}): { dispose(): void } | undefined {
  return undefined;
}

export function adaptSceneSoundSettings(_container: Element | null): void {}
