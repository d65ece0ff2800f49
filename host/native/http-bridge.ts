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

/** As on the phone: JSON is always parsed, whatever was asked for; an error answer is never base64. */
async function readBody(response: Response, responseType: string, beforeEach: () => void): Promise<unknown> {
  const isJson = /\bjson\b/.test(response.headers.get('content-type') ?? '');
  const isBinary = !isJson && response.ok && /^(arraybuffer|blob)$/.test(responseType);
  const text = await readText(response, isBinary ? createBase64Writer() : createTextReader(), beforeEach);
  if (isBinary || (!isJson && responseType !== 'json')) return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The text of the next piece; of none at the end. */
type ToText = (piece?: Uint8Array) => string;

/** Each piece is turned into text as it comes, in a task of its own, where a phone has another thread. */
async function readText(response: Response, toText: ToText, beforeEach: () => void): Promise<string> {
  const reader = response.body?.getReader();
  let text = '';
  for (;;) {
    beforeEach();
    const next = await reader?.read();
    text += toText(next?.value);
    if (!next || next.done) return text;
  }
}

function createTextReader(): ToText {
  const decoder = new TextDecoder();
  return (piece) => decoder.decode(piece, { stream: piece !== undefined });
}

/** A multiple of three, whose letters can be joined, and as many arguments as every browser takes. */
const SLICE_BYTES = 0xffff;

function createBase64Writer(): ToText {
  let rest = new Uint8Array();
  return (piece) => {
    const bytes = new Uint8Array(rest.length + (piece?.length ?? 0));
    bytes.set(rest);
    if (piece) bytes.set(piece, rest.length);
    const whole = piece ? bytes.length - (bytes.length % 3) : bytes.length;
    rest = bytes.slice(whole);
    let letters = '';
    for (let start = 0; start < whole; start += SLICE_BYTES) {
      const slice = bytes.subarray(start, Math.min(start + SLICE_BYTES, whole));
      letters += (slice as { toBase64?(): string }).toBase64?.() ?? btoa(String.fromCharCode(...slice));
    }
    return letters;
  };
}

/** The native side gives names as servers write them: "retry-after" arrives as "Retry-After". */
const headerMap = (headers: Headers): Record<string, string> =>
  Object.fromEntries([...headers].map(([name, value]) => [name.replace(/\b[a-z]/g, (c) => c.toUpperCase()), value]));
