/*
 * Test doubles for sound playback: a scriptable audio element, a mocked native player, fresh
 * settings and helpers for page visibility, fake time and text. The doubles deliver events only
 * when a test triggers them or lets its timers run.
 */
import { vi } from 'vitest';
import { createSoundSettings } from '../runtime/settings/sound-settings-store';

/** An audio element that the test controls. As in a browser, events fire after the call has returned. */
export function createFakeAudio() {
  const audio = document.createElement('audio');
  const state = { paused: true, currentTime: 0, duration: 100, readyState: 4, seeking: false, ended: false };
  const behaviour = { playError: undefined as string | undefined };
  const dispatch = (type: string) => audio.dispatchEvent(new Event(type));
  // Own properties hide the element's read-only ones, and writable lets the methods below change
  // them.
  for (const [name, value] of Object.entries(state)) Object.defineProperty(audio, name, { value, writable: true });
  Object.assign(audio, {
    load() {},
    canPlayType: () => '',
    async play() {
      // Rejects before paused changes, so a refused play() leaves the element paused and fires
      // nothing.
      if (behaviour.playError) throw new DOMException('refused', behaviour.playError);
      Object.assign(audio, { paused: false });
      setTimeout(() => dispatch('playing'));
    },
    pause() {
      // An element that is already paused fires no second event.
      if (!audio.paused) setTimeout(() => dispatch('pause'));
      Object.assign(audio, { paused: true });
    },
  });
  function advance(seconds: number): void {
    audio.currentTime += seconds;
    dispatch('timeupdate');
  }
  return { audio, behaviour, advance };
}

/** A native player plugin whose methods are mocks. */
export function createFakePlugin() {
  // Does nothing until addListener replaces it, so an early event is simply lost.
  let listener = (_event: object) => {};
  const mock = () => vi.fn(async (_options: Record<string, unknown>): Promise<unknown> => undefined);
  const plugin = {
    ...{ play: mock(), pause: mock(), stop: mock(), next: mock(), previous: mock(), configure: mock(), status: mock() },
    async addListener(_name: string, added: typeof listener) {
      listener = added;
      return { async remove() {} };
    },
  };
  /** Adds the options of the last play() call, because owner and URL must match. */
  const emitPlayback = (event: object) => listener({ ...plugin.play.mock.lastCall?.[0], ...event });
  return { plugin, emitPlayback };
}

export function freshSettings() {
  localStorage.clear();
  return createSoundSettings({ events: new EventTarget() });
}

export function setHidden(hidden: boolean): void {
  // Configurable, because each further call defines the property anew.
  Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
}

/**
 * Needs fake timers. The async variant also lets pending promises continue between timers, so a
 * whole start can finish within 1 ms.
 */
export const passTime = (ms = 1) => vi.advanceTimersByTimeAsync(ms);
export const textOf = (id: string) => document.getElementById(id)!.textContent;
