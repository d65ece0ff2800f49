import { createForegroundInterval, isAppForeground } from '../../runtime/page/sight';
import { appFetch } from '../../runtime/requests/app-fetch';

type FeedPollOptions = {
  url: string;
  periodMs: number;
  fetcher?: typeof fetch;
  /** Reads the answer; what it throws counts as a failed poll. */
  onAnswer(payload: unknown): void;
  onFailure(cause: unknown): void;
  /** Asked after each poll: in how many milliseconds to ask again ahead of the period, if at all. */
  soonMs?(): number | undefined;
};

/**
 * Asks a feed at once, then regularly and whenever the page comes back, one request at a time and only while the page
 * is seen. An answer from before a change of visibility is dropped and asked for again.
 */
export function startFeedPoll({ url, periodMs, fetcher = appFetch, onAnswer, onFailure, soonMs }: FeedPollOptions) {
  let generation = 0;
  let isPolling = false;
  let isDisposed = false;
  let soon: ReturnType<typeof setTimeout> | undefined;
  const isSeen = () => !isDisposed && !document.hidden && isAppForeground();

  /** Never rejects. */
  async function refresh(): Promise<void> {
    if (isPolling || !isSeen()) return;
    isPolling = true;
    clearTimeout(soon);
    const asked = generation;
    const isWanted = () => asked === generation && isSeen();
    try {
      const response = await fetcher(url, { cache: 'no-store' });
      if (!response.ok) throw new Error(`${url} answered ${response.status}`);
      const payload: unknown = await response.json();
      if (isWanted()) onAnswer(payload);
    } catch (cause) {
      if (isWanted()) onFailure(cause);
    }
    isPolling = false;
    if (asked !== generation) return refresh();
    const delay = soonMs?.();
    if (delay !== undefined) soon = setTimeout(refresh, delay);
  }

  function onVisibilityChange(): void {
    generation++;
    refresh();
  }

  function dispose(): void {
    isDisposed = true;
    clearTimeout(soon);
    interval.dispose();
    document.removeEventListener('visibilitychange', onVisibilityChange);
    document.removeEventListener('airport-app-visibility', onVisibilityChange);
  }

  const interval = createForegroundInterval(refresh, periodMs);
  document.addEventListener('visibilitychange', onVisibilityChange);
  document.addEventListener('airport-app-visibility', onVisibilityChange);
  refresh();
  return { refresh, dispose };
}
