// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../../../host/world/random';
import { asRecord } from '../../core/readers';
import type { AirportAppRuntime } from '../runtime-object';
import { createCameraPresetStore } from '../settings/camera-preset-store';
import { createDisplaySettingsStore } from '../settings/display-settings';
import { createSoundSettings } from '../settings/sound-settings-store';
import { createMemberClient } from './client';
import { startMemberPreferenceSync } from './preference-sync';
import type { MemberSettings } from './settings';
import { createWindows } from './windows.fixture';

/** Number of random sessions. More of them find rarer faults: `WALKS=5000 npx vitest run preference-walks`. */
const SESSIONS = Number(process.env['WALKS'] ?? 100);
const STEPS = 25;
const PAUSES_MS = [50, 300, 700, 1500, 5000, 20_000]; // between two steps, varied by up to 50 %
const MAX_WINDOWS = 3;
const LAG_MS = 3; // until a change of the storage reaches the other windows
const MEMBERS = ['lin@example.tw', 'chen@example.tw'] as const;
const GUEST = '';
const VIEW = { position: [0, 200, 0], target: [0, 0, 0], fov: 50 } as const;
/**
 * The starting choices in `runRandomSession` (no views, mode "auto", metro on) repeat these
 * values. If one is changed without the other, members who change nothing would fail the test.
 */
const FIRST_SETTINGS: MemberSettings = { views: {}, mode: 'auto', sounds: { metro: true } };

/** `maxDelayMs` applies to each way. `failureRate` is the share of lost requests, `lossRate` that of lost responses. */
const NETWORKS = {
  fast: { maxDelayMs: 20, failureRate: 0, lossRate: 0 },
  slow: { maxDelayMs: 3000, failureRate: 0, lossRate: 0 },
  failing: { maxDelayMs: 300, failureRate: 0.7, lossRate: 0 },
  losing: { maxDelayMs: 1000, failureRate: 0, lossRate: 0.7 },
};

/**
 * The async variant lets promise callbacks run between timers, so a mocked request can pass
 * through both of its delays within a single wait.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

type Roll = () => number;

/** Mocks the member service for the windows of one browser, which share a session. */
function createService(roll: Roll) {
  // Both members start with the same settings object. That works because `change` and `elsewhere`
  // replace a map entry instead of modifying the settings in it.
  const accounts = new Map(MEMBERS.map((email) => [email as string, { version: 1, settings: FIRST_SETTINGS }]));
  let session = { email: GUEST, csrf: 'first', isOver: false };
  const service = {
    accounts,
    network: 'fast' as keyof typeof NETWORKS,
    get email() {
      return session.email;
    },
    // Creates a new session object rather than altering the old one, so a request already under
    // way still belongs to the session that sent it.
    enter(email: string): void {
      session = { email, csrf: String(roll()), isOver: false };
    },
    fetch: (async (url: string, { method = 'GET', headers, body }: RequestInit = {}) => {
      // Read once per request, so a later `travel` step does not alter a request that is already
      // under way.
      const { maxDelayMs, failureRate, lossRate } = NETWORKS[service.network];
      const sender = session; // sent by the browser as a cookie
      await delay(maxDelayMs * roll());
      // A request lost here has had no effect on the account. One lost after the answer was
      // computed has: the upload is stored and the version raised, yet the client sees the same
      // error and may send it again.
      if (roll() < failureRate) throw new TypeError('Failed to fetch');
      // Checked after the delay, so a change that was sent before a logout but arrives after it
      // gets a 403.
      const isTrusted = new Headers(headers).get('X-Member-CSRF') === sender.csrf && !sender.isOver;
      const [status, answer] =
        method === 'GET' ? [200, stateOf(sender)] : isTrusted ? change(url, sender, String(body)) : [403, {}];
      await delay(maxDelayMs * roll());
      if (roll() < lossRate) throw new TypeError('Failed to fetch');
      return Response.json(answer, { status });
    }) as typeof fetch,
  };
  const delay = (ms: number) => new Promise((done) => setTimeout(done, ms));

  function stateOf({ email, csrf, isOver }: typeof session) {
    const { settings, version } = accounts.get(email) ?? {};
    // For a guest or an ended session, the spread adds nothing and the answer holds just the
    // token.
    return { csrf, ...(settings && !isOver && { member: { email, settings, settings_version: version } }) };
  }

  function change(url: string, sender: typeof session, body: string): [number, object] {
    if (url.endsWith('/logout')) {
      sender.isOver = true;
      // If somebody has entered in the meantime, a late logout ends its own session and leaves the
      // newer one alone.
      if (sender === session) service.enter(GUEST);
      return [200, {}];
    }
    const { email } = sender;
    const { settings, version } = JSON.parse(body);
    // An upload based on version 1 of an account at version 1 is stored as version 2. A second one
    // still based on version 1 is refused with 409 and gets back the stored settings with version
    // 2.
    const conflict = version !== accounts.get(email)!.version;
    if (!conflict) accounts.set(email, { settings, version: version + 1 });
    const kept = accounts.get(email)!;
    return [conflict ? 409 : 200, { conflict, settings: kept.settings, settings_version: kept.version }];
  }
  return service;
}

