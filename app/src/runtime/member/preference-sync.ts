import { asRecord, isRecord } from '../../core/readers';
import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { PRESETS_KEY_START } from '../settings/camera-preset-store';
import { type DisplaySettings, getDisplaySettings } from '../settings/display-settings';
import { getSoundSettings, type SoundKey, type SoundSettings } from '../settings/sound-settings-store';
import { readStored, writeStored } from '../settings/storage';
import { createCameraViewCache } from './camera-view-cache';
import { type Choices, choicesText } from './choices';
import { getMemberClient, type Member, type MemberClient, type MemberState } from './client';
import { writeMemberProfile } from './profile';
import { type MemberSettings, readSettings, SYNCED_SOUNDS } from './settings';

export type PreferenceSyncOptions = {
  client?: MemberClient;
  display?: Pick<DisplaySettings, 'mode' | 'setMode' | 'subscribe'>;
  sound?: Pick<SoundSettings, 'state' | 'set' | 'subscribe'>;
  runtime?: Partial<AirportAppRuntime> | undefined;
  document?: Document;
  events?: EventTarget;
  storage?: () => Storage;
  session?: () => Storage;
};

const SCOPE_KEY = 'airport-guidance-member-scope-v1';
const GUEST = 'guest';
const MAX_SCOPE_LENGTH = 320;

const QUIET_MS = 600; // several changes in a row are one upload
const RETRY = { firstMs: 1000, maxDurationMs: 60_000, failures: 4 };

const flat = ({ mode, sounds }: Partial<Choices>): Readonly<Record<string, unknown>> => ({ mode, ...sounds });

