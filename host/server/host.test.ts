/*
 * Starts one real host and checks its answers over HTTP: which requests it refuses, and what
 * pages, the bridge script and the configuration contain. All tests share this host, whose clock
 * starts at 21:00 and whose pages come from their sources. Its state and Vite's cache lie in a
 * temporary folder, which is removed after the host has closed.
 */
import { subscribe } from 'node:diagnostics_channel';
import { mkdtempSync, rmSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startHost } from './host';

let host: Awaited<ReturnType<typeof startHost>>;
const scratch = mkdtempSync(join(tmpdir(), 'quillbay-host-test-'));

beforeAll(async () => {
  // Without a `port`, the host takes any free one, so `ask` reads the number from `host.port`.
  host = await startHost({
    pages: 'source',
    stateFolder: scratch,
    cacheDir: join(scratch, 'vite'),
    simulation: { hour: 21 },
  });
});
afterAll(async () => {
  await host.close();
  rmSync(scratch, { recursive: true, force: true });
});

type Asked = { method?: string; headers?: Record<string, string>; body?: string };

/** Sends the path unchanged. `fetch` would normalise it. */
function ask(path: string, { method = 'GET', headers = {}, body }: Asked = {}) {
  return new Promise<{ status: number; text: string }>((done, failed) => {
    const sent = request({ port: host.port, host: '127.0.0.1', path, method, headers }, (answer) => {
      let text = '';
      answer.setEncoding('utf8');
      answer.on('data', (part) => (text += part));
      answer.on('end', () => done({ status: answer.statusCode!, text }));
    });
    sent.on('error', failed);
    sent.end(body);
  });
}

// The paths try to leave their folder with plain, encoded, doubly encoded and backslash
// separators. The others name a folder, contain an invalid escape or are very long.
test.each([
  '/static/../../package.json',
  '/static/..%2f..%2fpackage.json',
  '/static/%2e%2e/%2e%2e/package.json',
  '/static/%252e%252e/%252e%252e/package.json',
  '/static/..\\..\\package.json',
  '/static/..%5c..%5cpackage.json',
  '/__host/packages/../keys/desktop-a.pem',
  '/__host/packages/%2e%2e/keys/desktop-a.pem',
  '/static/',
  '/static/data',
  '/static/%ff',
  `/static/${'long'.repeat(100)}`,
  `/${'long'.repeat(100)}`,
])('%s is refused', async (path) => {
  const { status, text } = await ask(path);
  // Either status will do, since a path can fail as malformed or as not found. The JSON body shows
  // that no file content was sent.
  expect([400, 404]).toContain(status);
  expect(text).toMatch(/^\{"error":/);
});

test('never serves the private keys, even when pages run from their sources', async () => {
  await ask('/app-config.json'); // creates the keys, if they do not exist yet
  // Keys are read from the project's build folder, not from `scratch`, so this is the real
  // location.
  const key = resolve(import.meta.dirname, '../../build/keys/desktop-a.pem');
  for (const query of ['', '?raw', '?url', '?import&raw']) {
    expect((await ask(`/@fs${key}${query}`)).text).not.toContain('PRIVATE KEY');
  }
});

test('accepts only requests from pages of this host and of a reasonable size', async () => {
  expect((await ask('/app-version.json', { headers: { host: 'quillbay.example' } })).status).toBe(403);
  // The Host header stays local here, so the refusal depends on the Origin header alone.
  const foreign = { origin: 'https://quillbay.example', 'content-type': 'application/json' };
  expect((await ask('/__host/clock', { method: 'PUT', headers: foreign, body: '{}' })).status).toBe(403);
  const json = { 'content-type': 'application/json' };
  // The quotes of the JSON string bring the body to 1,048,578 bytes, two more than 1 MiB.
  const big = JSON.stringify('x'.repeat(1024 * 1024));
  expect((await ask('/api/transit/plan', { method: 'POST', headers: json, body: big })).status).toBe(413);
  expect((await ask('/api/transit/plan', { method: 'POST', headers: json, body: '{' })).status).toBe(400);
});

test('does not log an error when a client disconnects during an upload', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The client promises 1000 bytes but writes only 8, so the host is still waiting for the body
  // when the connection breaks.
  const headers = { 'content-type': 'application/json', 'content-length': '1000' };
  // Node publishes the server's own request object on this channel. Subscribing before the request
  // is sent ensures that it isn't missed.
  const received = new Promise<IncomingMessage>((done) =>
    subscribe('http.server.request.start', (message) => done((message as { request: IncomingMessage }).request)),
  );
  const sent = request({ port: host.port, host: '127.0.0.1', path: '/api/transit/plan', method: 'POST', headers });
  // Destroying the request raises an error on the client's side too, which would be uncaught
  // without a listener.
  sent.on('error', () => {});
  sent.write('{"from":');
  const upload = await received;
  sent.destroy();
  await new Promise((done) => upload.once('close', done));
  await new Promise(setImmediate); // by now, reading the request has failed
  expect(told).not.toHaveBeenCalled();
  told.mockRestore();
});