function openWindow({ storage, events }: ReturnType<ReturnType<typeof createWindows>>, fetcher: typeof fetch) {
  const runtime: Partial<AirportAppRuntime> = {};
  const client = createMemberClient({ fetch: fetcher, events });
  const display = createDisplaySettingsStore({ storage, events });
  const sound = createSoundSettings({ storage, events });
  const views = createCameraPresetStore(storage, 'RCTP', events);
  startMemberPreferenceSync({ client, display, sound, runtime, events, storage: () => storage });
  return {
    client,
    display,
    sound,
    views,
    isReady: () => runtime.cameraPresetSync?.ready === true,
    /** Email of the account that owns the active views, or `GUEST`. */
    owner: (): string => JSON.parse(storage.getItem('airport-app-camera-owner-v1') ?? '{}').owner ?? GUEST,
    shown: (): Choices => ({
      views: views.list().map(({ name }) => name),
      mode: display.mode,
      metro: sound.state.metro,
    }),
    // The page event comes first, so that the sync drops its subscriptions and its upload timer
    // before the stores and the client are disposed. Changes that are still waiting stay in the
    // storage shared with the other windows.
    close(): void {
      events.dispatchEvent(new Event('pagehide'));
      for (const part of [client, display, sound]) part.dispose();
    },
  };
}

type Choices = { views: string[]; mode: string; metro: boolean };

/**
 * Brings the account's settings into the shape that `shown` returns, so both can be compared with
 * the same expected choices. Views are compared by name and order, not by id or position.
 */
const readAccountChoices = ({ views, mode, sounds }: MemberSettings): Choices => ({
  views: ((asRecord(views)['RCTP'] ?? []) as { name: string }[]).map(({ name }) => name),
  mode: String(mode),
  metro: asRecord(sounds)['metro'] === true,
});