/** Keeps saved views, display mode and sounds of a member the same on all devices. Each page starts it once. */
export function startMemberPreferenceSync({
  client = getMemberClient(),
  display = getDisplaySettings(),
  sound = getSoundSettings(),
  runtime = currentRuntime() ?? {},
  document = globalThis.document,
  events = window,
  storage = () => localStorage,
  session = () => sessionStorage,
}: PreferenceSyncOptions = {}): void {
  const cache = createCameraViewCache(storage);
  const listening = new AbortController();
  const { signal } = listening;
  let isKnown = false; // whether somebody, or nobody, is signed in
  let account: string | undefined;
  /** What this page last got from the account. Another window may know newer settings. */
  let latest = readSettings(undefined);
  /** What was changed last in this window, as it is now, and for whom; none once an upload was due. */
  let changed: { owner: string | undefined; read: () => Partial<Choices> } | undefined;
  let failures = 0;
  let uploading = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function report(text: string, ready = runtime!.cameraPresetSync?.ready ?? false): void {
    runtime!.cameraPresetSync = { ready, status: text };
    events.dispatchEvent(new CustomEvent('airport-member-sync', { detail: { text } }));
    events.dispatchEvent(new Event('airport-app-camera-sync'));
  }

  // ── Changes made here ──

  function ownChoices() {
    const { state } = sound;
    return { mode: display.mode, sounds: Object.fromEntries(SYNCED_SOUNDS.map((key) => [key, state[key]])) };
  }
  let lastChoices = ownChoices();

  /** What the account or another window brings into use is on the record of its owner before; the rest was chosen. */
  function watchChoices(): void {
    const before = flat(lastChoices);
    lastChoices = ownChoices();
    const news = Object.entries(flat(lastChoices)).filter(([key, value]) => value !== before[key]);
    if (!news.length || !cache.owner) return;
    const kept = flat(cache.entryOf(cache.owner)!);
    if (news.every(([key, value]) => value === kept[key])) return;
    expectUpload();
    mark(ownChoices);
  }

  function watchViews(): void {
    expectUpload();
    if (!mark(() => ({ views: cache.read() }))) report('無法保存視角同步狀態，請確認裝置儲存空間。', true);
    else if (!account) report(viewsNote(), true);
  }

  const viewsNote = () => (cache.owner ? '帳號視角已暫存，連線後同步。' : '訪客視角保存在此裝置。');

  function mark(read: () => Partial<Choices>): boolean {
    changed = { owner: cache.owner, read };
    try {
      cache.changed(read());
      return true;
    } catch (cause) {
      console.warn('What changed could not be marked for the account', cause);
      return false;
    }
  }

  /** An answer that reached another window in the moment of the change may have written over its mark. */
  function checkMark(): void {
    const kept = cache.entryOf(cache.owner);
    if (changed && kept && changed.owner === kept.owner) {
      if (choicesText({ ...kept, ...changed.read() }) !== choicesText(kept)) mark(changed.read);
    }
    changed = undefined;
  }

  /** Another window changed the views, and marks them itself. By the time of the upload the mark is here, too. */
  function watchOtherWindows({ key }: StorageEvent): void {
    if (key === null)
      follow(client.state); // everything was cleared, and a member's views are still on the account
    else if (!key.startsWith(PRESETS_KEY_START)) return;
    if (account) expectUpload();
    else report(viewsNote(), true);
  }

  function expectUpload(): void {
    failures = 0;
    scheduleUpload(QUIET_MS);
  }

  // ── To the account ──

  /** Changed here, or in another window that may be closed by now. */
  const hasNews = () => !signal.aborted && account !== undefined && cache.owner === account && cache.dirty;

  function scheduleUpload(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      checkMark();
      void upload();
    }, delayMs);
  }

  async function upload(): Promise<void> {
    if (uploading || !hasNews() || !client.state.available || !isPageVisible()) return;
    uploading = true;
    const owner = account!;
    report('正在同步會員視角、畫面與音效設定…');
    try {
      const settings = mergeSettings();
      const asked = cache.sends(owner, settings);
      const version = Math.min(latest.version, asked); // what is older than the account's must be refused
      const answer = await client.request('/preferences', { settings, version }, 'PUT');
      accept(owner, answer, settings, asked);
    } catch (cause) {
      console.warn('The settings did not reach the account', cause);
      if (account === owner) {
        failures++;
        report('暫時無法同步；視角已保存在此裝置，連線後重試。');
      }
    } finally {
      uploading = false;
      if (hasNews() && failures < RETRY.failures)
        scheduleUpload(Math.min(RETRY.maxDurationMs, RETRY.firstMs * 2 ** failures));
    }
  }

  function mergeSettings(): MemberSettings {
    const { settings } = latest;
    const own = ownChoices();
    const { views, mode = own.mode, sounds } = cache.entryOf(account)!;
    return {
      ...settings,
      views: { ...asRecord(settings['views']), ...views }, // a newer app may know more airports
      mode,
      sounds: { ...asRecord(settings['sounds']), ...own.sounds, ...sounds },
    };
  }

  /** Whoever is signed in by now: the views of that owner are in line with the account. */
  function accept(owner: string, answer: unknown, sent: MemberSettings, asked: number): void {
    if (!isRecord(answer) || !isRecord(answer['settings']) || !Number.isInteger(answer['settings_version']))
      throw new Error('The answer holds no settings');
    const next = readSettings(answer);
    const isRefused = answer['conflict'] === true;
    const isNews = cache.accepted(owner, isRefused ? next.settings : sent, next.version, asked);
    if (account !== owner) return;
    latest = next;
    failures = 0;
    if (isRefused) showProfile(next.settings);
    apply();
    if (hasNews()) report('會員視角有新變更，正在等候同步…');
    else report(isRefused && isNews ? '已套用其他裝置更新的會員視角與設定。' : '視角、畫面與音效設定已同步至會員。');
  }

  // ── From the account ──

  /** Brings into use what a member chose beside the views. A guest goes on with what he finds. */
  function apply(): void {
    if (!cache.owner) return;
    const { mode, sounds = {} } = cache.entryOf(cache.owner)!;
    if (mode && mode !== display.mode) display.setMode(mode);
    for (const [key, wanted] of Object.entries(sounds))
      if (wanted !== sound.state[key as SoundKey]) sound.set(key, wanted);
  }

  function showProfile({ profile }: MemberSettings): void {
    const { name, avatar } = asRecord(profile);
    writeMemberProfile({ name, avatar: typeof avatar === 'string' ? avatar : null }, storage, events);
  }

  function enter(next: string | undefined): void {
    announce(next ?? GUEST, !isKnown);
    isKnown = true;
    account = next;
    latest = readSettings(undefined);
    clearTimeout(timer);
    timer = undefined;
    failures = 0;
  }

  /** Takes an account's settings over, or a guest's views. What was changed here against the same settings wins. */
  function take(member: Member | undefined, isEntering: boolean): void {
    const next = readSettings(member);
    if (next.version >= latest.version) latest = next;
    if (latest.version >= cache.versionOf(account)) showProfile(latest.settings);
    try {
      cache.reconcile(account, latest.settings, latest.version);
    } catch (cause) {
      console.warn('The saved views of this account could not be kept', cause);
      const advice = isEntering
        ? '無法載入帳號視角，請確認裝置儲存空間後重新開啟 App。'
        : '無法更新此裝置的視角，請確認儲存空間。';
      report(advice, false);
      return;
    }
    apply();
    if (!member) report('尚未登入，使用此裝置的訪客視角與設定。', true);
    else if (!isEntering) report('已同步其他裝置的會員視角與設定。', true);
    else report(hasNews() ? '已載入會員設定，正在同步此裝置的視角。' : '已載入會員視角，與網頁帳號共用。', true);
    if (hasNews()) scheduleUpload(QUIET_MS);
  }

  function follow({ ready, available, member }: MemberState): void {
    if (!ready) return;
    if (!available) {
      const note = cache.owner
        ? '目前離線，使用此裝置已保存的帳號視角。'
        : '會員服務暫時不可用，訪客視角保存在此裝置。';
      report(note, true);
      return;
    }
    const isEntering = !isKnown || member?.email !== account;
    if (isEntering) enter(member?.email);
    const isNewer = !uploading && readSettings(member).version > cache.versionOf(account);
    // Also when another window left somebody else's views in use, or this one could not keep the account's.
    if (isEntering || isNewer || cache.owner !== account) take(member, isEntering);
    else if (!uploading && timer === undefined && hasNews()) expectUpload();
  }

  /** Trips, reminders and guidance keep their records apart for each owner. */
  function announce(scope: string, initial: boolean): void {
    writeStored(SCOPE_KEY, scope, session);
    runtime!.guidanceOwner = scope;
    runtime!.memberScope = scope;
    for (const target of [document, events])
      target.dispatchEvent(
        new CustomEvent('airport-member-scope-changed', { detail: { owner: scope, scope, initial } }),
      );
  }

  // ── Start and end ──

  const lastScope = readStored(SCOPE_KEY, session);
  if (lastScope === GUEST || (lastScope?.includes('@') && lastScope.length < MAX_SCOPE_LENGTH)) {
    runtime.guidanceOwner = lastScope;
    runtime.memberScope = lastScope;
  }
  report('正在讀取會員視角…', false);

  const unsubscribes = [display.subscribe(watchChoices), sound.subscribe(watchChoices), client.subscribe(follow)];
  events.addEventListener('airport-camera-presets-changed', watchViews, { signal });
  events.addEventListener('storage', (event) => watchOtherWindows(event as StorageEvent), { signal });
  onVisibilityChange((seen) => seen && hasNews() && scheduleUpload(QUIET_MS), signal);
  events.addEventListener(
    'pagehide',
    () => {
      listening.abort();
      for (const unsubscribe of unsubscribes) unsubscribe();
      clearTimeout(timer);
    },
    { once: true },
  );
}