// Only a top-level navigation to a page may come from elsewhere; the same origin may load
// anything. Browsers send "none" when the user opens an address directly.
test.each([
  ['cross-site', 'document', '/', 200],
  ['same-site', 'document', '/airports/RCTP.html', 200],
  ['cross-site', 'document', '/__host/members/state', 403],
  ['same-site', 'document', '/api/flights', 403],
  ['cross-site', 'image', '/__host/members/state', 403],
  ['same-site', 'script', '/__host/bridge.js', 403],
  ['cross-site', 'iframe', '/', 403],
  ['same-origin', 'empty', '/__host/members/state', 200],
  ['same-origin', 'iframe', '/', 200],
  ['none', 'document', '/__host/frame', 200],
])('a %s request for a %s from %s gets the status %i', async (site, target, path, status) => {
  const headers = { 'sec-fetch-site': site, 'sec-fetch-dest': target };
  expect((await ask(path, { headers })).status).toBe(status);
});

test("every page starts with the native bridge and the host's time", async () => {
  for (const path of ['/', '/airports/RCTP.html']) {
    const { text } = await ask(path);
    expect(text.match(/<script[^>]*>/)?.[0]).toBe('<script src="/__host/bridge.js">');
  }
  expect((await ask('/airports/XXXX.html')).status).toBe(404);

  const { text } = await ask('/__host/bridge.js');
  // The match ends at the first closing brace, which is enough because the clock's start is a flat
  // object of numbers.
  const start = JSON.parse(/"__hostClock":(\{.*?\})/.exec(text)![1]!);
  // `start.host` is the moment at which the clock was set, not the current time, so it is exactly
  // 21:00:00 however long the earlier tests took.
  expect(new Date(start.host + 8 * 3_600_000).toISOString()).toMatch(/T21:00:00/);
});

test("the configuration contains this deployment's keys and the four airports", async () => {
  const config = JSON.parse((await ask('/app-config.json')).text);
  expect(Object.keys(config.airports).sort()).toEqual(['RCKH', 'RCMQ', 'RCSS', 'RCTP']);
  expect(config.apiBaseUrl).toMatch(/^https:\/\/[^/]+$/);
  expect(Object.keys(config.trustedKeys)).toHaveLength(2);
  expect(config.publicKey).toBe(config.trustedKeys[config.keyId]);
  expect(config.publicKey).toHaveLength(124);
  // Pages from their sources use no vehicle package, so these members describe an empty one. The
  // digest is then that of zero bytes, which still has 64 hexadecimal digits.
  expect(config.vehicleAssets).toMatchObject({
    packageVersion: expect.stringMatching(/^v1-[0-9a-f]{16}$/),
    engineRevision: expect.stringMatching(/^[0-9a-f]{64}$/),
    manifestSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
});
