import { asRecord } from '../../core/readers';
import { isStorageReadable, localStorageIfAvailable, readStored, writeStored } from './storage';

export type DisplayMode = 'auto' | 'quality';

/** Available display modes, with their names and descriptions for the user. */
export const DISPLAY_MODES = Object.freeze({
  auto: Object.freeze({ label: '自動', description: '依裝置狀態調整畫面品質與場景細節。' }),
  quality: Object.freeze({ label: '高畫質', description: '以高解析度呈現機場場景。' }),
} satisfies Record<DisplayMode, { label: string; description: string }>);

export type DisplayState = { mode: DisplayMode; persistent: boolean };
export type DisplaySettings = Readonly<DisplayState> & {
  /** Returns whether the mode is valid. It applies to this page even if it cannot be stored. */
  setMode(mode: string): boolean;
  /** Calls the listener immediately and after every change. Returns a function that unsubscribes. */
  subscribe(listener: (state: DisplayState) => void): () => void;
  dispose(): void;
};

const STORAGE_KEY = 'airport-display-settings-v1';
const VERSION = 2;

export type DisplaySettingsOptions = { storage?: Storage; events?: EventTarget };

/** Stores the display mode, which all pages of the device share. */
export function createDisplaySettingsStore({
  storage = localStorageIfAvailable(),
  events = window,
}: DisplaySettingsOptions = {}): DisplaySettings {
  const listeners = new Set<(state: DisplayState) => void>();
  let mode: DisplayMode = 'auto';
  /** Whether the storage works. Otherwise the settings dialog says that choices are not stored. */
  let persistent = storage !== undefined && isStorageReadable(storage);
  loadMode();

  /** Loads the stored mode. Replaces an invalid record by a valid one. */
  function loadMode(): void {
    const text = persistent ? readStored(STORAGE_KEY, storage) : null;
    if (text === null) return;
    const storedMode = parseMode(text);
    const isRecordValid = storedMode !== undefined;
    if (isRecordValid) mode = storedMode;
    else saveMode();
  }

  function saveMode(): void {
    const record = JSON.stringify({ version: VERSION, mode });
    persistent = storage !== undefined && writeStored(STORAGE_KEY, record, storage);
  }

  function notifyListeners(): void {
    for (const listener of listeners) listener({ mode, persistent });
  }

  function onStorage(event: Event): void {
    const { key, newValue, storageArea } = event as StorageEvent;
    const isOurKey = key === STORAGE_KEY || key === null; // null after localStorage.clear()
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
      const next = requested === 'saver' ? 'auto' : requested; // a mode of older versions
      if (!isMode(next)) return false;
      mode = next;
      saveMode();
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

/** Returns the page's shared store, created on first use. */
export const getDisplaySettings = (): DisplaySettings => (pageSettings ??= createDisplaySettingsStore());

const isMode = (value: unknown): value is DisplayMode =>
  typeof value === 'string' && Object.hasOwn(DISPLAY_MODES, value);

function parseMode(text: string): DisplayMode | undefined {
  try {
    const { version, mode } = asRecord(JSON.parse(text));
    return version === VERSION && isMode(mode) ? mode : undefined;
  } catch {
    return undefined; // invalid JSON, which the caller replaces by a valid record
  }
}
