import { AIRPORT_CODES, type AirportCode } from '../../core/capabilities';
import { asRecord, isRecord } from '../../core/readers';
import { cameraPresetsKey } from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import type { MemberSettings } from './settings';
import {
  type CameraViews,
  normalizeSyncedSettings,
  type SyncedSettings,
  sanitizeCameraViews,
  serializeSyncedSettings,
} from './synced-settings';
import { createUploadHistory } from './upload-history';

const CURRENT_OWNER_KEY = 'airport-app-camera-owner-v1';
const SETTINGS_KEY_PREFIX = 'airport-app-camera-cache-v1:';

/** The user whose settings are stored: the email of a member, or `GUEST` for users without an account. */
type Owner = string | undefined;
const GUEST = undefined;

const settingsKey = (owner: Owner) => SETTINGS_KEY_PREFIX + encodeURIComponent(owner ?? 'guest');

/** `version` is the version that the account's settings had when this device last synced them. */
type SyncState = { owner: Owner; version: number; hasUnsentChanges: boolean };
/** An owner's settings as this device has them. */
type DeviceSettings = SyncState & SyncedSettings;

type StorageRecord = readonly [key: string, text: string];

/**
 * Stores the synced settings of each owner on this device: camera views, display mode and sounds. The current owner's
 * views are also copied to one record per airport, which the airport pages read and write. Nothing is cached in memory,
 * because any window of the app may switch the owner. Functions that write throw the errors of the storage.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const uploadHistory = createUploadHistory(storage);

  // ── Reading ──

  /**
   * Returns the current owner, the settings version of that owner's last sync, and whether there are unsent changes.
   */
  const readCurrentOwnerState = (): SyncState => parseSyncState(readStoredJson(CURRENT_OWNER_KEY, storage));

  /** Returns the current owner's saved views for all airports, from the records that the airport pages use. */
  function readCurrentOwnerViews(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  function readSettingsRecord(owner: Owner): DeviceSettings | undefined {
    const stored = readStoredJson(settingsKey(owner), storage);
    return isRecord(stored) ? { ...parseSyncState(stored), owner, ...normalizeSyncedSettings(stored) } : undefined;
  }

  /**
   * Returns the current owner's settings. If their record is missing because the storage was full, returns only the
   * views, which are also stored separately.
   */
  function readCurrentOwnerSettings(): DeviceSettings {
    const syncState = readCurrentOwnerState();
    return readSettingsRecord(syncState.owner) ?? { ...syncState, views: readCurrentOwnerViews() };
  }

  const readDeviceSettings = (owner: Owner): DeviceSettings | undefined =>
    owner === readCurrentOwnerState().owner ? readCurrentOwnerSettings() : readSettingsRecord(owner);

  const versionOf = (owner: Owner): number => readDeviceSettings(owner)?.version ?? 0;

  // ── Writing ──

  /** Writes all records, or none if one fails. Skips unchanged ones, because another window may be writing them. */
  function writeAllOrNone(records: readonly StorageRecord[]): void {
    const textsBefore = new Map(records.map(([key]) => [key, readStored(key, storage)]));
    try {
      for (const [key, text] of records) if (text !== textsBefore.get(key)) storage().setItem(key, text);
    } catch (error) {
      for (const [key, text] of textsBefore) restoreValue(key, text);
      throw error;
    }
  }

  function restoreValue(key: string, text: string | null): void {
    try {
      if (text === null) storage().removeItem(key);
      else storage().setItem(key, text);
    } catch (cause) {
      console.warn('Cannot restore the saved views', cause);
    }
  }

  /** Creates the records from which the pages read the views. An airport that never had views needs none. */
  function createViewRecords(views: CameraViews): StorageRecord[] {
    const hasRecord = (airport: AirportCode) => readStored(cameraPresetsKey(airport), storage) !== null;
    const airports = AIRPORT_CODES.filter((airport) => views[airport]?.length || hasRecord(airport));
    return airports.map((airport) => [cameraPresetsKey(airport), JSON.stringify(views[airport] ?? [])]);
  }

  /** Whether this device already has the same views, display mode and sounds for the owner. */
  function areSettingsStored(settings: DeviceSettings): boolean {
    const stored = readDeviceSettings(settings.owner);
    return stored !== undefined && serializeSyncedSettings(stored) === serializeSyncedSettings(settings);
  }

  /**
   * Makes another owner the current one, and stores that owner's settings. Writes the owner first, so that no other
   * window attributes the new views to the previous owner.
   */
  const storeAsCurrentOwner = (settings: DeviceSettings): void =>
    writeAllOrNone([
      createCurrentOwnerRecord(settings),
      ...createViewRecords(settings.views),
      createSettingsRecord(settings),
    ]);

  /**
   * Stores an owner's settings. For the current owner, also updates the records that the pages read. Leaves out the
   * views if nothing has changed, because the user may be changing them in another window.
   */
  function storeSettings(settings: DeviceSettings): void {
    const isCurrentOwner = settings.owner === readCurrentOwnerState().owner;
    if (!isCurrentOwner) {
      writeAllOrNone([createSettingsRecord(settings)]);
      return;
    }
    const haveSettingsChanged = !areSettingsStored(settings);
    const viewRecords = haveSettingsChanged ? createViewRecords(settings.views) : [];
    writeAllOrNone([createCurrentOwnerRecord(settings), ...viewRecords, createSettingsRecord(settings)]);
  }

  // ── Settings of the account ──

  /**
   * Returns the synced settings of an account. If the account has no views yet, adds the member's views from this
   * device. If this device has no settings of the member, adds the guest's views.
   */
  function withLocalViewsIfNone(settings: MemberSettings, deviceSettings: DeviceSettings | undefined): SyncedSettings {
    const accountSettings = normalizeSyncedSettings(settings);
    if (hasViews(settings)) return accountSettings;
    const localSettings = deviceSettings ?? readDeviceSettings(GUEST);
    return { ...accountSettings, views: localSettings?.views ?? {} };
  }

  /**
   * Merges the account's settings from a response with the member's settings on this device. The device's settings win
   * - if the device has already seen a newer version of the account, or
   * - if the device has changes to upload and no other device has changed the account since the last sync.
   *
   * A response with a lower version than the device knows is normally outdated, so the device keeps its version. But
   * the response to an upload was written after the upload was sent. If its version is lower than `versionAtUpload`,
   * which the device knew when it sent the upload, the account was reset, and the device adopts the lower version.
   */
  function mergeWithAccount(
    owner: string,
    settings: MemberSettings,
    version: number,
    versionAtUpload?: number,
  ): DeviceSettings {
    const deviceSettings = readDeviceSettings(owner);
    const accountSettings = withLocalViewsIfNone(settings, deviceSettings);
    const resultIfAccountWins = { ...accountSettings, owner, version, hasUnsentChanges: !hasViews(settings) };
    if (!deviceSettings) return resultIfAccountWins;

    const resultIfDeviceWins = preferDeviceSettings(deviceSettings, accountSettings);
    const accountText = serializeSyncedSettings(settings);
    const isAccountUpToDate = hasViews(settings) && serializeSyncedSettings(resultIfDeviceWins) === accountText;

    const isResponseOutdated = version < deviceSettings.version && versionAtUpload !== deviceSettings.version;
    if (isResponseOutdated) {
      const hasUnsentChanges = deviceSettings.hasUnsentChanges || !isAccountUpToDate;
      return { ...resultIfDeviceWins, owner, version: deviceSettings.version, hasUnsentChanges };
    }

    const uploadsSinceSync = uploadHistory.settingsSentSince(owner, deviceSettings.version);
    const hasOtherDeviceChangedAccount = version !== deviceSettings.version && !uploadsSinceSync.includes(accountText);
    if (!deviceSettings.hasUnsentChanges || hasOtherDeviceChangedAccount) return resultIfAccountWins;

    const mayOlderUploadStillArrive = uploadsSinceSync.some((upload) => upload !== accountText);
    return { ...resultIfDeviceWins, owner, version, hasUnsentChanges: mayOlderUploadStillArrive || !isAccountUpToDate };
  }

  return {
    /** Email of the member whose views the pages show, or undefined for the guest. */
    get owner() {
      return readCurrentOwnerState().owner;
    },
    /** Whether the current owner has changes that are not uploaded yet. */
    get dirty() {
      return readCurrentOwnerSettings().hasUnsentChanges;
    },
    /** Returns the version that the account's settings had when this device last synced them for the owner. */
    versionOf,
    read: readCurrentOwnerViews,
    readCurrentOwnerSettings,
    /**
     * Call after the current owner has changed views or other settings. Stores the changes and marks them for upload.
     */
    changed(changes: Partial<SyncedSettings> = { views: readCurrentOwnerViews() }): void {
      const previous = readCurrentOwnerSettings();
      const settings = { ...previous, ...changes, hasUnsentChanges: previous.owner !== GUEST };
      // This record fits even if the storage is full, because it is not longer than before.
      storage().setItem(...createCurrentOwnerRecord(settings));
      try {
        storage().setItem(...createSettingsRecord(settings));
      } catch (error) {
        // The stored record is now outdated. Without it, readCurrentOwnerSettings() returns the views that pages show.
        storage().removeItem(settingsKey(settings.owner));
        throw error;
      }
    },
    /**
     * Replaces the views that the pages show by those of the signed-in member or the guest. Returns whether that owner
     * has changes to upload.
     */
    reconcile(nextOwner: Owner, settings: MemberSettings, version: number): boolean {
      const previous = readCurrentOwnerSettings();
      if (previous.owner === GUEST && nextOwner === GUEST) return false;
      const next =
        nextOwner === GUEST
          ? { ...NEVER_SYNCED, views: readDeviceSettings(GUEST)?.views ?? {} }
          : mergeWithAccount(nextOwner, settings, version);
      // The previous owner's record may be missing, because the storage was full when it was last written.
      writeAllOrNone([createSettingsRecord(previous)]);
      if (next.owner === previous.owner) storeSettings(next);
      else storeAsCurrentOwner(next);
      return next.hasUnsentChanges;
    },
    /**
     * Call before an upload, with the uploaded settings and the latest version of the account's settings that this
     * device knows. Later responses are compared with this record, to find out whether another device has changed them.
     */
    recordUpload: uploadHistory.add,
    /**
     * Call after an upload, with the settings that the account has now. Merges them into the owner's settings on this
     * device, even if that owner has signed out by now. Returns whether this changes them.
     */
    accepted(owner: string, settings: MemberSettings, version: number, versionAtUpload: number): boolean {
      const merged = mergeWithAccount(owner, settings, version, versionAtUpload);
      const areNew = !areSettingsStored(merged);
      storeSettings(merged);
      return areNew;
    },
  };
}

