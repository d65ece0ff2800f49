import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createHostSimulation } from '../server/clock';
import { mountNativeServices } from '../server/native-services';
import { createRouter } from '../server/router';

export const API = 'https://api.test';

type FakeRequest = { method: string; body: string; query: URLSearchParams; signal?: AbortSignal | null | undefined };
type FakeEndpoint = (request: FakeRequest) => Response | Promise<Response>;

/** Waits for a response. Rejects at once if the request is aborted, as `fetch` does. */
function unlessAborted(response: Response | Promise<Response>, signal: AbortSignal | null | undefined) {
  const aborted = new Promise<never>((_, reject) => {
    signal?.addEventListener('abort', () => reject(new Error('aborted')));
  });
  return Promise.race([response, aborted]);
}

/**
 * Starts the host's real services with an empty device, for tests. Requests are passed to them directly, without a
 * network. `fakeEndpoints` replace the services for their paths, and `now` returns the host's time.
 */
export async function startTestHost(fakeEndpoints: Record<string, FakeEndpoint> = {}, now = () => Date.now()) {
  const root = mkdtempSync(join(tmpdir(), 'quillbay-host-'));
  const folders = { state: join(root, 'state'), packages: join(root, 'packages') };
  const { router, answer } = createRouter({ folders, simulation: createHostSimulation({}, now) });
  await mountNativeServices(router);
  let cookie = '';

  /** Passes a request to the host's services. Keeps the cookie that they set, as browsers do. */
  async function requestService(url: URL, { method = 'GET', body, headers }: RequestInit): Promise<Response> {
    // the tests' browser environment does not convert the names of headers to lower case, as real browsers do
    const headerEntries = [...new Headers(headers)].map(([name, value]) => [name.toLowerCase(), value]);
    const response = await answer({
      method,
      path: decodeURIComponent(url.pathname),
      query: url.searchParams,
      headers: { ...Object.fromEntries(headerEntries), cookie },
      body: body ? JSON.parse(String(body)) : undefined,
    });
    const { 'Set-Cookie': newCookie, Date: date = '' } = response.headers ?? {};
    if (newCookie !== undefined) cookie = newCookie.split(';')[0]!;
    const content = response.bytes ? new Uint8Array(response.bytes) : JSON.stringify(response.json ?? null);
    return new Response(content, {
      status: response.status,
      headers: { 'Content-Type': 'application/json', Date: date },
    });
  }

  const fetcher: typeof fetch = async (input, init = {}) => {
    const url = new URL(String(input), 'http://localhost');
    const fakeEndpoint = fakeEndpoints[url.pathname];
    if (fakeEndpoint) {
      const { method = 'GET', body, signal } = init;
      const response = fakeEndpoint({ method, body: String(body ?? ''), query: url.searchParams, signal });
      return unlessAborted(response, signal);
    }
    if (url.pathname === '/app-config.json') return Response.json({ apiBaseUrl: API });
    return requestService(url, init);
  };

  /**
   * Makes a package with these files available for installation. Files in `damagedPaths` do not match their digests in
   * the manifest.
   */
  function publish(
    icao: string,
    packageVersion: string,
    files: Record<string, string>,
    damagedPaths: readonly string[] = [],
  ): void {
    const entries = Object.entries(files).map(([path, content]) => {
      const file = join(folders.packages, icao, path);
      const damagedContent = `!${content.slice(1)}`;
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, damagedPaths.includes(path) ? damagedContent : content);
      const sha256 = createHash('sha256').update(content).digest('hex');
      return { path, apiPath: `/api/${path.replace('.json', '')}`, bytes: Buffer.byteLength(content), sha256 };
    });
    const manifest = { icao, packageVersion, rendererContract: 'airport-scene-v3', files: entries };
    writeFileSync(join(folders.packages, icao, 'manifest.json'), JSON.stringify(manifest));
  }

  return { fetcher, folders, publish, close: () => rmSync(root, { recursive: true, force: true }) };
}
