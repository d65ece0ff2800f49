import type { Device } from './device';
import { type NativePlugin, nativeError, type Options } from './plugin';

/** The platform's time-out for calls without one. */
const DEFAULT_TIMEOUT_MS = 600_000;

type HttpBridgeOptions = {
  fetcher: typeof fetch;
  device: Device;
  /** Returns the origin of the API server in the app's configuration. The host handles its requests. */
  apiBaseUrl: () => Promise<string>;
};

/** The native HTTP client. It is not limited to the page's origin and has its own time-outs. */
export function createHttpBridge({ fetcher, device, apiBaseUrl }: HttpBridgeOptions): NativePlugin {
  async function request(options: Options): Promise<unknown> {
    const { url, method = 'GET', headers = {}, data, responseType = 'text' } = options;
    const path = await toLocalPath(url, options['params'], await apiBaseUrl());
    if (device.state.network === 'offline')
      throw nativeError('Unable to resolve host: no network', 'UnknownHostException');

    const readMs = readTimeoutMs(options['readTimeout']);
    const deadline = createDeadline();
    try {
      // a page cannot tell when the connection is made, so the first byte may take both time-outs together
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

/** Converts an address of the API server to one of the host. */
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

/** Like phones, always parses JSON, whatever the call requested, and never returns errors as base64. */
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

/** New browsers have a much faster method for this. */
function toBase64Text(bytes: Uint8Array & { toBase64?(): string }): string {
  if (bytes.toBase64) return bytes.toBase64();
  let binary = '';
  for (let start = 0; start < bytes.length; start += 0x8000)
    binary += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  return btoa(binary);
}

/** Returns headers spelt as on servers, like the native client: "retry-after" becomes "Retry-After". */
const capitalizeHeaders = (headers: Headers): Record<string, string> =>
  Object.fromEntries([...headers].map(([name, value]) => [name.replace(/\b[a-z]/g, (c) => c.toUpperCase()), value]));
