import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { readStored, writeStored } from '../../runtime/settings/storage';

const SETTING_KEY = 'airport-home-card-sound-v1';
/** If the last input is longer ago, the strip of airport cards has not been moved by the user, and makes no sound. */
const MAX_INPUT_AGE_MS = 4000;
const MAX_TICKS = 32;
const MAX_CARD_INDEX = 31;
/** Pitch and volume of a soft wooden tick, chosen by ear. */
const TICK = {
  intervalS: 0.065,
  attackS: 0.003,
  decayS: 0.045,
  durationS: 0.05,
  startHz: 1100,
  endHz: 700,
  peakGain: 0.035,
  minGain: 0.0001,
};

export type CardTickSoundOptions = {
  document?: Document;
  events?: EventTarget;
  storage?: Storage | (() => Storage);
  makeContext?: () => AudioContext;
  now?: () => number;
};

/** Plays one tick. Until it ends, `activeTickStops` contains the function that stops it. */
function playTick(audio: AudioContext, start: number, activeTickStops: Set<() => void>): void {
  const oscillator = audio.createOscillator();
  const gain = audio.createGain();
  function stopTick(): void {
    const wasActive = activeTickStops.delete(stopTick);
    if (!wasActive) return;
    oscillator.onended = null;
    oscillator.stop();
    oscillator.disconnect();
    gain.disconnect();
  }
  oscillator.type = 'triangle';
  oscillator.frequency.setValueAtTime(TICK.startHz, start);
  oscillator.frequency.exponentialRampToValueAtTime(TICK.endHz, start + TICK.decayS);
  gain.gain.setValueAtTime(TICK.minGain, start);
  gain.gain.exponentialRampToValueAtTime(TICK.peakGain, start + TICK.attackS);
  gain.gain.exponentialRampToValueAtTime(TICK.minGain, start + TICK.decayS);
  oscillator.connect(gain).connect(audio.destination);
  oscillator.onended = stopTick;
  oscillator.start(start);
  activeTickStops.add(stopTick);
  oscillator.stop(start + TICK.durationS);
}

/** Plays a tick for each airport card that the user scrolls past, and binds the switch for this sound. */
export function createCardTickSound({
  document = globalThis.document,
  events = window,
  storage = () => window.localStorage,
  makeContext = () => new AudioContext(),
  now = () => performance.now(),
}: CardTickSoundOptions = {}) {
  const switchButton = document.getElementById('home-card-sound');
  const activeTickStops = new Set<() => void>();
  const listeners = new AbortController();
  const { signal } = listeners;
  let isSoundOn = currentRuntime()?.mediaEnabled !== false && readStored(SETTING_KEY, storage) !== 'false';
  let context: AudioContext | undefined;
  let lastInputAt = Number.NEGATIVE_INFINITY;
  let lastIndex: number | undefined;
  let nextStart = 0;

  function stopTicks(): void {
    for (const stopTick of activeTickStops) stopTick();
    nextStart = 0;
  }

  function setSoundOn(next: boolean): void {
    isSoundOn = next;
    if (!isSoundOn) stopTicks();
    switchButton?.setAttribute('aria-checked', String(isSoundOn));
    switchButton?.setAttribute('aria-pressed', String(isSoundOn));
    if (switchButton) switchButton.textContent = isSoundOn ? '開啟' : '關閉';
  }

  /**
   * Call this for each pointer, wheel or key event on the strip of cards, because browsers allow sound only after the
   * user has interacted with the page.
   */
  function resumeAudioOnInput(event: Event): void {
    if (!event.isTrusted || !isSoundOn) return;
    lastInputAt = now();
    try {
      context ??= makeContext();
      if (context.state === 'suspended') context.resume().catch(() => undefined); // if this fails, the cards stay silent
    } catch {
      // the device has no sound, so the cards stay silent
    }
  }

  /** Call this when the card with this index becomes the current one. */
  function playTicksForPassedCards(index: number): void {
    if (!Number.isInteger(index) || index < 0 || index > MAX_CARD_INDEX || index === lastIndex) return;
    const passedCardCount = lastIndex === undefined ? 0 : Math.abs(index - lastIndex);
    lastIndex = index;
    const isMovedByUser = now() - lastInputAt <= MAX_INPUT_AGE_MS;
    if (!isSoundOn || !isPageVisible(document) || !isMovedByUser || context?.state !== 'running') return;
    try {
      for (let i = 0; i < passedCardCount && activeTickStops.size < MAX_TICKS; i += 1) {
        const start = Math.max(context.currentTime, nextStart);
        playTick(context, start, activeTickStops);
        nextStart = start + TICK.intervalS;
      }
    } catch {
      // the tick could not be played, so the cards stay silent
    }
  }

  switchButton?.addEventListener(
    'click',
    () => {
      setSoundOn(!isSoundOn);
      writeStored(SETTING_KEY, String(isSoundOn), storage); // if this fails, the setting lasts as long as the page
    },
    { signal },
  );
  events.addEventListener(
    'storage',
    (event) => {
      const { key, newValue } = event as StorageEvent;
      if (key === null || key === SETTING_KEY) setSoundOn(newValue !== 'false');
    },
    { signal },
  );
  const stopIfHidden = (isVisible: boolean) => {
    if (!isVisible) stopTicks();
  };
  onVisibilityChange(stopIfHidden, signal, document);
  setSoundOn(isSoundOn);

  function dispose(): void {
    listeners.abort();
    stopTicks();
    context?.close().catch(() => undefined); // already closed
    context = undefined;
  }

  return { arm: resumeAudioOnInput, move: playTicksForPassedCards, dispose };
}
