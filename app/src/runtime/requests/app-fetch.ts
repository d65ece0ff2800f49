import { isPageVisible } from '../page/page-visibility';
import { yieldToMain } from '../page/yield-to-main';
import { currentRuntime } from '../runtime-object';
import { readStored } from '../settings/storage';

/**
 * Sends a request through the app's runtime if there is one, otherwise directly. All features use this function for
 * requests to the server.
 */
export function appFetch(url: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const runtime = currentRuntime();
  return runtime?.fetch ? runtime.fetch(url, init) : fetch(url, init);
}

/** The URL of a request. A relative one gets a placeholder as its origin, which is never requested. */
export const requestUrl = (request: RequestInfo | URL): URL =>
  new URL(typeof request === 'object' && 'url' in request ? request.url : request, 'https://localhost');

/** The path of a request without query and dot segments. */
export const requestPath = (request: RequestInfo | URL): string => requestUrl(request).pathname;

export const jsonResponse = (body: unknown, status = 200, headers: Record<string, string> = {}): Response =>
  new Response(JSON.stringify(body), { status, headers: { 'Content-Type': 'application/json', ...headers } });

/**
 * Like `jsonResponse`, but for large values: `json()` returns the value itself, without converting it to text and back.
 * It resolves in a new task, so that the caller's work does not extend the current one.
 */
export function responseWithParsedBody(value: unknown, status = 200): Response {
  const response = new Response(createJsonStream(value), { status, headers: { 'Content-Type': 'application/json' } });
  return Object.defineProperty(response, 'json', { value: () => yieldToMain().then(() => value) });
}

/** Returns a stream that converts the value to text only if a caller reads the stream. */
function createJsonStream(value: unknown): ReadableStream {
  const source: UnderlyingDefaultSource = {
    pull(stream) {
      stream.enqueue(new TextEncoder().encode(JSON.stringify(value)));
      stream.close();
    },
  };
  return new ReadableStream(source, { highWaterMark: 0 }); // With the default of 1, the conversion would start at once.
}

/**
 * Makes `json()` read the body as a blob, for the large files of a map package. Browsers read a blob off the main
 * thread, which halves the work of the main thread.
 */
export const withJsonFromBlobs =
  (fetcher: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await fetcher(input, init);
    return Object.defineProperty(response, 'json', {
      async value() {
        const text = await (await response.blob()).text();
        await yieldToMain();
        return JSON.parse(text);
      },
    });
  };

/** Options of a POST request with a JSON body. */
export const jsonPostOptions = (body: unknown, signal?: AbortSignal): RequestInit => ({
  method: 'POST',
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
  signal,
});

/** The response to requests that the app does not support or cannot send. */
export const offlineResponse = (): Response =>
  jsonResponse({ status: 'unavailable', error: '目前離線或此功能尚未接入 App' }, 503);

export const abortError = (): DOMException => new DOMException('The operation was aborted', 'AbortError');

export const isAbortError = (error: unknown): boolean => (error as Error | undefined)?.name === 'AbortError';

/** Whether the user allows live data and the device has a network. */
export const isOnline = (): boolean => readStored('airport-app-online') !== 'false' && navigator.onLine;

/** Whether requests for live data may be sent now. */
export const isLiveAllowed = (): boolean => isPageVisible() && isOnline();

/**
 * Resolves or rejects with the call, and also rejects when the signal aborts or the timeout ends. The native call
 * itself cannot be cancelled, but its late result is ignored.
 */
export function withNativeTimeout<Result>(
  call: () => Result | Promise<Result>,
  signal?: AbortSignal | null,
  { timeoutMs = 0 }: { timeoutMs?: number } = {},
): Promise<Result> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortError());
    let timer: ReturnType<typeof setTimeout> | undefined;
    const cleanUp = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', onAbort);
    };
    const fail = (error: unknown) => {
      cleanUp();
      reject(error);
    };
    const onAbort = () => fail(abortError());

    signal?.addEventListener('abort', onAbort);
    if (Number.isFinite(timeoutMs) && timeoutMs > 0)
      timer = setTimeout(() => fail(new DOMException('Native HTTP response timed out', 'TimeoutError')), timeoutMs);
    Promise.resolve()
      .then(() => {
        if (signal?.aborted) throw abortError();
        return call();
      })
      .then((result) => {
        cleanUp();
        resolve(result);
      }, fail);
  });
}