/** Simulates random actions in several windows. Returns the choices that each owner sees at the end, and has made. */
async function runRandomSession(seed: number) {
  let rolls = 0;
  // The steps, the pauses and the service share this one counter. An extra roll anywhere shifts
  // all later ones, so the same seed then gives a different session.
  const roll = () => seededRandom(seed, rolls++);
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(roll() * items.length)]!;
  const service = createService(roll);
  const browser = createWindows(LAG_MS);
  const open = () => openWindow(browser(), service.fetch);
  const windows = [open()];
  const intended = new Map<string, Choices>(
    [...MEMBERS, GUEST].map((owner) => [owner, { views: [], mode: 'auto', metro: true }]),
  );
  let saved = 0;

  type Step = (window: ReturnType<typeof open>, own: Choices) => unknown;
  // Steps that change a setting also record it in `own`, the entry of `intended` for the window's
  // owner. A step that has nothing to do must return before it touches `own`.
  const steps: Record<string, Step> = {
    save({ views, isReady }, own) {
      if (!isReady() || views.list().length === 5) return;
      own.views.push(`${++saved}`);
      views.add(`${saved}`, VIEW);
    },
    remove({ views, isReady }, own) {
      const [view] = views.list();
      if (!view || !isReady()) return;
      own.views = own.views.filter((name) => name !== view.name);
      views.remove(view.id);
    },
    choose({ display }, own) {
      own.mode = display.mode === 'auto' ? 'quality' : 'auto';
      display.setMode(own.mode);
    },
    mute({ sound }, own) {
      own.metro = !sound.state.metro;
      sound.set('metro', own.metro);
    },
    /** Notifies the other windows, or leaves it to them to find out. */
    signIn({ client }) {
      if (service.email) return;
      service.enter(pick(MEMBERS));
      void pick([client.changed, client.refresh])();
    },
    signOut({ client }) {
      // The rejection is swallowed because the network may lose the request or the answer. In the
      // latter case the service has ended the session while this client still shows the member.
      if (client.state.member) client.request('/logout', {}).then(client.changed, () => undefined);
    },
    look: ({ client }) => void client.refresh(),
    open() {
      if (windows.length < MAX_WINDOWS) windows.push(open());
    },
    close(window) {
      if (windows.length > 1) windows.splice(windows.indexOf(window), 1)[0]!.close();
    },
    travel() {
      service.network = pick(Object.keys(NETWORKS) as (keyof typeof NETWORKS)[]);
    },
    /** Another device changes the views, but only while all changes made here are uploaded. */
    async elsewhere() {
      const { email } = service;
      const { settings, version } = service.accounts.get(email) ?? {};
      const own = intended.get(email)!;
      // With a change still waiting here, the result would depend on which device wins, and `own`
      // could not be predicted.
      if (!settings || JSON.stringify(readAccountChoices(settings)) !== JSON.stringify(own)) return;
      // Removes the first view, or adds one if there are none: ["3", "4"] becomes ["4"].
      const [first, ...others] = (asRecord(settings['views'])['RCTP'] ?? []) as { name: string }[];
      const views = first ? others : [{ id: `${++saved}`, name: `${saved}`, ...VIEW }];
      own.views = views.map(({ name }) => name);
      service.accounts.set(email, { version: version! + 1, settings: { ...settings, views: { RCTP: views } } });
      service.network = 'fast';
      // Requests that began on the slow network take up to 6 seconds for both ways, so they are
      // over before the windows ask for the new version.
      await wait(20_000);
      for (const { client } of windows) void client.refresh();
      await wait(1000);
    },
  };
  // Of the 16 entries, 4 are `save` and 2 each are `choose` and `mute`, so a quarter of the steps
  // save a view.
  const likely = [...Object.keys(steps), 'save', 'save', 'save', 'choose', 'mute'];
  const log: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const [name, window] = [pick(likely), pick(windows)];
    // While windows still see different owners, it is not defined to whom a change belongs.
    if (new Set(windows.map(({ owner }) => owner())).size > 1) await wait(LAG_MS);
    log.push(`${name} in ${windows.indexOf(window)} of ${windows.length} as ${window.owner() || 'guest'}`);
    await steps[name]!(window, intended.get(window.owner())!);
    // A pause of 300 becomes 150 to 450 ms, which is shorter than the upload delay of 600 ms, so
    // the next step can come before the upload starts.
    await wait(pick(PAUSES_MS) * (0.5 + roll()));
  }

  service.network = 'fast';
  // Leaves time for planned retries: the longest pause, after the third failure in a row, is 1000
  // * 2 ** 3 = 8000 ms.
  await wait(60_000);
  const seen: Record<string, Choices[]> = {};
  // Signs in each owner in turn, because a window uploads waiting changes just for the account
  // that is signed in. For members, the service's own copy is added after those of the windows.
  for (const owner of [...MEMBERS, GUEST]) {
    service.enter(owner);
    for (const { client } of windows) void client.changed();
    await wait(60_000);
    const account = service.accounts.get(owner);
    seen[owner] = [...windows.map(({ shown }) => shown()), ...(account ? [readAccountChoices(account.settings)] : [])];
  }
  for (const window of windows) window.close();
  return { log, seen, intended };
}

test('random actions in several windows over a bad network lose no choice of any owner', async () => {
  for (let seed = 1; seed <= SESSIONS; seed++) {
    const { log, seen, intended } = await runRandomSession(seed);
    const views = seen[GUEST]!.map((kept) => kept.views); // guests keep the current mode and sounds
    const found = { ...seen, [GUEST]: views };
    // Repeats the owner's choices once per copy seen. With three windows, a member needs four
    // equal copies.
    const expected = Object.fromEntries(
      [...intended].map(([owner, own]) => [owner, seen[owner]!.map(() => (owner ? own : own.views))]),
    );
    // The seed and log are the same on both sides, so they cannot cause a failure, but they
    // accompany the values that do.
    expect({ seed, log, found }).toEqual({ seed, log, found: expected });
  }
});
