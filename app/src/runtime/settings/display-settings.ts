import { deviceStorage, writeStored } from './storage';

export type DisplayMode = 'auto' | 'quality';

/** The display modes that the settings offer. */
export const DISPLAY_MODES = Object.freeze({
  auto: Object.freeze({ label: '自動', description: '依裝置狀態調整畫面品質與場景細節。' }),
  quality: Object.freeze({ label: '高畫質', description: '以高解析度呈現機場場景。' }),
} satisfies Record<DisplayMode, { label: string; description: string }>);

export type DisplayState = { mode: DisplayMode; persistent: boolean };
export type DisplaySettings = Readonly<DisplayState> & {
  /** Answers whether the mode was accepted. It holds for the page even when it could not be kept. */
  setMode(mode: string): boolean;
  /** Calls the listener at once and after every change; the result ends that. */
  subscribe(listener: (state: DisplayState) => void): () => void;
  dispose(): void;
};

const STORAGE_KEY = 'airport-display-settings-v1';
const VERSION = 2;

export type DisplaySettingsOptions = { storage?: Storage; events?: EventTarget };

/** One choice for the device, shared by all airports and pages. */
export function createDisplaySettingsStore({
  storage = deviceStorage(),
  events = window,
}: DisplaySettingsOptions = {}): DisplaySettings {
  const listeners = new Set<(state: DisplayState) => void>();
  let mode: DisplayMode = 'auto';
  let persistent = loadMode();

  function loadMode(): boolean {
    if (!storage) return false;
    try {
      const text = storage.getItem(STORAGE_KEY);
      if (text === null) return true;
      const stored = parseMode(text);
      mode = stored ?? 'auto';
      return stored !== undefined || saveMode();
    } catch {
      return false; // the page says that the choice cannot be kept
    }
  }

  function saveMode(): boolean {
    return storage !== undefined && writeStored(STORAGE_KEY, JSON.stringify({ version: VERSION, mode }), storage);
  }

  function notifyListeners(): void {
    for (const listener of listeners) listener({ mode, persistent });
  }

  function onStorage(event: Event): void {
    const { key, newValue, storageArea } = event as StorageEvent;
    const isOurKey = key === STORAGE_KEY || key === null; // no key: everything was cleared
    if (!isOurKey || (storageArea && storageArea !== storage)) return;
    mode = (newValue && parseMode(newValue)) || 'auto';
    notifyListeners();
  }
  events.addEventListener('storage', onStorage);

  return {
    get mode() {
      return mode;
    },
    get persistent() {
      return persistent;
    },
    setMode(requested) {
      const next = requested === 'saver' ? 'auto' : requested; // older versions offered it
      if (!isMode(next)) return false;
      mode = next;
      persistent = saveMode();
      notifyListeners();
      return true;
    },
    subscribe(listener) {
      listeners.add(listener);
      listener({ mode, persistent });
      return () => listeners.delete(listener);
    },
    dispose() {
      events.removeEventListener('storage', onStorage);
      listeners.clear();
    },
  };
}

let pageSettings: DisplaySettings | undefined;

/** The page's one store. */
export const getDisplaySettings = (): DisplaySettings => (pageSettings ??= createDisplaySettingsStore());

const isMode = (value: unknown): value is DisplayMode =>
  typeof value === 'string' && Object.hasOwn(DISPLAY_MODES, value);

function parseMode(text: string): DisplayMode | undefined {
  try {
    const { version, mode } = (JSON.parse(text) ?? {}) as Record<string, unknown>;
    return version === VERSION && isMode(mode) ? mode : undefined;
  } catch {
    return undefined; // not written by this app: the caller puts a good record in its place
  }
}
