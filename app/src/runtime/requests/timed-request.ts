/**
 * Requests JSON under one time limit that covers both the response and the reading of its body.
 * The timer and the caller's abort act on the same controller, so either ends the request, and
 * other timer functions can be passed in.
 */
export type Timers = {
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
};

export const pageTimers: Timers = {
  setTimer: (run, ms) => setTimeout(run, ms),
  clearTimer: (timer) => clearTimeout(timer as number),
};

export type TimedRequest = {
  /** The parsed JSON body. Rejects if the request fails or is aborted. */
  body: Promise<unknown>;
  signal: AbortSignal;
  abort(): void;
};

/** Requests a JSON response and aborts after a time limit. */
export function startTimedRequest(
  fetcher: typeof fetch,
  url: string,
  timeoutMs: number,
  { setTimer, clearTimer }: Timers = pageTimers,
): TimedRequest {
  const controller = new AbortController();
  const { signal } = controller;
  const abort = () => controller.abort();
  const timeoutTimer = setTimer(abort, timeoutMs);

  async function sendRequest(): Promise<unknown> {
    try {
      const response = await fetcher(url, { cache: 'no-store', signal });
      if (!response.ok) throw new Error('unavailable');
      const body: unknown = await response.json();
      // Rejects even if the fetcher ignored the signal and still delivered a body after the abort.
      signal.throwIfAborted();
      return body;
    } finally {
      // Runs after failures too, so no timer outlives its request.
      clearTimer(timeoutTimer);
    }
  }
  return { body: sendRequest(), signal, abort };
}
