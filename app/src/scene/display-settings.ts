// Not built yet: the display mode that the user chose. Nothing is kept or changed.

export type DisplayMode = 'auto' | 'quality';
export type DisplayState = { mode: DisplayMode; persistent: boolean };
export type DisplaySettings = DisplayState & {
  setMode(mode: string): boolean;
  subscribe(listener: (state: DisplayState) => void): () => void;
  dispose(): void;
};

const settings: DisplaySettings = {
  mode: 'auto',
  persistent: false,
  setMode: () => false,
  subscribe(listener) {
    listener(settings);
    return () => {};
  },
  dispose() {},
};

export const getDisplaySettings = (): DisplaySettings => settings;
