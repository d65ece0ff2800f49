import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { readStored, writeStored } from '../../runtime/settings/storage';

const SETTING_KEY = 'airport-home-card-sound-v1';
const GESTURE_MS = 4000; // a strip that moves later than this after a gesture moves by itself
const MAX_VOICES = 32;
const LAST_INDEX = 31;
/** A soft wooden tick; chosen by ear. Seconds on the audio clock, hertz. */
const TICK = {
  apart: 0.065,
  attack: 0.003,
  fall: 0.045,
  length: 0.05,
  from: 1100,
  to: 700,
  loud: 0.035,
  silent: 0.0001,
};

export type CardTickSoundOptions = {
  document?: Document;
  events?: EventTarget;
  storage?: Storage | (() => Storage);
  makeContext?: () => AudioContext;
  now?: () => number;
};

/** Until it ends, `voices` holds what stops it. */
function playTick(audio: AudioContext, start: number, voices: Set<() => void>): void {
  const oscillator = audio.createOscillator();
  const gain = audio.createGain();
  function stop(): void {
    if (!voices.delete(stop)) return;
    oscillator.onended = null;
    oscillator.stop();
    oscillator.disconnect();
    gain.disconnect();
  }
  oscillator.type = 'triangle';
  oscillator.frequency.setValueAtTime(TICK.from, start);
  oscillator.frequency.exponentialRampToValueAtTime(TICK.to, start + TICK.fall);
  gain.gain.setValueAtTime(TICK.silent, start);
  gain.gain.exponentialRampToValueAtTime(TICK.loud, start + TICK.attack);
  gain.gain.exponentialRampToValueAtTime(TICK.silent, start + TICK.fall);
  oscillator.connect(gain).connect(audio.destination);
  oscillator.onended = stop;
  oscillator.start(start);
  voices.add(stop);
  oscillator.stop(start + TICK.length);
}

/** One tick for each airport card that passes, while the user moves the strip, and the switch that silences them. */
export function createCardTickSound({
  document = globalThis.document,
  events = window,
  storage = () => window.localStorage,
  makeContext = () => new AudioContext(),
  now = () => performance.now(),
}: CardTickSoundOptions = {}) {
  const control = document.getElementById('home-card-sound');
  const voices = new Set<() => void>();
  const leaving = new AbortController();
  const { signal } = leaving;
  let on = currentRuntime()?.mediaEnabled !== false && readStored(SETTING_KEY, storage) !== 'false';
  let context: AudioContext | undefined;
  let armedAt = Number.NEGATIVE_INFINITY;
  let lastIndex: number | undefined;
  let nextStart = 0;

  function silence(): void {
    for (const stop of voices) stop();
    nextStart = 0;
  }

  function setOn(next: boolean): void {
    on = next;
    if (!on) silence();
    control?.setAttribute('aria-checked', String(on));
    control?.setAttribute('aria-pressed', String(on));
    if (control) control.textContent = on ? '開啟' : '關閉';
  }

  /** The user touches the strip. Browsers let a page sound only from a gesture on. */
  function arm(event: Event): void {
    if (!event.isTrusted || !on) return;
    armedAt = now();
    try {
      context ??= makeContext();
      if (context.state === 'suspended') context.resume().catch(() => undefined); // the strip works without sound
    } catch {
      // the strip works without sound
    }
  }

  /** The card with this index has come to the front. */
  function move(index: number): void {
    if (!Number.isInteger(index) || index < 0 || index > LAST_INDEX || index === lastIndex) return;
    const steps = lastIndex === undefined ? 0 : Math.abs(index - lastIndex);
    lastIndex = index;
    if (!on || !isPageVisible(document) || now() - armedAt > GESTURE_MS || context?.state !== 'running') return;
    try {
      for (let step = 0; step < steps && voices.size < MAX_VOICES; step += 1) {
        const start = Math.max(context.currentTime, nextStart);
        playTick(context, start, voices);
        nextStart = start + TICK.apart;
      }
    } catch {
      // the strip works without sound
    }
  }

  control?.addEventListener(
    'click',
    () => {
      setOn(!on);
      writeStored(SETTING_KEY, String(on), storage); // unsaved, it still holds for this page
    },
    { signal },
  );
  events.addEventListener(
    'storage',
    (event) => {
      const { key, newValue } = event as StorageEvent;
      if (key === null || key === SETTING_KEY) setOn(newValue !== 'false');
    },
    { signal },
  );
  onVisibilityChange((seen) => seen || silence(), signal, document);
  setOn(on);

  function dispose(): void {
    leaving.abort();
    silence();
    context?.close().catch(() => undefined); // it is closed already
    context = undefined;
  }

  return { arm, move, dispose };
}
