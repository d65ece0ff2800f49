import { isPageVisible, onVisibilityChange } from '../runtime/page/page-visibility';
import { readStored, writeStored } from '../runtime/settings/storage';

const SETTING_KEY = 'airport-entry-sound-v1';
const CHIME_ID = 'airport-loading-sound';
const CHIME_VOLUME = 0.4;

export type EntrySoundOptions = {
  document?: Document;
  events?: EventTarget;
  storage?: Storage | (() => Storage);
};

const isOn = (stored: string | null): boolean => stored !== 'false';

/** The home page's switch for the chime of the loading screens. */
export function bindEntrySound({
  document: page = document,
  events = window,
  storage = () => localStorage,
}: EntrySoundOptions = {}): { dispose(): void } {
  const control = page.getElementById('airport-entry-sound');
  if (!control) return { dispose() {} };
  let on = isOn(readStored(SETTING_KEY, storage));

  function show(): void {
    control!.setAttribute('aria-checked', String(on));
    control!.setAttribute('aria-pressed', String(on));
    control!.textContent = on ? '開啟' : '關閉';
  }
  function onClick(): void {
    on = !on;
    writeStored(SETTING_KEY, String(on), storage); // unsaved, it still holds for this page
    show();
  }
  function onStorage(event: Event): void {
    const { storageArea, key, newValue } = event as StorageEvent;
    if (storageArea && storageArea !== openStorage(storage)) return;
    if (key && key !== SETTING_KEY) return;
    on = isOn(newValue);
    show();
  }

  control.addEventListener('click', onClick);
  events.addEventListener('storage', onStorage);
  show();
  return {
    dispose() {
      control.removeEventListener('click', onClick);
      events.removeEventListener('storage', onStorage);
    },
  };
}

function openStorage(storage: Storage | (() => Storage)): Storage | undefined {
  try {
    return typeof storage === 'function' ? storage() : storage;
  } catch {
    return undefined;
  }
}

/** Plays the chime once, while the loading screen is up. A refused one waits for the user's first touch. */
export function playLoadingSound({
  document: page = document,
  events = window,
  storage = () => localStorage,
}: EntrySoundOptions = {}): { dispose(): void } {
  const chime = page.getElementById(CHIME_ID) as HTMLAudioElement | null;
  if (!chime) return { dispose() {} };
  const enabled = isOn(readStored(SETTING_KEY, storage));
  const gestures = new AbortController();
  const listeners = new AbortController();
  let started = false;
  let stopped = false;
  chime.volume = CHIME_VOLUME;
  chime.loop = false;

  async function play(): Promise<void> {
    if (stopped || started || !enabled || !isPageVisible(page)) return;
    try {
      await chime!.play();
      started = true;
      gestures.abort();
    } catch {
      // The browser wants a gesture first, or the page has gone: the next try may come.
    }
  }
  const isLoading = () => page.getElementById('loading') !== null;
  const onGesture = (event: Event) => {
    if (event.isTrusted && isLoading()) void play();
  };
  // A browser counts a mouse from the press on, but a finger only when it lifts.
  for (const type of ['pointerdown', 'pointerup', 'keydown']) {
    page.addEventListener(type, onGesture, { signal: gestures.signal, passive: true });
  }
  onVisibilityChange((seen) => void (seen && isLoading() && play()), listeners.signal, page);

  function stop(): void {
    if (stopped) return;
    stopped = true;
    gestures.abort();
    listeners.abort();
    chime!.pause();
    chime!.removeAttribute('src');
    chime!.load(); // releases the sound
  }
  events.addEventListener('pagehide', stop, { signal: listeners.signal });
  void play();
  return { dispose: stop };
}

if (globalThis.document?.getElementById(CHIME_ID)) playLoadingSound(); // airport pages load this module for its chime
