import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createHostClock } from '../server/clock';
import { mountNativeServices } from '../server/native-services';
import { createRouter } from '../server/router';

export const API = 'https://api.test';

type Request = { method: string; body: string; query: URLSearchParams; signal?: AbortSignal | null | undefined };
type Fake = (request: Request) => Response | Promise<Response>;

/**
 * Starts the host's real services with an empty device, for tests. Requests are passed to them directly, without a
 * network. `now` returns the host's time.
 */
export async function startTestHost(answers: Record<string, Fake> = {}, now = () => Date.now()) {
  const root = mkdtempSync(join(tmpdir(), 'quillbay-host-'));
  const folders = { state: join(root, 'state'), packages: join(root, 'packages') };
  const { router, answer } = createRouter({ folders, clock: createHostClock({}, now) });
  await mountNativeServices(router);
  let cookie = '';

  const fetcher: typeof fetch = async (input, init = {}) => {
    const url = new URL(String(input), 'http://localhost');
    const { method = 'GET', body, signal } = init;
    const fake = answers[url.pathname];
    if (fake)
      return Promise.race([
        fake({ method, body: String(body ?? ''), query: url.searchParams, signal }),
        new Promise<never>((_, stop) => signal?.addEventListener('abort', () => stop(new Error('aborted')))),
      ]);
    if (url.pathname === '/app-config.json') return Response.json({ apiBaseUrl: API });
    const given = [...new Headers(init.headers)].map(([name, value]) => [name.toLowerCase(), value]);
    const headers = { ...Object.fromEntries(given), cookie };
    const answered = await answer({
      method,
      path: decodeURIComponent(url.pathname),
      query: url.searchParams,
      headers,
      body: body ? JSON.parse(String(body)) : undefined,
    });
    cookie = answered.headers?.['Set-Cookie']?.split(';')[0] ?? cookie;
    const content = answered.bytes ? new Uint8Array(answered.bytes) : JSON.stringify(answered.json ?? null);
    const { Date: date = '' } = answered.headers ?? {};
    return new Response(content, {
      status: answered.status,
      headers: { 'Content-Type': 'application/json', Date: date },
    });
  };

  /**
   * Makes a package with these files available for installation. The digests of the files named in `broken` are wrong.
   */
  function publish(icao: string, packageVersion: string, files: Record<string, string>, broken: string[] = []): void {
    const entries = Object.entries(files).map(([path, content]) => {
      const file = join(folders.packages, icao, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, broken.includes(path) ? content.replace(/./, '!') : content);
      const sha256 = createHash('sha256').update(content).digest('hex');
      return { path, apiPath: `/api/${path.replace('.json', '')}`, bytes: Buffer.byteLength(content), sha256 };
    });
    const manifest = { icao, packageVersion, rendererContract: 'airport-scene-v3', files: entries };
    writeFileSync(join(folders.packages, icao, 'manifest.json'), JSON.stringify(manifest));
  }

  return { fetcher, folders, publish, close: () => rmSync(root, { recursive: true, force: true }) };
}
