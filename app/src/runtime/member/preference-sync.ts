import { fields, isRecord } from '../../core/shape';
import { isSeen, onSight } from '../page/sight';
import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { PRESETS_KEY_START } from '../settings/camera-preset-store';
import { type DisplaySettings, getDisplaySettings } from '../settings/display-settings';
import { getSoundSettings, type SoundSettings } from '../settings/sound-settings-store';
import { readStored, writeStored } from '../settings/storage';
import { createCameraViewCache } from './camera-view-cache';
import { getMemberClient, type Member, type MemberClient, type MemberState } from './client';
import { writeMemberProfile } from './profile';
import { createSentChoices, haveSameChoices } from './sent-choices';
import { type MemberSettings, readSettings, SYNCED_SOUNDS } from './settings';
import { createUnsyncedChoices } from './unsynced-choices';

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
const LONGEST_SCOPE = 320;

const QUIET_MS = 600; // several changes in a row are one upload
const RETRY = { firstMs: 1000, longestMs: 60_000, failures: 4 };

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
  const unsynced = createUnsyncedChoices(storage);
  const sentChoices = createSentChoices(storage);
  let isKnown = false; // whether somebody, or nobody, is signed in
  let account: string | undefined;
  /** Counts the accounts of this page: an answer for an earlier one is dropped. */
  let generation = 0;
  /** As this page last got them from the account, with their version. Another window may know newer ones. */
  let settings: MemberSettings = {};
  let version = 0;
  let dirty = false;
  let revision = 0;
  let failures = 0;
  let uploading = false;
  let applying = false;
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
  let lastChoices = JSON.stringify(ownChoices());

  function watchChoices(): void {
    const choices = JSON.stringify(ownChoices());
    if (choices === lastChoices) return;
    lastChoices = choices;
    if (applying) return;
    if (cache.owner) unsynced.keep(cache.owner, cache.version, ownChoices());
    if (account) markDirty();
  }

  const viewsNote = () => (cache.owner ? '帳號視角已暫存，連線後同步。' : '訪客視角保存在此裝置。');

  function watchViews(): void {
    let note = viewsNote();
    let isMarked = true;
    try {
      cache.changed();
    } catch (cause) {
      console.warn('The saved views could not be marked for the account', cause);
      isMarked = false;
      note = '無法保存視角同步狀態，請確認裝置儲存空間。';
    }
    if (account) markDirty();
    if (!account || !isMarked) report(note, true);
  }

  /**
   * Another window changed the views, and marks them itself: its changes arrive one key after the other, so that what
   * is stored now may be half another owner's. By the time of the upload the mark is here, too.
   */
  function watchOtherWindows({ key }: StorageEvent): void {
    if (!key?.startsWith(PRESETS_KEY_START)) return;
    if (account) expectUpload();
    else report(viewsNote(), true);
  }

  function markDirty(): void {
    dirty = true;
    expectUpload();
  }

  function expectUpload(): void {
    revision++;
    failures = 0;
    scheduleUpload(QUIET_MS);
  }

  // ── To the account ──

  /** Made here, or in another window that may be closed by now. */
  const hasNews = () => dirty || (account !== undefined && cache.owner === account && cache.dirty);

  function scheduleUpload(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      void upload();
    }, delayMs);
  }

  async function upload(): Promise<void> {
    if (!hasNews() || uploading || cache.owner !== account || !client.state.available || !isSeen()) return;
    dirty = true;
    uploading = true;
    const sent = { generation, revision };
    report('正在同步會員視角、畫面與音效設定…');
    try {
      const merged = mergeSettings();
      sentChoices.add(account!, merged);
      const answer = await client.request('/preferences', { settings: merged, version }, 'PUT');
      const isSameAccount = generation === sent.generation && cache.owner === account; // in every window
      if (isSameAccount) accept(answer, merged, revision !== sent.revision);
    } catch (cause) {
      console.warn('The settings did not reach the account', cause);
      if (generation === sent.generation) {
        failures++;
        report('暫時無法同步；視角已保存在此裝置，連線後重試。');
      }
    } finally {
      uploading = false;
      if (dirty && failures < RETRY.failures) scheduleUpload(Math.min(RETRY.longestMs, RETRY.firstMs * 2 ** failures));
    }
  }

  function mergeSettings(): MemberSettings {
    const { mode, sounds } = ownChoices();
    const views = { ...fields(settings['views']), ...cache.read() }; // a newer app may know more airports
    return { ...settings, views, mode, sounds: { ...fields(settings['sounds']), ...sounds } };
  }

  function accept(answer: unknown, sent: MemberSettings, changedMeanwhile: boolean): void {
    if (!isRecord(answer) || !isRecord(answer['settings']) || !Number.isInteger(answer['settings_version']))
      throw new Error('The answer holds no settings');
    const next = readSettings(answer);
    const isRefused = answer['conflict'] === true;
    const isOurs = next.version === cache.version || sentChoices.includes(account!, next.settings);
    const conflict = isRefused && !isOurs;
    // another window may have been faster with the same
    const stillDirty = changedMeanwhile || (isRefused && !haveSameChoices(sent, next.settings));
    // First of all: a device that cannot keep the new views must not call itself up to date, or its old ones win later.
    cache.accepted(next.version, { conflict, views: next.settings['views'], stillDirty });
    ({ settings, version } = next);
    failures = 0;
    dirty = !conflict && stillDirty;
    if (dirty) unsynced.keep(account!, next.version, ownChoices());
    else unsynced.drop(account!);
    if (conflict) {
      apply(settings);
      report('已套用其他裝置更新的會員視角與設定。');
    } else {
      report(dirty ? '會員視角有新變更，正在等候同步…' : '視角、畫面與音效設定已同步至會員。');
    }
  }

  // ── From the account ──

  function apply({ mode, sounds, profile }: MemberSettings): void {
    applying = true;
    try {
      if (typeof mode === 'string' && mode !== display.mode) display.setMode(mode);
      for (const key of SYNCED_SOUNDS) {
        const wanted = isRecord(sounds) ? sounds[key] : undefined;
        if (typeof wanted === 'boolean' && wanted !== sound.state[key]) sound.set(key, wanted);
      }
      const { name, avatar } = isRecord(profile) ? profile : {};
      writeMemberProfile({ name, avatar: typeof avatar === 'string' ? avatar : null }, storage, events);
    } finally {
      applying = false;
    }
  }

  /** The newer version is this device's own upload: what was chosen here since then still holds. */
  function keepAgainst(version: number, owner: string): void {
    if (cache.owner !== owner) return;
    const chosen = unsynced.find(owner, cache.version);
    if (chosen) unsynced.keep(owner, version, chosen);
    cache.accepted(version, { conflict: false, views: undefined, stillDirty: cache.dirty });
  }

  /** Takes an account's settings over, or a guest's views. What was chosen here against the same settings wins. */
  function take(member: Member | undefined): void {
    const next = readSettings(member);
    if (member && next.version > cache.version && sentChoices.includes(member.email, next.settings))
      keepAgainst(next.version, member.email);
    const chosen = member && unsynced.find(member.email, next.version);
    settings = next.settings;
    const sounds = { ...(isRecord(settings['sounds']) ? settings['sounds'] : {}), ...chosen?.sounds };
    apply(chosen ? { ...settings, mode: chosen.mode, sounds } : settings);
    const isNew = next.version === 0 && Object.keys(settings).length === 0;
    const hasOwnViews = cache.reconcile(member?.email, settings, next.version);
    version = next.version; // not before: views that could not be kept are tried again
    dirty = member !== undefined && (hasOwnViews || chosen !== undefined || isNew);
    if (member && !chosen) unsynced.drop(member.email); // chosen against settings that are no more
  }

  function enter(member: Member | undefined): void {
    announce(member?.email ?? GUEST, !isKnown);
    isKnown = true;
    account = member?.email;
    generation++;
    clearTimeout(timer);
    timer = undefined;
    dirty = false;
    failures = 0;
    try {
      take(member);
    } catch (cause) {
      console.warn('The saved views of this account could not be kept', cause);
      report('無法載入帳號視角，請確認裝置儲存空間後重新開啟 App。', false);
      return;
    }
    if (!member) report('尚未登入，使用此裝置的訪客視角與設定。', true);
    else if (!dirty) report('已載入會員視角，與網頁帳號共用。', true);
    else {
      report('已載入會員設定，正在同步此裝置的視角。', true);
      scheduleUpload(QUIET_MS);
    }
  }

  function takeNewer(member: Member): void {
    try {
      take(member);
    } catch (cause) {
      console.warn('The newer views of this account could not be kept', cause);
      report('無法更新此裝置的視角，請確認儲存空間。', false);
      return;
    }
    report('已同步其他裝置的會員視角與設定。', true);
    if (dirty) scheduleUpload(QUIET_MS);
  }

  function follow({ ready, available, member }: MemberState): void {
    if (!ready) return;
    if (!available) {
      const note = cache.owner
        ? '目前離線，使用此裝置已保存的帳號視角。'
        : '會員服務暫時不可用，訪客視角保存在此裝置。';
      report(note, true);
    } else if (!isKnown || member?.email !== account) {
      enter(member);
    } else if (member && !uploading) {
      // Views that could not be kept still belong to somebody else, or to an older version: this tries again.
      // An answer from before another window's upload would take back what was uploaded.
      const newest = readSettings(member).version;
      if (cache.owner !== account || (newest > version && newest >= cache.version)) takeNewer(member);
      else if (hasNews() && timer === undefined) {
        failures = 0;
        scheduleUpload(QUIET_MS);
      }
    }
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
  if (lastScope === GUEST || (lastScope?.includes('@') && lastScope.length < LONGEST_SCOPE)) {
    runtime.guidanceOwner = lastScope;
    runtime.memberScope = lastScope;
  }
  report('正在讀取會員視角…', false);

  const listening = new AbortController();
  const { signal } = listening;
  const unsubscribes = [display.subscribe(watchChoices), sound.subscribe(watchChoices), client.subscribe(follow)];
  events.addEventListener('airport-camera-presets-changed', watchViews, { signal });
  events.addEventListener('storage', (event) => watchOtherWindows(event as StorageEvent), { signal });
  onSight((seen) => seen && hasNews() && scheduleUpload(QUIET_MS), signal);
  events.addEventListener(
    'pagehide',
    () => {
      listening.abort();
      for (const unsubscribe of unsubscribes) unsubscribe();
      clearTimeout(timer);
      generation++;
      dirty = false; // an upload under way ends without another one; what is unsynced is marked on the device
    },
    { once: true },
  );
}
