import { asRecord, isRecord } from '../../core/readers';
import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { type AirportAppRuntime, currentRuntime } from '../runtime-object';
import { SAVED_VIEWS_KEY_PREFIX } from '../settings/camera-preset-store';
import { type DisplaySettings, getDisplaySettings } from '../settings/display-settings';
import { getSoundSettings, type SoundKey, type SoundSettings } from '../settings/sound-settings-store';
import { readStored, writeStored } from '../settings/storage';
import { createCameraViewCache } from './camera-view-cache';
import { getMemberClient, type Member, type MemberClient, type MemberState } from './client';
import { writeMemberProfile } from './profile';
import { type AccountSettings, type MemberSettings, NO_SETTINGS, readSettings, SYNCED_SOUNDS } from './settings';
import { type SyncedSettings, serializeSyncedSettings } from './synced-settings';

/** The synced settings have two parts, which are read and stored separately. `mode` is the display mode. */
type SettingsPart = 'views' | 'modeAndSounds';
/** A change in this window. `owner` is the member whose settings were changed, or undefined for the guest. */
type LocalChange = { owner: string | undefined; part: SettingsPart };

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

const OWNER_ID_KEY = 'airport-guidance-member-scope-v1';
const GUEST_ID = 'guest';
const MAX_EMAIL_LENGTH = 320;

const UPLOAD_DELAY_MS = 600; // so that several changes in a row cause one upload
const RETRY = { firstMs: 1000, maxMs: 60_000, maxFailures: 4 };

/** Returns one flat object with the display mode and a property for each synced sound. */
const flattenModeAndSounds = ({ mode, sounds }: Partial<SyncedSettings>): Readonly<Record<string, unknown>> => ({
  mode,
  ...sounds,
});

