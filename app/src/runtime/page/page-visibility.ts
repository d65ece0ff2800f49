import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { deviceClock } from './device-clock';

/** What the browser and the app say when somebody looks away or back. Each may come alone, first, or twice. */
const VISIBILITY_EVENTS = ['visibilitychange', 'airport-app-visibility'] as const;

type VisibilityRuntime = Pick<Partial<AirportAppRuntime>, 'native' | 'foreground'>;

/** Somebody looks: the page is shown, and the app is in front. */
export const isPageVisible = (page: Document = document): boolean =>
  !page.hidden && currentRuntime()?.foreground !== false;

/** Whether the page may work on: a hidden browser tab does, the hidden app rests. */
export function isAppForeground({
  document = globalThis.document,
  runtime = currentRuntime(),
}: {
  document?: Document;
  runtime?: VisibilityRuntime;
} = {}): boolean {
  if (runtime?.native !== true) return true;
  return !document.hidden && runtime.foreground !== false;
}

/**
 * Calls back once for each look away and each look back, however many events tell of it. `awayS` is how long nobody
 * looked: by the calendar, as steady clocks stand still while a phone sleeps.
 */
export function onVisibilityChange(
  listener: (seen: boolean, awayS: number) => void,
  signal?: AbortSignal,
  page: Document = document,
): void {
  let isVisible = isPageVisible(page);
  let hiddenAt = deviceClock.now();
  function check(): void {
    if (isPageVisible(page) === isVisible) return;
    isVisible = !isVisible;
    if (!isVisible) hiddenAt = deviceClock.now();
    listener(isVisible, isVisible ? Math.max(0, deviceClock.now() - hiddenAt) / 1000 : 0);
  }
  for (const type of VISIBILITY_EVENTS) page.addEventListener(type, check, signal && { signal });
}

export type ForegroundInterval = { dispose(): void; readonly active: boolean };

export type ForegroundIntervalOptions = {
  document?: Document;
  runtime?: () => VisibilityRuntime | undefined;
  events?: EventTarget;
  schedule?: (callback: () => void, periodMs: number) => unknown;
  cancel?: (timer: never) => void;
};

/**
 * A repeating timer that rests while the page may not work. The first call comes one full period after the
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
    for (const type of VISIBILITY_EVENTS) document.removeEventListener(type, sync);
    events.removeEventListener('pagehide', dispose);
  }

  for (const type of VISIBILITY_EVENTS) document.addEventListener(type, sync);
  events.addEventListener('pagehide', dispose);
  sync();

  return {
    dispose,
    get active() {
      return timer !== undefined;
    },
  };
}
