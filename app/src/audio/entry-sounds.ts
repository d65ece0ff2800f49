import { isPageVisible, onVisibilityChange } from '../runtime/page/page-visibility';
import { localStorageIfAvailable, readStored, writeStored } from '../runtime/settings/storage';

const SETTING_KEY = 'airport-entry-sound-v1';
const CHIME_ID = 'airport-loading-sound';
const CHIME_VOLUME = 0.4;

export type EntrySoundOptions = {
  document?: Document;
  events?: EventTarget;
  storage?: Storage | undefined;
};

const isSwitchedOn = (stored: string | null): boolean => stored !== 'false';

/** Binds the switch for the chime that airport pages play while they load. */
export function bindEntrySound({
  document: page = document,
  events = window,
  storage = localStorageIfAvailable(),
}: EntrySoundOptions = {}): { dispose(): void } {
  const button = page.getElementById('airport-entry-sound');
  if (!button) return { dispose() {} };
  let isEnabled = isSwitchedOn(readStored(SETTING_KEY, storage));

  function updateButton(): void {
    button!.setAttribute('aria-checked', String(isEnabled));
    button!.setAttribute('aria-pressed', String(isEnabled));
    button!.textContent = isEnabled ? '開啟' : '關閉';
  }
  function onClick(): void {
    isEnabled = !isEnabled;
    writeStored(SETTING_KEY, String(isEnabled), storage); // if this fails, the choice still applies to this page
    updateButton();
  }
  function onStorage(event: Event): void {
    const { storageArea, key, newValue } = event as StorageEvent;
    if (storageArea && storageArea !== storage) return;
    if (key && key !== SETTING_KEY) return;
    isEnabled = isSwitchedOn(newValue);
    updateButton();
  }

  button.addEventListener('click', onClick);
  events.addEventListener('storage', onStorage);
  updateButton();
  return {
    dispose() {
      button.removeEventListener('click', onClick);
      events.removeEventListener('storage', onStorage);
    },
  };
}

/** Plays the chime once while the page loads. If autoplay is blocked, tries again at each gesture. */
export function playLoadingSound({
  document: page = document,
  events = window,
  storage = localStorageIfAvailable(),
}: EntrySoundOptions = {}): { dispose(): void } {
  const chime = page.getElementById(CHIME_ID) as HTMLAudioElement | null;
  if (!chime) return { dispose() {} };
  const isEnabled = isSwitchedOn(readStored(SETTING_KEY, storage));
  const gestureListeners = new AbortController();
  const listeners = new AbortController();
  let hasPlayed = false;
  let isStopped = false;
  chime.volume = CHIME_VOLUME;
  chime.loop = false;

  async function tryToPlay(): Promise<void> {
    if (isStopped || hasPlayed || !isEnabled || !isPageVisible(page)) return;
    try {
      await chime!.play();
      hasPlayed = true;
      gestureListeners.abort();
    } catch {
      // Autoplay is blocked before the first gesture: the listeners below try again.
    }
  }
  function playIfLoading(): void {
    const isLoading = page.getElementById('loading') !== null;
    if (isLoading) void tryToPlay();
  }
  function onGesture(event: Event): void {
    if (event.isTrusted) playIfLoading();
  }
  // Browsers allow sound at pointerdown for a mouse, but only at pointerup for a finger.
  for (const type of ['pointerdown', 'pointerup', 'keydown']) {
    page.addEventListener(type, onGesture, { signal: gestureListeners.signal, passive: true });
  }
  onVisibilityChange(playIfLoading, listeners.signal, page);

  function stop(): void {
    if (isStopped) return;
    isStopped = true;
    gestureListeners.abort();
    listeners.abort();
    chime!.pause();
    chime!.removeAttribute('src');
    chime!.load(); // without a src, this frees the loaded sound
  }
  events.addEventListener('pagehide', stop, { signal: listeners.signal });
  void tryToPlay();
  return { dispose: stop };
}

// Airport pages import this module only for the chime, so it starts at once. Pages without its element stay silent.
if (globalThis.document?.getElementById(CHIME_ID)) playLoadingSound();
