import { vi } from 'vitest';
import { createSoundSettings } from '../runtime/settings/sound-settings-store';

/** A silent audio element that the test controls. As in a browser, its events fire after the call has returned. */
export function scriptedAudio() {
  const audio = document.createElement('audio');
  const facts = { paused: true, currentTime: 0, duration: 100, readyState: 4, seeking: false, ended: false };
  const script = { refusal: undefined as string | undefined };
  const tell = (type: string) => audio.dispatchEvent(new Event(type));
  for (const [name, value] of Object.entries(facts)) Object.defineProperty(audio, name, { value, writable: true });
  Object.assign(audio, {
    load() {},
    canPlayType: () => '',
    async play() {
      if (script.refusal) throw new DOMException('refused', script.refusal);
      Object.assign(audio, { paused: false });
      setTimeout(() => tell('playing'));
    },
    pause() {
      if (!audio.paused) setTimeout(() => tell('pause'));
      Object.assign(audio, { paused: true });
    },
  });
  function advance(seconds: number): void {
    audio.currentTime += seconds;
    tell('timeupdate');
  }
  return { audio, script, advance };
}

/** A native player plugin whose methods are mocks. */
export function scriptedPlugin() {
  let listener = (_event: object) => {};
  const call = () => vi.fn(async (_options: Record<string, unknown>): Promise<unknown> => undefined);
  const plugin = {
    ...{ play: call(), pause: call(), stop: call(), next: call(), previous: call(), configure: call(), status: call() },
    async addListener(_name: string, added: typeof listener) {
      listener = added;
      return { async remove() {} };
    },
  };
  /** Sends a playback event. It contains the options of the last play() call, because the owner must match. */
  const report = (event: object) => listener({ ...plugin.play.mock.lastCall?.[0], ...event });
  return { plugin, report };
}

export function freshSettings() {
  localStorage.clear();
  return createSoundSettings({ events: new EventTarget() });
}

export function setHidden(hidden: boolean): void {
  Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
}

export const pass = (ms = 1) => vi.advanceTimersByTimeAsync(ms);
export const textOf = (id: string) => document.getElementById(id)!.textContent;
