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

/** Like `isPageVisible` in the native app. Always true on the website, where hidden tabs may go on working. */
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
 * the page was hidden. It is measured by the calendar, because monotonic clocks stand still while a phone sleeps.
 */
export function onVisibilityChange(
  listener: (isVisible: boolean, hiddenS: number) => void,
  signal?: AbortSignal,
  page: Document = document,
): void {
  let isVisible = isPageVisible(page);
  let hiddenAt = deviceClock.now();
  function check(): void {
    if (isPageVisible(page) === isVisible) return;
    isVisible = !isVisible;
    if (isVisible) {
      listener(true, Math.max(0, deviceClock.now() - hiddenAt) / 1000);
    } else {
      hiddenAt = deviceClock.now();
      listener(false, 0);
    }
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

  function stop(): void {
    if (timer) cancel(timer.id as never);
    timer = undefined;
  }

  function updateTimer(): void {
    if (disposed) return;
    if (!inForeground()) stop();
    else timer ??= { id: schedule(tick, periodMs) };
  }

  function tick(): void {
    if (disposed) return;
    if (inForeground()) callback();
    else updateTimer(); // the app has just gone to the background, and its event has not arrived yet
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    stop();
    for (const type of VISIBILITY_EVENTS) document.removeEventListener(type, updateTimer);
    events.removeEventListener('pagehide', dispose);
  }

  for (const type of VISIBILITY_EVENTS) document.addEventListener(type, updateTimer);
  events.addEventListener('pagehide', dispose);
  updateTimer();

  return {
    dispose,
    get active() {
      return timer !== undefined;
    },
  };
}
