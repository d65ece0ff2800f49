import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { deviceClock } from './device-clock';

/**
 * Events of the browser and of the native app. When the page is hidden or shown, one or both of them arrive, in any
 * order.
 */
const VISIBILITY_EVENTS = ['visibilitychange', 'airport-app-visibility'] as const;

type VisibilityRuntime = Pick<Partial<AirportAppRuntime>, 'native' | 'foreground'>;

/** Whether the browser shows the page and the app is in the foreground. */
export const isPageVisible = (
  page: Document = document,
  runtime: VisibilityRuntime | undefined = currentRuntime(),
): boolean => !page.hidden && runtime?.foreground !== false;

/** In the native app, the same as `isPageVisible`. Always true on the website, where hidden tabs go on working. */
export function isAppForeground({
  document = globalThis.document,
  runtime = currentRuntime(),
}: {
  document?: Document;
  runtime?: VisibilityRuntime;
} = {}): boolean {
  const isWebsite = runtime?.native !== true;
  return isWebsite || isPageVisible(document, runtime);
}

/**
 * Calls back once each time the page becomes hidden or visible, however many events report it. `hiddenS` is how long
 * the page was hidden, by the device's clock, because `performance.now()` stands still while a phone sleeps.
 */
export function onVisibilityChange(
  listener: (isVisible: boolean, hiddenS: number) => void,
  signal?: AbortSignal,
  page: Document = document,
): void {
  let isVisible = isPageVisible(page);
  let hiddenAt = deviceClock.now();
  function reportChange(): void {
    if (isPageVisible(page) === isVisible) return;
    isVisible = !isVisible;
    if (isVisible) {
      const hiddenS = Math.max(0, deviceClock.now() - hiddenAt) / 1000;
      listener(true, hiddenS);
    } else {
      hiddenAt = deviceClock.now();
      listener(false, 0);
    }
  }
  for (const type of VISIBILITY_EVENTS) page.addEventListener(type, reportChange, signal && { signal });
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
 * Starts a repeating timer that pauses while the app is in the background. The first call comes one full period after
 * the start, and after each return to the foreground.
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

  function stopTimer(): void {
    if (timer) cancel(timer.id as never);
    timer = undefined;
  }

  function startOrStopTimer(): void {
    if (disposed) return;
    if (!inForeground()) stopTimer();
    else timer ??= { id: schedule(tick, periodMs) };
  }

  function tick(): void {
    if (disposed) return;
    if (inForeground()) callback();
    else stopTimer(); // the app has just gone to the background, and its event has not arrived yet
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    stopTimer();
    for (const type of VISIBILITY_EVENTS) document.removeEventListener(type, startOrStopTimer);
    events.removeEventListener('pagehide', dispose);
  }

  for (const type of VISIBILITY_EVENTS) document.addEventListener(type, startOrStopTimer);
  events.addEventListener('pagehide', dispose);
  startOrStopTimer();

  return {
    dispose,
    get active() {
      return timer !== undefined;
    },
  };
}