/** Syncs a member's saved views, display mode and sounds between devices. Call once per page. */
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
  const { changed: storeUnsentChange, accepted: storeUploadedSettings, read: readCameraViews } = cache;
  const listeners = new AbortController();
  const { signal } = listeners;
  let isAccountKnown = false; // set once the service has reported a member or a guest
  /** Email of the signed-in member, or undefined for a guest. */
  let account: string | undefined;
  /** Latest settings of the account that this page has received. Another window may know newer ones. */
  let accountSettings = NO_SETTINGS;
  /** The last change in this window, kept until it is certain that no other window has overwritten it. */
  let lastChange: LocalChange | undefined;
  let failureCount = 0;
  let isUploading = false;
  let uploadTimer: ReturnType<typeof setTimeout> | undefined;

  function publishStatus(text: string, { canSaveViews = runtime!.cameraPresetSync?.ready ?? false } = {}): void {
    runtime!.cameraPresetSync = { ready: canSaveViews, status: text };
    events.dispatchEvent(new CustomEvent('airport-member-sync', { detail: { text } }));
    events.dispatchEvent(new Event('airport-app-camera-sync'));
  }

  // ── Changes in this window ──

  function readModeAndSounds() {
    const { state } = sound;
    return { mode: display.mode, sounds: Object.fromEntries(SYNCED_SOUNDS.map((key) => [key, state[key]])) };
  }
  let lastModeAndSounds = flattenModeAndSounds(readModeAndSounds());

  const readSettingsPart = (part: SettingsPart): Partial<SyncedSettings> =>
    part === 'views' ? { views: readCameraViews() } : readModeAndSounds();

  /** Marks the display mode and sounds for upload if the user has changed them in this window. */
  function onModeOrSoundChange(): void {
    const previous = lastModeAndSounds;
    lastModeAndSounds = flattenModeAndSounds(readModeAndSounds());
    const changedSettings = Object.entries(lastModeAndSounds).filter(([key, value]) => value !== previous[key]);
    if (changedSettings.length === 0 || !cache.owner) return;
    // If the new values are already stored, they came from the account or another window, not from the user.
    const storedSettings = flattenModeAndSounds(cache.readCurrentOwnerSettings());
    const areAlreadyStored = changedSettings.every(([key, value]) => value === storedSettings[key]);
    if (areAlreadyStored) return;
    markForUpload('modeAndSounds');
    requestUpload();
  }

  function onViewsChange(): void {
    const isMarkStored = markForUpload('views');
    requestUpload();
    if (!isMarkStored) publishStatus('無法保存視角同步狀態，請確認裝置儲存空間。', { canSaveViews: true });
    else if (!account) publishStatus(localViewsNote(), { canSaveViews: true });
  }

  const localViewsNote = () => (cache.owner ? '帳號視角已暫存，連線後同步。' : '訪客視角保存在此裝置。');

  /** Stores a change as not uploaded yet. Returns false if the storage refuses it. */
  function markForUpload(part: SettingsPart): boolean {
    lastChange = { owner: cache.owner, part };
    try {
      storeUnsentChange(readSettingsPart(part));
      return true;
    } catch (cause) {
      console.warn('Cannot mark a change for upload', cause);
      return false;
    }
  }

  /** Stores this window's latest change again if another window has overwritten it by a change at the same moment. */
  function ensureLastChangeIsStored(): void {
    if (lastChange && isChangeMissingFromCache(lastChange)) markForUpload(lastChange.part);
    lastChange = undefined;
  }

  function isChangeMissingFromCache({ owner, part }: LocalChange): boolean {
    if (owner !== cache.owner) return false;
    const stored = cache.readCurrentOwnerSettings();
    return serializeSyncedSettings({ ...stored, ...readSettingsPart(part) }) !== serializeSyncedSettings(stored);
  }

  /**
   * Schedules an upload after another window has changed the views. They need not be marked for upload here, because
   * that window has done it.
   */
  function onStorageChangeInOtherWindow({ key }: StorageEvent): void {
    const wasStorageCleared = key === null;
    if (wasStorageCleared) applyMemberState(client.state); // loads the member's settings again
    const mayViewsHaveChanged = wasStorageCleared || key.startsWith(SAVED_VIEWS_KEY_PREFIX);
    if (!mayViewsHaveChanged) return;
    if (account) requestUpload();
    else publishStatus(localViewsNote(), { canSaveViews: true });
  }

  function requestUpload(): void {
    failureCount = 0;
    scheduleUpload(UPLOAD_DELAY_MS);
  }

  // ── Upload to the account ──

  /** Whether the member has changes to upload, from this window or from another that may be closed by now. */
  const hasPendingChanges = () => !signal.aborted && account !== undefined && cache.owner === account && cache.dirty;

  function scheduleUpload(delayMs: number): void {
    clearTimeout(uploadTimer);
    uploadTimer = setTimeout(() => {
      uploadTimer = undefined;
      ensureLastChangeIsStored();
      void upload();
    }, delayMs);
  }

  async function upload(): Promise<void> {
    if (isUploading || !hasPendingChanges() || !client.state.available || !isPageVisible()) return;
    isUploading = true;
    const owner = account!;
    publishStatus('正在同步會員視角、畫面與音效設定…');
    try {
      const settings = collectSettingsToUpload();
      const versionAtUpload = cache.versionOf(owner);
      cache.recordUpload(owner, settings, versionAtUpload);
      // `settings` combines this page's last response with this device's storage, and one of the two may be older. With
      // the older version, the service reports a conflict if another device has changed the account since then.
      const baseVersion = Math.min(accountSettings.version, versionAtUpload);
      const response = await client.request('/preferences', { settings, version: baseVersion }, 'PUT');
      const { received, isConflict } = parseUploadResponse(response);
      const settingsOfAccount = isConflict ? received.settings : settings;
      const hasNewSettings = storeUploadedSettings(owner, settingsOfAccount, received.version, versionAtUpload);
      if (account === owner) applyUploadResult(received, { isConflict, hasNewSettings });
    } catch (cause) {
      console.warn('Cannot upload the settings', cause);
      if (account === owner) {
        failureCount++;
        publishStatus('暫時無法同步；視角已保存在此裝置，連線後重試。');
      }
    } finally {
      isUploading = false;
      if (hasPendingChanges() && failureCount < RETRY.maxFailures)
        scheduleUpload(Math.min(RETRY.maxMs, RETRY.firstMs * 2 ** failureCount));
    }
  }

  /**
   * For each setting, takes the first value that exists: the one stored on this device, the one that the page uses now,
   * or the last one received from the account.
   */
  function collectSettingsToUpload(): MemberSettings {
    const { settings } = accountSettings;
    const onPage = readModeAndSounds();
    const stored = cache.readCurrentOwnerSettings();
    return {
      ...settings,
      views: { ...asRecord(settings['views']), ...stored.views }, // keeps airports that only newer apps know
      mode: stored.mode ?? onPage.mode,
      sounds: { ...asRecord(settings['sounds']), ...onPage.sounds, ...stored.sounds },
    };
  }

  /** `hasNewSettings` is true if the response has changed the member's settings on this device. */
  function applyUploadResult(
    received: AccountSettings,
    { isConflict, hasNewSettings }: { isConflict: boolean; hasNewSettings: boolean },
  ): void {
    accountSettings = received;
    failureCount = 0;
    if (isConflict) storeNameAndPicture(received.settings);
    applyModeAndSounds();
    if (hasPendingChanges()) publishStatus('會員視角有新變更，正在等候同步…');
    else if (isConflict && hasNewSettings) publishStatus('已套用其他裝置更新的會員視角與設定。');
    else publishStatus('視角、畫面與音效設定已同步至會員。');
  }

  // ── Settings from the account ──

  /** Applies a member's display mode and sounds. Guests keep the current ones. */
  function applyModeAndSounds(): void {
    if (!cache.owner) return;
    const { mode, sounds = {} } = cache.readCurrentOwnerSettings();
    if (mode && mode !== display.mode) display.setMode(mode);
    for (const [key, wanted] of Object.entries(sounds))
      if (wanted !== sound.state[key as SoundKey]) sound.set(key, wanted);
  }

  const storeNameAndPicture = ({ profile }: MemberSettings) => writeMemberProfile(asRecord(profile), storage, events);

  function switchAccount(email: string | undefined): void {
    publishOwner(email ?? GUEST_ID, { isFirst: !isAccountKnown });
    isAccountKnown = true;
    account = email;
    accountSettings = NO_SETTINGS;
    clearTimeout(uploadTimer);
    uploadTimer = undefined;
    failureCount = 0;
  }

  /** Loads the account's settings, or the guest's views. Changes that this device has made since the last sync win. */
  function loadAccountSettings(member: Member | undefined, hasAccountChanged: boolean): void {
    if (!storeAccountSettings(member)) {
      const advice = hasAccountChanged
        ? '無法載入帳號視角，請確認裝置儲存空間後重新開啟 App。'
        : '無法更新此裝置的視角，請確認儲存空間。';
      publishStatus(advice, { canSaveViews: false });
      return;
    }
    applyModeAndSounds();
    publishStatus(member ? describeLoadedSettings(hasAccountChanged) : '尚未登入，使用此裝置的訪客視角與設定。', {
      canSaveViews: true,
    });
    if (hasPendingChanges()) scheduleUpload(UPLOAD_DELAY_MS);
  }

  /** Stores the settings on this device, unless newer ones are known. Returns false if the storage refuses them. */
  function storeAccountSettings(member: Member | undefined): boolean {
    const received = readSettings(member);
    if (received.version >= accountSettings.version) accountSettings = received;
    const { settings, version } = accountSettings;
    const isDeviceNewer = cache.versionOf(account) > version;
    if (!isDeviceNewer) storeNameAndPicture(settings);
    try {
      cache.reconcile(account, settings, version); // stores the views, display mode and sounds
      return true;
    } catch (cause) {
      console.warn("Cannot store the account's saved views", cause);
      return false;
    }
  }

  function describeLoadedSettings(hasAccountChanged: boolean): string {
    if (!hasAccountChanged) return '已同步其他裝置的會員視角與設定。';
    return hasPendingChanges() ? '已載入會員設定，正在同步此裝置的視角。' : '已載入會員視角，與網頁帳號共用。';
  }

  function mustReloadSettings(member: Member | undefined): boolean {
    const hasNewSettings = !isUploading && readSettings(member).version > cache.versionOf(account);
    // True if another window has switched the owner, or if the storage was too full for the account's views.
    const isCacheOfOtherAccount = cache.owner !== account;
    return hasNewSettings || isCacheOfOtherAccount;
  }

  function applyMemberState({ ready, available, member }: MemberState): void {
    if (!ready) return;
    if (!available) {
      publishStatus(offlineNote(), { canSaveViews: true });
      return;
    }
    const hasAccountChanged = !isAccountKnown || member?.email !== account;
    if (hasAccountChanged) switchAccount(member?.email);
    if (hasAccountChanged || mustReloadSettings(member)) {
      loadAccountSettings(member, hasAccountChanged);
      return;
    }
    const isUploadPlanned = isUploading || uploadTimer !== undefined;
    if (hasPendingChanges() && !isUploadPlanned) requestUpload();
  }

  const offlineNote = () =>
    cache.owner ? '目前離線，使用此裝置已保存的帳號視角。' : '會員服務暫時不可用，訪客視角保存在此裝置。';

  /** Announces whose trips, reminders and guidance the app now stores: a member's (by email address) or "guest". */
  function publishOwner(ownerId: string, { isFirst }: { isFirst: boolean }): void {
    writeStored(OWNER_ID_KEY, ownerId, session);
    setRuntimeOwner(ownerId);
    const detail = { owner: ownerId, scope: ownerId, initial: isFirst }; // listeners read `owner` or `scope`
    for (const target of [document, events])
      target.dispatchEvent(new CustomEvent('airport-member-scope-changed', { detail }));
  }

  function setRuntimeOwner(ownerId: string): void {
    runtime!.guidanceOwner = ownerId;
    runtime!.memberScope = ownerId;
  }

  // ── Start and disposal ──

  const lastOwnerId = readStored(OWNER_ID_KEY, session);
  if (lastOwnerId && isValidOwnerId(lastOwnerId)) setRuntimeOwner(lastOwnerId);
  publishStatus('正在讀取會員視角…', { canSaveViews: false });

  const unsubscribes = [
    display.subscribe(onModeOrSoundChange),
    sound.subscribe(onModeOrSoundChange),
    client.subscribe(applyMemberState),
  ];
  events.addEventListener('airport-camera-presets-changed', onViewsChange, { signal });
  events.addEventListener('storage', (event) => onStorageChangeInOtherWindow(event as StorageEvent), { signal });
  onVisibilityChange((isVisible) => {
    if (isVisible && hasPendingChanges()) scheduleUpload(UPLOAD_DELAY_MS);
  }, signal);
  events.addEventListener(
    'pagehide',
    () => {
      listeners.abort();
      for (const unsubscribe of unsubscribes) unsubscribe();
      clearTimeout(uploadTimer);
    },
    { once: true },
  );
}

const isValidOwnerId = (id: string): boolean => id === GUEST_ID || (id.includes('@') && id.length < MAX_EMAIL_LENGTH);

/**
 * Reads the response to an upload. `isConflict` means that another device has changed the account meanwhile. The
 * service has then refused the upload, and returns the settings of the other device.
 */
function parseUploadResponse(response: unknown): { received: AccountSettings; isConflict: boolean } {
  if (!isRecord(response) || !isRecord(response['settings']) || !Number.isInteger(response['settings_version']))
    throw new Error('The response has no settings');
  return { received: readSettings(response), isConflict: response['conflict'] === true };
}
