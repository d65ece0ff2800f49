import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { nativeApp } from './native-bridge';

type ForegroundRuntime = Pick<Partial<AirportAppRuntime>, 'native' | 'foreground'>;

/** Whether the user can see the page. Outside the app a page always counts as seen. */
export function isAppForeground({
  document = globalThis.document,
  runtime = currentRuntime(),
}: {
  document?: Document;
  runtime?: ForegroundRuntime;
} = {}): boolean {
  if (runtime?.native !== true) return true;
  return !document.hidden && runtime.foreground !== false;
}

export type ForegroundInterval = { dispose(): void; readonly active: boolean };

export type ForegroundIntervalOptions = {
  document?: Document;
  runtime?: () => ForegroundRuntime | undefined;
  events?: EventTarget;
  schedule?: (callback: () => void, periodMs: number) => unknown;
  cancel?: (timer: never) => void;
};

/**
 * A repeating timer that rests while nobody looks. The first call comes one full period after the
 * start and after each return, so whoever needs data at once asks for it himself.
 */
export function createForegroundInterval(
  callback: () => void,
  periodMs: number,
  {
    document = globalThis.document,
    runtime = currentRuntime,
    events = window,
    schedule = setInterval,
    cancel = clearInterval,
  }: ForegroundIntervalOptions = {},
): ForegroundInterval {
  let timer: { id: unknown } | undefined;
  let disposed = false;
  const inForeground = () => isAppForeground({ document, runtime: runtime() });

  function stop(): void {
    if (timer) cancel(timer.id as never);
    timer = undefined;
  }

  function sync(): void {
    if (disposed) return;
    if (!inForeground()) stop();
    else timer ??= { id: schedule(tick, periodMs) };
  }

  function tick(): void {
    if (disposed) return;
    if (inForeground()) callback();
    else sync(); // the app left a moment ago and its event is still under way
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    stop();
    document.removeEventListener('visibilitychange', sync);
    document.removeEventListener('airport-app-visibility', sync);
    events.removeEventListener('pagehide', dispose);
  }

  document.addEventListener('visibilitychange', sync);
  document.addEventListener('airport-app-visibility', sync);
  events.addEventListener('pagehide', dispose);
  sync();

  return {
    dispose,
    get active() {
      return timer !== undefined;
    },
  };
}

let tracking = false;

/** Keeps the runtime's `foreground` in step with the native app and tells the page of each change. */
export function trackAppForeground(): void {
  if (tracking) return;
  tracking = true;

  const registration = nativeApp.addListener('appStateChange', ({ isActive }) => {
    const runtime = currentRuntime();
    if (runtime) runtime.foreground = isActive;
    document.dispatchEvent(new Event('airport-app-visibility'));
    if (!isActive) document.querySelector<HTMLAudioElement>('audio#airport-loading-sound')?.pause();
  });
  // A page that leaves before the registration is through removes the listener as soon as it exists.
  const remove = () => registration.then((handle) => handle.remove()).catch(() => undefined);
  registration.catch((cause) => console.warn('App state is not available', cause));
  window.addEventListener('pagehide', remove, { once: true });
}
