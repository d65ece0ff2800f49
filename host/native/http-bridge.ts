import type { Device } from './device';
import { type NativePlugin, nativeError, type Options } from './plugin';

/** Time-out for calls that do not set one, as on phones. */
const DEFAULT_TIMEOUT_MS = 600_000;
/** Bytes are passed to `String.fromCharCode` in parts, because browsers limit the number of arguments. */
const MAX_ARGUMENTS = 0x8000;

type HttpBridgeOptions = {
  fetcher: typeof fetch;
  device: Device;
  /**
   * Returns the origin of the API server that the app is configured for. Requests to it are sent to this host instead.
   */
  apiBaseUrl: () => Promise<string>;
};

/**
 * Simulates the native HTTP client, which can also send requests to other origins than the page's, and has time-outs of
 * its own.
 */
export function createHttpBridge({ fetcher, device, apiBaseUrl }: HttpBridgeOptions): NativePlugin {
  async function request(options: Options): Promise<unknown> {
    const { url, method = 'GET', headers = {}, data, responseType = 'text' } = options;
    const path = toLocalPath(url, await apiBaseUrl(), options['params']);
    if (device.state.network === 'offline')
      throw nativeError('Unable to resolve host: no network', 'UnknownHostException');

    const connectMs = parseTimeout(options['connectTimeout']);
    const readMs = parseTimeout(options['readTimeout']);
    const deadline = createDeadline();
    try {
      // `fetch` does not report when the connection is made, so the first byte may take as long as both time-outs
      // together
      deadline.restart(connectMs + readMs);
      const response = await fetcher(path, {
        method: String(method).toUpperCase(),
        headers: headers as Record<string, string>,
        redirect: 'error',
        cache: 'no-store',
        signal: deadline.signal,
        ...encodeBody(data),
      });
      const bytes = await readBytes(response, () => deadline.restart(readMs));
      return {
        status: response.status,
        url,
        headers: capitalizeHeaders(response.headers),
        data: decodeBody(bytes, response, String(responseType)),
      };
    } catch (cause) {
      if (deadline.signal.aborted) throw nativeError('timeout', 'SocketTimeoutException', cause);
      throw nativeError(`Request to ${path} failed`, 'IOException', cause);
    } finally {
      deadline.end();
    }
  }

  return {
    name: 'CapacitorHttp',
    methods: {
      request,
      get: (options) => request({ ...options, method: 'GET' }),
      post: (options) => request({ ...options, method: 'POST' }),
    },
  };
}

/**
 * Converts an address of the API server to the path of the same request on this host. `params` is a record of further
 * query parameters, each with one value or several.
 */
export function toLocalPath(url: unknown, apiBaseUrl: string, params?: unknown): string {
  if (typeof url !== 'string' || !URL.canParse(url)) throw nativeError(`Invalid URL: ${url}`, 'MalformedURLException');
  const target = new URL(url);
  if (target.origin !== new URL(apiBaseUrl).origin)
    throw nativeError(`The desktop host reaches only ${apiBaseUrl}, not ${target.origin}`, 'UnknownHostException');
  for (const [name, value] of Object.entries(params ?? {})) {
    const values = Array.isArray(value) ? value : [value];
    for (const singleValue of values) target.searchParams.append(name, String(singleValue));
  }
  return target.pathname + target.search;
}

const parseTimeout = (timeoutMs: unknown): number => (Number(timeoutMs) > 0 ? Number(timeoutMs) : DEFAULT_TIMEOUT_MS);

/**
 * Returns the `body` of a request: texts as they are, and all other data as JSON. Returns no `body` if there is none.
 */
function encodeBody(data: unknown): { body?: string } {
  if (data === undefined || data === null) return {};
  return { body: typeof data === 'string' ? data : JSON.stringify(data) };
}

/** Creates a timer that aborts a request. It can be restarted, so that each part of a response has its own time-out. */
function createDeadline() {
  const controller = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  return {
    signal: controller.signal,
    restart(ms: number): void {
      end();
      timer = setTimeout(() => controller.abort(), ms);
    },
    end,
  };
}

/** Reads a whole response. Calls `onWait` each time before it waits for more data. */
async function readBytes(response: Response, onWait: () => void): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  const reader = response.body?.getReader();
  while (reader) {
    onWait();
    const { done, value } = await reader.read();
    if (done) break;
    chunks.push(value);
  }
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/**
 * Decodes a response as phones do: JSON is always parsed, even if the call requested another type, and errors are never
 * returned as base64.
 */
function decodeBody(bytes: Uint8Array<ArrayBuffer>, response: Response, responseType: string): unknown {
  const isJson = /\bjson\b/.test(response.headers.get('content-type') ?? '');
  const isBinaryRequested = responseType === 'arraybuffer' || responseType === 'blob';
  if (isBinaryRequested && response.ok && !isJson) return toBase64Text(bytes);
  const text = new TextDecoder().decode(bytes);
  return isJson || responseType === 'json' ? parseJsonOrText(text) : text;
}

/** Parses JSON. Returns the text itself if it is not valid. */
function parseJsonOrText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Encodes bytes as base64. Uses the much faster `toBase64` where the browser has it. */
function toBase64Text(bytes: Uint8Array & { toBase64?(): string }): string {
  if (bytes.toBase64) return bytes.toBase64();
  let binary = '';
  for (let start = 0; start < bytes.length; start += MAX_ARGUMENTS)
    binary += String.fromCharCode(...bytes.subarray(start, start + MAX_ARGUMENTS));
  return btoa(binary);
}

/** Returns the headers with capital letters, as the native client does: "retry-after" becomes "Retry-After". */
function capitalizeHeaders(headers: Headers): Record<string, string> {
  const capitalize = (name: string) => name.replace(/\b[a-z]/g, (letter) => letter.toUpperCase());
  return Object.fromEntries([...headers].map(([name, value]) => [capitalize(name), value]));
}
