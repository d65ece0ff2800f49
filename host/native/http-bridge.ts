import type { Device } from './device';
import { type NativePlugin, nativeError, type Options } from './plugin';

/** Time-out for calls that do not set one, as on phones. */
const DEFAULT_TIMEOUT_MS = 600_000;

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
    const path = await toLocalPath(url, options['params'], await apiBaseUrl());
    if (device.state.network === 'offline')
      throw nativeError('Unable to resolve host: no network', 'UnknownHostException');

    const readMs = readTimeoutMs(options['readTimeout']);
    const deadline = createDeadline();
    try {
      // `fetch` does not report when the connection is made, so the first byte may take as long as both time-outs
      // together
      deadline.restart(readTimeoutMs(options['connectTimeout']) + readMs);
      const response = await fetcher(path, {
        method: String(method).toUpperCase(),
        headers: headers as Record<string, string>,
        redirect: 'error',
        cache: 'no-store',
        signal: deadline.signal,
        ...(data === undefined || data === null
          ? {}
          : { body: typeof data === 'string' ? data : JSON.stringify(data) }),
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

/** Converts an address of the API server to the path of the same request on this host. */
export async function toLocalPath(url: unknown, params: unknown, apiBaseUrl: string): Promise<string> {
  if (typeof url !== 'string' || !URL.canParse(url)) throw nativeError(`Invalid URL: ${url}`, 'MalformedURLException');
  const target = new URL(url);
  if (target.origin !== new URL(apiBaseUrl).origin)
    throw nativeError(`The desktop host reaches only ${apiBaseUrl}, not ${target.origin}`, 'UnknownHostException');
  for (const [key, value] of Object.entries((params ?? {}) as Record<string, unknown>))
    for (const one of [value].flat()) target.searchParams.append(key, String(one));
  return target.pathname + target.search;
}

const readTimeoutMs = (value: unknown): number => (Number(value) > 0 ? Number(value) : DEFAULT_TIMEOUT_MS);

function createDeadline() {
  const control = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  return {
    signal: control.signal,
    restart(ms: number): void {
      end();
      timer = setTimeout(() => control.abort(), ms);
    },
    end,
  };
}

async function readBytes(response: Response, beforeEach: () => void): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  const reader = response.body?.getReader();
  for (;;) {
    beforeEach();
    const next = await reader?.read();
    if (!next || next.done) return new Uint8Array(await new Blob(chunks).arrayBuffer());
    chunks.push(next.value);
  }
}

/**
 * Decodes a response as phones do: JSON is always parsed, even if the call requested another type, and errors are never
 * returned as base64.
 */
function decodeBody(bytes: Uint8Array<ArrayBuffer>, response: Response, responseType: string): unknown {
  const isJson = /\bjson\b/.test(response.headers.get('content-type') ?? '');
  if (!isJson && response.ok && /^(arraybuffer|blob)$/.test(responseType)) return toBase64Text(bytes);
  const text = new TextDecoder().decode(bytes);
  if (!isJson && responseType !== 'json') return text;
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
  for (let start = 0; start < bytes.length; start += 0x8000)
    binary += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  return btoa(binary);
}

/** Returns the headers with capital letters, as the native client does: "retry-after" becomes "Retry-After". */
const capitalizeHeaders = (headers: Headers): Record<string, string> =>
  Object.fromEntries([...headers].map(([name, value]) => [name.replace(/\b[a-z]/g, (c) => c.toUpperCase()), value]));
