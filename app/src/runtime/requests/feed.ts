import { deviceClock } from '../page/device-clock';
import { createForegroundInterval, isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { appFetch } from './app-fetch';
import { type PageClock, pageClock } from './page-clock';

const MAX_WAIT_MS = 30_000;
/** Pauses after failed requests. They double from `first` to `max`, and never exceed the feed's interval. */
const RETRY_MS = { first: 2000, max: 60_000 };
/**
 * For feeds with `resendAfterMs`. After this time without a response, the feed reports a failure, but it still uses the
 * response if it arrives later.
 */
const LATE_AFTER_MS = 18_000;

export type FeedOptions<Data> = {
  url: string | (() => string);
  /** Logged when the response's status is not OK. */
  errorMessage?: string;
  intervalMs: number;
  /** Parses a response. When it throws, the request has failed, and the last valid response stays. */
  read(body: unknown): Data;
  /** Returns the server's time in a response, Unix seconds. */
  serverTime?(data: Data): number;
  /** Set to the server's time by each response. */
  clock?: PageClock;
  /** Called when a request is sent. The first one is sent before `startFeed` returns. */
  onRequest?(): void;
  /** Called after each request, successful or not. */
  onChange(feed: Feed<Data>): void;
  /**
   * Returns a delay in milliseconds if the next request must be sent before the interval ends, otherwise undefined.
   * Called after `onChange`.
   */
  nextRequestDelayMs?(): number | undefined;
  /** While this returns false, no request is sent. By default, it returns whether the page is visible. */
  isNeeded?(): boolean;
  /** A request that takes longer is aborted. */
  timeoutMs?: number;
  /**
   * For data that must stay fresh: a request without a response for this long is sent a second time, unless the
   * connection is known to be slow. If the second request is answered first, the response to the first one is dropped.
   */
  resendAfterMs?: number;
  fetcher?: typeof fetch;
};

export type Feed<Data> = {
  /** The last valid response, as `read` returned it. It stays after failures, so check `receivedAt` for its age. */
  readonly response: Data | undefined;
  /** When `response` arrived, by the feed's clock; NaN before the first one. */
  readonly receivedAt: number;
  /** Whether the last request has failed or is late. */
  readonly hasFailed: boolean;
  /** Whether a request is under way. */
  readonly isRequesting: boolean;
  /**
   * True from when the page becomes visible again until `onChange` has handled the next response. Meanwhile the data is
   * out of date: keep aircraft and trains in the scene even if their data has expired. When the response arrives, move
   * them to their new positions without an animation.
   */
  readonly isResuming: boolean;
  /**
   * Sends a request now, unless one is under way. If the URL has changed, drops the data of the old one. Never rejects.
   */
  refresh(): Promise<void>;
  dispose(): void;
};

type PendingRequest = {
  abortController: AbortController;
  /** When the request was sent, by the server's clock in seconds, and by the device's clock in milliseconds. */
  sentAtS: number;
  sentAtDeviceMs: number;
  wasResendAllowed: boolean;
  isDropped: boolean;
  whenEnded: Promise<void>;
};

/**
 * Requests a URL at once and then regularly, and also when the page becomes visible and when the network is back. Sends
 * one request at a time, unless responses are late. A response that was under way while the page was hidden is dropped
 * and requested again, because the phone may have held it back, so that its data is old.
 */
export function startFeed<Data>({
  url,
  errorMessage = 'Feed unavailable',
  intervalMs,
  read,
  serverTime,
  clock: serverClock = pageClock,
  onRequest,
  onChange,
  nextRequestDelayMs,
  isNeeded = isPageVisible,
  timeoutMs = MAX_WAIT_MS,
  resendAfterMs,
  fetcher = appFetch,
}: FeedOptions<Data>): Feed<Data> {
  const lifetime = new AbortController();
  const { signal } = lifetime;
  let requestedUrl = '';
  let latestData: Data | undefined;
  let receivedAt = Number.NaN;
  let failures = 0;
  /** Whether a late request may be sent a second time. Not allowed while the connection seems to be slow. */
  let isResendAllowed = true;
  let isResponseLate = false;
  let lateResponseTimer: ReturnType<typeof setTimeout> | undefined;
  let isResuming = false;
  /** Requests under way, the oldest first. */
  const requests: PendingRequest[] = [];
  let extraRequestTimer: ReturnType<typeof setTimeout> | undefined;
  let resendTimer: ReturnType<typeof setTimeout> | undefined;

  function refresh(): Promise<void> {
    const currentUrl = typeof url === 'string' ? url : url();
    if (currentUrl !== requestedUrl) {
      stopRequests();
      requestedUrl = currentUrl;
      latestData = undefined;
      receivedAt = Number.NaN;
      failures = 0;
    }
    if (signal.aborted || !isNeeded()) return Promise.resolve();
    return requests.at(-1)?.whenEnded ?? startRequest();
  }

  function startRequest(): Promise<void> {
    clearTimeout(extraRequestTimer);
    const request: PendingRequest = {
      abortController: new AbortController(),
      sentAtS: serverClock.nowS(),
      sentAtDeviceMs: deviceClock.now(),
      wasResendAllowed: isResendAllowed,
      isDropped: false,
      whenEnded: Promise.resolve(),
    };
    requests.push(request);
    request.whenEnded = sendAndHandleResult(request);
    onRequest?.();
    if (resendAfterMs !== undefined) watchForLateResponse(resendAfterMs);
    return request.whenEnded;
  }

  /** Starts the timers after which a request without a response is reported as late, and is sent a second time. */
  function watchForLateResponse(resendMs: number): void {
    lateResponseTimer ??= setTimeout(reportLateResponse, LATE_AFTER_MS);
    const isSecondRequest = requests.length > 1;
    if (isResendAllowed && !isSecondRequest) resendTimer = setTimeout(sendSecondRequest, resendMs);
  }

  function sendSecondRequest(): void {
    if (isNeeded()) void startRequest();
  }

  function reportLateResponse(): void {
    isResponseLate = true;
    onChange(feed);
  }

  function stopWatchingForLateResponse(): void {
    clearTimeout(lateResponseTimer);
    lateResponseTimer = undefined;
    isResponseLate = false;
  }

  /** Sends a request and handles its result. Schedules the next one if it is needed before the regular time. */
  async function sendAndHandleResult(request: PendingRequest): Promise<void> {
    try {
      const body = await fetchBody(request.abortController);
      if (request.isDropped) return;
      acceptResponse(body, request);
    } catch (cause) {
      if (request.isDropped) return;
      console.warn(`Nothing new from ${requestedUrl}`, cause);
      recordFailure(request);
    }
    clearTimeout(resendTimer);
    onChange(feed);
    isResuming = false;
    const isOtherRequestPending = requests.length > 0;
    const isDisposed = signal.aborted; // `onChange` may dispose the feed
    if (!isOtherRequestPending && !isDisposed) scheduleExtraRequest(request);
  }

  async function fetchBody(abortController: AbortController): Promise<unknown> {
    const timeout = setTimeout(() => abortController.abort(), timeoutMs);
    try {
      const response = await fetcher(requestedUrl, { cache: 'no-store', signal: abortController.signal });
      if (!response.ok) throw new Error(errorMessage, { cause: response.status });
      return await response.json();
    } finally {
      clearTimeout(timeout);
    }
  }

  /** Keeps the response, and drops older requests. Throws if the response is invalid. */
  function acceptResponse(body: unknown, request: PendingRequest): void {
    const newData = read(body);
    if (serverTime) serverClock.syncTo(serverTime(newData), serverClock.nowS() - request.sentAtS);
    latestData = newData;
    receivedAt = serverClock.nowS();
    failures = 0;
    const wasSlow = resendAfterMs !== undefined && deviceClock.now() - request.sentAtDeviceMs >= resendAfterMs;
    isResendAllowed = !wasSlow; // two requests at once would slow down a slow connection even more
    stopWatchingForLateResponse();
    const olderRequests = requests.splice(0, requests.indexOf(request));
    dropRequests(olderRequests);
    removeRequest(request);
  }

  function recordFailure(request: PendingRequest): void {
    removeRequest(request);
    failures++;
    const mayResendHaveCausedFailure = request.wasResendAllowed; // two requests at once slow each other down
    isResendAllowed = !mayResendHaveCausedFailure;
  }

  const removeRequest = (request: PendingRequest) => requests.splice(requests.indexOf(request), 1);

  /** Schedules an additional request if the data is needed before the next one of `regularTimer`. */
  function scheduleExtraRequest(previous: PendingRequest): void {
    const delayMs = delayBeforeExtraRequest(previous);
    if (delayMs !== undefined && delayMs < intervalMs) extraRequestTimer = setTimeout(refresh, delayMs);
  }

  /** Returns a delay in milliseconds, or undefined if the next regular request is sufficient. */
  function delayBeforeExtraRequest(previous: PendingRequest): number | undefined {
    // The regular request was due while the previous one was still under way, and was left out.
    const wasRegularRequestMissed = deviceClock.now() - previous.sentAtDeviceMs >= intervalMs;
    if (wasRegularRequestMissed) return 0;
    if (failures === 0) return nextRequestDelayMs?.();
    return Math.min(RETRY_MS.first * 2 ** (failures - 1), RETRY_MS.max);
  }

  /** Aborts requests and ignores their results. */
  function dropRequests(dropped: readonly PendingRequest[]): void {
    for (const request of dropped) {
      request.isDropped = true;
      request.abortController.abort();
    }
  }

  function stopRequests(): void {
    clearTimeout(extraRequestTimer);
    clearTimeout(resendTimer);
    stopWatchingForLateResponse();
    dropRequests(requests.splice(0));
  }

  function requestAgain(): void {
    if (!isNeeded()) return;
    stopRequests();
    failures = 0;
    void refresh();
  }

  const feed: Feed<Data> = {
    get response() {
      return latestData;
    },
    get receivedAt() {
      return receivedAt;
    },
    get hasFailed() {
      return isResponseLate || failures > 0;
    },
    get isRequesting() {
      return requests.length > 0;
    },
    get isResuming() {
      return isResuming;
    },
    refresh,
    dispose() {
      lifetime.abort();
      stopRequests();
      regularTimer.dispose();
    },
  };

  const regularTimer = createForegroundInterval(refresh, intervalMs);
  onVisibilityChange((isVisible) => {
    isResuming = isVisible;
    if (isVisible) requestAgain();
    else if (!isNeeded()) stopRequests();
  }, signal);
  document.addEventListener('airport-app-network-change', requestAgain, { signal });
  window.addEventListener('online', requestAgain, { signal });
  void refresh();
  return feed;
}
