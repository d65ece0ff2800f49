// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chance } from '../../../../host/world/random';
import { asRecord } from '../../core/readers';
import type { AirportAppRuntime } from '../runtime-object';
import { createCameraPresetStore } from '../settings/camera-preset-store';
import { createDisplaySettingsStore } from '../settings/display-settings';
import { createSoundSettings } from '../settings/sound-settings-store';
import { createMemberClient } from './client';
import { startMemberPreferenceSync } from './preference-sync';
import type { MemberSettings } from './settings';
import { createWindows } from './windows.fixture';

/** More of them show what is rarer: `WALKS=5000 npx vitest run preference-walks`. */
const WALKS = Number(process.env['WALKS'] ?? 100);
const STEPS = 25;
const PAUSES_MS = [50, 300, 700, 1500, 5000, 20_000]; // between two steps, half as long up to half as long again
const MAX_WINDOWS = 3;
const LAG_MS = 3; // until the other windows see what one stored
const MEMBERS = ['lin@example.tw', 'chen@example.tw'] as const;
const GUEST = '';
const VIEW = { position: [0, 200, 0], target: [0, 0, 0], fov: 50 } as const;
const FIRST_SETTINGS: MemberSettings = { views: {}, mode: 'auto', sounds: { metro: true } };

/** How long a request takes each way at most, and how often it does not arrive or its answer gets lost. */
const NETWORKS = {
  fast: { maxDurationMs: 20, fails: 0, loses: 0 },
  slow: { maxDurationMs: 3000, fails: 0, loses: 0 },
  failing: { maxDurationMs: 300, fails: 0.7, loses: 0 },
  losing: { maxDurationMs: 1000, fails: 0, loses: 0.7 },
};

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

type Roll = () => number;

/** The member service as the windows of one browser reach it: all with the same session. */
function createService(roll: Roll) {
  const accounts = new Map(MEMBERS.map((email) => [email as string, { version: 1, settings: FIRST_SETTINGS }]));
  let session = { email: GUEST, csrf: 'first', isOver: false };
  const service = {
    accounts,
    network: 'fast' as keyof typeof NETWORKS,
    get email() {
      return session.email;
    },
    enter(email: string): void {
      session = { email, csrf: String(roll()), isOver: false };
    },
    fetch: (async (url: string, { method = 'GET', headers, body }: RequestInit = {}) => {
      const { maxDurationMs, fails, loses } = NETWORKS[service.network];
      const sender = session; // the browser adds it
      await wayOf(maxDurationMs * roll());
      if (roll() < fails) throw new TypeError('Failed to fetch');
      const isTrusted = new Headers(headers).get('X-Member-CSRF') === sender.csrf && !sender.isOver;
      const [status, answer] =
        method === 'GET' ? [200, stateOf(sender)] : isTrusted ? change(url, sender, String(body)) : [403, {}];
      await wayOf(maxDurationMs * roll());
      if (roll() < loses) throw new TypeError('Failed to fetch');
      return Response.json(answer, { status });
    }) as typeof fetch,
  };
  const wayOf = (ms: number) => new Promise((done) => setTimeout(done, ms));

  function stateOf({ email, csrf, isOver }: typeof session) {
    const { settings, version } = accounts.get(email) ?? {};
    return { csrf, ...(settings && !isOver && { member: { email, settings, settings_version: version } }) };
  }

  function change(url: string, sender: typeof session, body: string): [number, object] {
    if (url.endsWith('/logout')) {
      sender.isOver = true;
      if (sender === session) service.enter(GUEST);
      return [200, {}];
    }
    const { email } = sender;
    const { settings, version } = JSON.parse(body);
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
    /** To whom the views belong that the window shows. */
    owner: (): string => JSON.parse(storage.getItem('airport-app-camera-owner-v1') ?? '{}').owner ?? GUEST,
    shown: (): Kept => ({
      views: views.list().map(({ name }) => name),
      mode: display.mode,
      metro: sound.state.metro,
    }),
    close(): void {
      events.dispatchEvent(new Event('pagehide'));
      for (const part of [client, display, sound]) part.dispose();
    },
  };
}

