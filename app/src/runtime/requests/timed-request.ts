export type Timers = {
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
};

export const pageTimers: Timers = {
  setTimer: (run, ms) => setTimeout(run, ms),
  clearTimer: (timer) => clearTimeout(timer as number),
};

export type TimedRequest = {
  /** The body as JSON. Rejects on any other answer, and once the request has been aborted. */
  answer: Promise<unknown>;
  signal: AbortSignal;
  abort(): void;
};

/** Asks for a feed's newest answer, and gives up after a time. */
export function startTimedRequest(
  fetcher: typeof fetch,
  url: string,
  limitMs: number,
  { setTimer, clearTimer }: Timers = pageTimers,
): TimedRequest {
  const controller = new AbortController();
  const { signal } = controller;
  const abort = () => controller.abort();
  const limit = setTimer(abort, limitMs);

  async function ask(): Promise<unknown> {
    try {
      const response = await fetcher(url, { cache: 'no-store', signal });
      if (!response.ok) throw new Error('unavailable');
      const body: unknown = await response.json();
      signal.throwIfAborted();
      return body;
    } finally {
      clearTimer(limit);
    }
  }
  return { answer: ask(), signal, abort };
}
