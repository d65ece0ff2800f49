import { localStorageIfAvailable, writeStored } from './storage';

export type SoundKey = 'boarding' | 'metro' | 'ambience' | 'background';
type SoundFlag = 'metroBlocked' | 'ambienceBlocked' | 'ambiencePaused';

export type SoundState = Record<SoundKey, boolean> & {
  /** Whether the last access to the device's storage succeeded. */
  persistent: boolean;
} & Record<SoundFlag, boolean>;

export type SoundSettings = ReturnType<typeof createSoundSettings>;
export type SoundSettingsOptions = { storage?: Storage | undefined; events?: EventTarget };
type Unsubscribe = () => void;

const STORAGE_KEYS = {
  boarding: 'airport-boarding-enabled-v1',
  metro: 'airport-metro-sound-enabled-v1',
  ambience: 'airport-ambience-enabled-v1',
  background: 'airport-background-pov-enabled-v1',
} satisfies Record<SoundKey, string>;
const SOUND_KEYS = Object.keys(STORAGE_KEYS) as SoundKey[];

const isSwitchedOn = (stored: string | null): boolean => stored !== 'false';

/** Stores the sound switches, which all pages of the device share, and tracks which sounds are blocked or paused. */
export function createSoundSettings({
  storage = localStorageIfAvailable(),
  events = window,
}: SoundSettingsOptions = {}) {
  const current: SoundState = {
    boarding: true,
    metro: true,
    ambience: true,
    background: true,
    persistent: storage !== undefined,
    metroBlocked: false,
    ambienceBlocked: false,
    ambiencePaused: false,
  };
  const listeners = new Set<(state: SoundState) => void>();
  const ambienceResumes = new Set<() => void>();
  const metroResumes = new Set<() => void>();

  try {
    for (const key of SOUND_KEYS) current[key] = isSwitchedOn(storage?.getItem(STORAGE_KEYS[key]) ?? null);
  } catch {
    current.persistent = false; // storage is blocked; sounds whose switch was not read stay on
  }

  function notifyListeners(): void {
    for (const listener of listeners) listener({ ...current });
  }

  function onStorage(event: Event): void {
    const { storageArea, key: storageKey, newValue } = event as StorageEvent;
    if (storageArea && storageArea !== storage) return;
    const wasStorageCleared = !storageKey;
    const changedSounds = SOUND_KEYS.filter((key) => wasStorageCleared || STORAGE_KEYS[key] === storageKey);
    if (changedSounds.length === 0) return;
    const isOn = wasStorageCleared || isSwitchedOn(newValue); // Sounds without a stored choice are on.
    for (const key of changedSounds) current[key] = isOn;
    notifyListeners();
  }

  function createSubscribeFunction<Callback>(callbacks: Set<Callback>): (callback: Callback) => Unsubscribe {
    return (callback) => {
      callbacks.add(callback);
      return () => callbacks.delete(callback);
    };
  }
  function createFlagSetter(flag: SoundFlag): (value: boolean) => void {
    return (value) => {
      if (current[flag] === value) return;
      current[flag] = value;
      notifyListeners();
    };
  }
  function createNotifier(handlers: Set<() => void>): () => void {
    return () => {
      for (const handler of handlers) handler();
    };
  }

  events.addEventListener('storage', onStorage);

  return {
    get state(): SoundState {
      return { ...current };
    },
    /** Returns false, without a change, for an unknown key or a value that is not boolean. */
    set(key: string, value: unknown): boolean {
      if (!Object.hasOwn(STORAGE_KEYS, key) || typeof value !== 'boolean') return false;
      current[key as SoundKey] = value;
      current.persistent = storage !== undefined && writeStored(STORAGE_KEYS[key as SoundKey], String(value), storage);
      notifyListeners();
      return true;
    },
    subscribe(listener: (state: SoundState) => void): Unsubscribe {
      listeners.add(listener);
      listener({ ...current });
      return () => listeners.delete(listener);
    },
    /** The handler runs during the user's click. It must start the sound at once, otherwise browsers block it. */
    onAmbienceResume: createSubscribeFunction(ambienceResumes),
    resumeAmbience: createNotifier(ambienceResumes),
    reportAmbienceBlocked: createFlagSetter('ambienceBlocked'),
    reportAmbiencePaused: createFlagSetter('ambiencePaused'),
    onMetroResume: createSubscribeFunction(metroResumes),
    resumeMetro: createNotifier(metroResumes),
    reportMetroBlocked: createFlagSetter('metroBlocked'),
    dispose(): void {
      events.removeEventListener('storage', onStorage);
      for (const callbacks of [listeners, ambienceResumes, metroResumes]) callbacks.clear();
    },
  };
}

let pageSettings: SoundSettings | undefined;

/** Returns the page's shared settings, created on first use. */
export function getSoundSettings(): SoundSettings {
  pageSettings ??= createSoundSettings();
  return pageSettings;
}