type Kept = { views: string[]; mode: string; metro: boolean };

const keptOn = ({ views, mode, sounds }: MemberSettings): Kept => ({
  views: ((asRecord(views)['RCTP'] ?? []) as { name: string }[]).map(({ name }) => name),
  mode: String(mode),
  metro: asRecord(sounds)['metro'] === true,
});

/** What people do in some windows of one browser. Answers what they saw in the end, and what each of them had done. */
async function walk(seed: number) {
  let rolls = 0;
  const roll = () => chance(seed, rolls++);
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(roll() * items.length)]!;
  const service = createService(roll);
  const browser = createWindows(LAG_MS);
  const open = () => openWindow(browser(), service.fetch);
  const windows = [open()];
  const done = new Map<string, Kept>(
    [...MEMBERS, GUEST].map((owner) => [owner, { views: [], mode: 'auto', metro: true }]),
  );
  let saved = 0;

  type Step = (window: ReturnType<typeof open>, own: Kept) => unknown;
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
    /** The other windows hear of it, or find out when somebody looks at them. */
    signIn({ client }) {
      if (service.email) return;
      service.enter(pick(MEMBERS));
      void pick([client.changed, client.refresh])();
    },
    signOut({ client }) {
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
    /** On another device, while the account knows all that was done here. */
    async elsewhere() {
      const { email } = service;
      const { settings, version } = service.accounts.get(email) ?? {};
      const own = done.get(email)!;
      if (!settings || JSON.stringify(keptOn(settings)) !== JSON.stringify(own)) return;
      const [first, ...others] = (asRecord(settings['views'])['RCTP'] ?? []) as { name: string }[];
      const views = first ? others : [{ id: `${++saved}`, name: `${saved}`, ...VIEW }];
      own.views = views.map(({ name }) => name);
      service.accounts.set(email, { version: version! + 1, settings: { ...settings, views: { RCTP: views } } });
      service.network = 'fast';
      await wait(20_000);
      for (const { client } of windows) void client.refresh();
      await wait(1000);
    },
  };
  const likely = [...Object.keys(steps), 'save', 'save', 'save', 'choose', 'mute'];
  const log: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const [name, window] = [pick(likely), pick(windows)];
    if (new Set(windows.map(({ owner }) => owner())).size > 1) await wait(LAG_MS); // nobody could say whose a change is
    log.push(`${name} in ${windows.indexOf(window)} of ${windows.length} as ${window.owner() || 'guest'}`);
    await steps[name]!(window, done.get(window.owner())!);
    await wait(pick(PAUSES_MS) * (0.5 + roll()));
  }

  service.network = 'fast';
  await wait(60_000);
  const seen: Record<string, Kept[]> = {};
  for (const owner of [...MEMBERS, GUEST]) {
    service.enter(owner);
    for (const { client } of windows) void client.changed();
    await wait(60_000);
    const account = service.accounts.get(owner);
    seen[owner] = [...windows.map(({ shown }) => shown()), ...(account ? [keptOn(account.settings)] : [])];
  }
  for (const window of windows) window.close();
  return { log, seen, done };
}

test('whatever people do in several windows over a bad network, everybody keeps what is theirs', async () => {
  for (let seed = 1; seed <= WALKS; seed++) {
    const { log, seen, done } = await walk(seed);
    const views = seen[GUEST]!.map((kept) => kept.views); // a guest goes on with the mode and sounds of the device
    const found = { ...seen, [GUEST]: views };
    const expected = Object.fromEntries(
      [...done].map(([owner, own]) => [owner, seen[owner]!.map(() => (owner ? own : own.views))]),
    );
    expect({ seed, log, found }).toEqual({ seed, log, found: expected });
  }
});
