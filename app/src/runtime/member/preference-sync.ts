import { isRecord } from '../../core/shape';
import { isSeen, onSight } from '../page/sight';
import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { PRESETS_KEY_START } from '../settings/camera-preset-store';
import { type DisplaySettings, getDisplaySettings } from '../settings/display-settings';
import { getSoundSettings, type SoundSettings } from '../settings/sound-settings-store';
import { readStored, writeStored } from '../settings/storage';
import { createCameraViewCache } from './camera-view-cache';
import { getMemberClient, type Member, type MemberClient, type MemberState } from './client';
import { writeMemberProfile } from './profile';
import { createSentChoices } from './sent-choices';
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
  let settings: MemberSettings = {}; // as the account has them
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

  function watchViews(): void {
    let note = cache.owner ? '帳號視角已暫存，連線後同步。' : '訪客視角保存在此裝置。';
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

  function markDirty(): void {
    dirty = true;
    revision++;
    failures = 0;
    scheduleUpload(QUIET_MS);
  }

  // ── To the account ──

  function scheduleUpload(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      void upload();
    }, delayMs);
  }

  async function upload(): Promise<void> {
    const isPossible = account && cache.owner === account && client.state.available && isSeen();
    if (!dirty || uploading || !isPossible) return;
    uploading = true;
    const sent = { generation, revision };
    report('正在同步會員視角、畫面與音效設定…');
    try {
      const merged = mergeSettings();
      sentChoices.add(account!, merged);
      const answer = await client.request('/preferences', { settings: merged, version: cache.version }, 'PUT');
      if (generation === sent.generation) accept(answer, revision !== sent.revision);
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
    const known = isRecord(settings['sounds']) ? settings['sounds'] : {};
    return { ...settings, views: cache.read(), mode, sounds: { ...known, ...sounds } };
  }

  function accept(answer: unknown, changedMeanwhile: boolean): void {
    if (!isRecord(answer) || !isRecord(answer['settings']) || !Number.isInteger(answer['settings_version']))
      throw new Error('The answer holds no settings');
    const next = readSettings(answer);
    const isRefused = answer['conflict'] === true;
    const conflict = isRefused && !sentChoices.includes(account!, next.settings);
    const stillDirty = changedMeanwhile || isRefused;
    // First of all: a device that cannot keep the new views must not call itself up to date, or its old ones win later.
    cache.accepted(next.version, { conflict, views: next.settings['views'], stillDirty });
    settings = next.settings;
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
      if (cache.owner !== account || readSettings(member).version > cache.version) takeNewer(member);
      else if (dirty && timer === undefined) {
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
  events.addEventListener(
    'storage',
    (event) => {
      if ((event as StorageEvent).key?.startsWith(PRESETS_KEY_START)) watchViews();
    },
    { signal },
  );
  onSight((seen) => seen && dirty && scheduleUpload(QUIET_MS), signal);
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
