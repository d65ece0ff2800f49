import type { Device } from './device';
import { nativeError, type Options, type StandIn } from './stand-in';

/** What the platform takes when a call names no time-out. */
const DEFAULT_TIMEOUT_MS = 600_000;

type HttpBridgeOptions = {
  fetcher: typeof fetch;
  device: Device;
  /** Origin of the API server in the app's configuration; this host answers in its place. */
  apiBaseUrl: () => Promise<string>;
};

/** The native HTTP client: not bound to the page's origin, with its own time-outs. */
export function createHttpBridge({ fetcher, device, apiBaseUrl }: HttpBridgeOptions): StandIn {
  async function request(options: Options): Promise<unknown> {
    const { url, method = 'GET', headers = {}, data, responseType = 'text' } = options;
    const path = await localPath(url, options['params'], await apiBaseUrl());
    if (device.state.network === 'offline')
      throw nativeError('Unable to resolve host: no network', 'UnknownHostException');

    const readMs = timeout(options['readTimeout']);
    const wait = createDeadline();
    try {
      // a page cannot see the connection come up: the first byte may take both time-outs together
      wait.within(timeout(options['connectTimeout']) + readMs);
      const response = await fetcher(path, {
        method: String(method).toUpperCase(),
        headers: headers as Record<string, string>,
        redirect: 'error',
        cache: 'no-store',
        signal: wait.signal,
        ...(data === undefined || data === null
          ? {}
          : { body: typeof data === 'string' ? data : JSON.stringify(data) }),
      });
      return {
        status: response.status,
        url,
        headers: headerMap(response.headers),
        data: await readBody(response, String(responseType), () => wait.within(readMs)),
      };
    } catch (cause) {
      if (wait.signal.aborted) throw nativeError('timeout', 'SocketTimeoutException', cause);
      throw nativeError(`Request to ${path} failed`, 'IOException', cause);
    } finally {
      wait.end();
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

/** The host's own address for one of the API server. */
export async function localPath(url: unknown, params: unknown, apiBaseUrl: string): Promise<string> {
  if (typeof url !== 'string' || !URL.canParse(url)) throw nativeError(`Invalid URL: ${url}`, 'MalformedURLException');
  const target = new URL(url);
  if (target.origin !== new URL(apiBaseUrl).origin)
    throw nativeError(`The desktop host reaches only ${apiBaseUrl}, not ${target.origin}`, 'UnknownHostException');
  for (const [key, value] of Object.entries((params ?? {}) as Record<string, unknown>))
    for (const one of [value].flat()) target.searchParams.append(key, String(one));
  return target.pathname + target.search;
}

const timeout = (value: unknown): number => (Number(value) > 0 ? Number(value) : DEFAULT_TIMEOUT_MS);

function createDeadline() {
  const control = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  return {
    signal: control.signal,
    within(ms: number): void {
      end();
      timer = setTimeout(() => control.abort(), ms);
    },
    end,
  };
}

async function readAll(response: Response, beforeEach: () => void): Promise<Blob> {
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  const reader = response.body?.getReader();
  for (;;) {
    beforeEach();
    const next = await reader?.read();
    if (!next || next.done) return new Blob(chunks);
    chunks.push(next.value);
  }
}

/** As on the phone: JSON is always parsed, whatever was asked for; an error answer is never base64. */
async function readBody(response: Response, responseType: string, beforeEach: () => void): Promise<unknown> {
  const isJson = /\bjson\b/.test(response.headers.get('content-type') ?? '');
  const body = await readAll(response, beforeEach);
  if (!isJson && response.ok && /^(arraybuffer|blob)$/.test(responseType)) return base64(body);
  const text = new TextDecoder().decode(await body.arrayBuffer());
  if (!isJson && responseType !== 'json') return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** A multiple of three, whose letters can be joined, and as many arguments as every browser takes. */
const SLICE_BYTES = 0xffff;

/** Each slice is read in a task of its own, where a phone has another thread. */
async function base64(body: Blob): Promise<string> {
  const letters: string[] = [];
  for (let start = 0; start < body.size; start += SLICE_BYTES) {
    const bytes = new Uint8Array(await body.slice(start, start + SLICE_BYTES).arrayBuffer());
    letters.push((bytes as { toBase64?(): string }).toBase64?.() ?? btoa(String.fromCharCode(...bytes)));
  }
  return letters.join('');
}

/** The native side gives names as servers write them: "retry-after" arrives as "Retry-After". */
const headerMap = (headers: Headers): Record<string, string> =>
  Object.fromEntries([...headers].map(([name, value]) => [name.replace(/\b[a-z]/g, (c) => c.toUpperCase()), value]));