const createCurrentOwnerRecord = ({ owner, version, hasUnsentChanges }: SyncState): StorageRecord => [
  CURRENT_OWNER_KEY,
  JSON.stringify({ owner, version, dirty: hasUnsentChanges }),
];

const createSettingsRecord = ({ owner, version, hasUnsentChanges, ...settings }: DeviceSettings): StorageRecord => [
  settingsKey(owner),
  JSON.stringify({ owner, version, dirty: hasUnsentChanges, ...normalizeSyncedSettings(settings) }),
];

const NEVER_SYNCED: SyncState = { owner: GUEST, version: 0, hasUnsentChanges: false };

function parseSyncState(stored: unknown): SyncState {
  const { owner, version, dirty } = asRecord(stored);
  return {
    owner: typeof owner === 'string' ? owner : GUEST,
    version: Number.isInteger(version) ? (version as number) : 0,
    hasUnsentChanges: dirty === true,
  };
}

const hasViews = (settings: MemberSettings): boolean => isRecord(settings['views']);

/** Returns the device's settings. Those that are missing there are taken from the account. */
const preferDeviceSettings = (deviceSettings: SyncedSettings, accountSettings: SyncedSettings): SyncedSettings => ({
  views: deviceSettings.views,
  mode: deviceSettings.mode ?? accountSettings.mode,
  sounds: { ...accountSettings.sounds, ...deviceSettings.sounds },
});
