import { isPovLivePlaying } from '../../audio/pov/state';
import {
  createForegroundInterval,
  type ForegroundInterval,
  type ForegroundIntervalOptions,
} from '../../runtime/page/sight';
import { currentRuntime } from '../../runtime/runtime-object';

const POSITIONS_MS = 15_000;
const SCHEDULE_MS = 30_000;
const HIDDEN_BAR_MS = 5000;

export type TrafficPollsOptions = {
  /** Each is absent where the airport has no such data. */
  pollTraffic: (() => void) | undefined;
  pollSchedule: (() => void) | undefined;
  /** A hidden page still calls for boarding. */
  drawBar(): void;
  /** The user looks at the page again. */
  onReturn(): void;
  /** Names, fins and logos of airlines have changed. */
  onBrands(): void;
  /** Calls back again and again, as `setInterval` does. */
  repeat?: ForegroundIntervalOptions['schedule'];
};

/** Asks again and again while somebody looks, until the page is left. */
export function bindTrafficPolls({
  pollTraffic,
  pollSchedule,
  drawBar,
  onReturn,
  onBrands,
  repeat: schedule,
}: TrafficPollsOptions): void {
  const unlessListening = (poll: () => void) => () => {
    if (!document.hidden || !isPovLivePlaying()) poll();
  };
  const every = (periodMs: number, callback: () => void) => createForegroundInterval(callback, periodMs, { schedule });
  const intervals: ForegroundInterval[] = [
    every(HIDDEN_BAR_MS, () => {
      if (document.hidden && !isPovLivePlaying()) drawBar();
    }),
  ];
  if (pollTraffic) intervals.push(every(POSITIONS_MS, unlessListening(pollTraffic)));
  if (pollSchedule) intervals.push(every(SCHEDULE_MS, unlessListening(pollSchedule)));

  const leaving = new AbortController();
  const { signal } = leaving;
  const onVisible = () => {
    if (!document.hidden && currentRuntime()?.foreground !== false) onReturn();
  };
  document.addEventListener('visibilitychange', onVisible, { signal });
  document.addEventListener('airport-app-visibility', onVisible, { signal });
  window.addEventListener('airport-brands-updated', onBrands, { signal });
  window.addEventListener(
    'pagehide',
    () => {
      leaving.abort();
      for (const interval of intervals) interval.dispose();
    },
    { once: true },
  );
}
