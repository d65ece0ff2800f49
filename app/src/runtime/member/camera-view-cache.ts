import { AIRPORT_CODES, type AirportCode } from '../../core/capabilities';
import { asRecord, isRecord } from '../../core/readers';
import { cameraPresetsKey } from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import { type CameraViews, type Choices, normalizeChoices, sanitizeCameraViews, serializeChoices } from './choices';
import { createSentChoices } from './sent-choices';
import type { MemberSettings } from './settings';

const CURRENT_OWNER_KEY = 'airport-app-camera-owner-v1';
const CHOICES_KEY_PREFIX = 'airport-app-camera-cache-v1:';

/** Email of a member, or `GUEST` for users without an account. */
type Owner = string | undefined;
const GUEST = undefined;

const choicesKey = (owner: Owner) => CHOICES_KEY_PREFIX + encodeURIComponent(owner ?? 'guest');

/**
 * Whose choices these are, and how far they are synced. `version` is the version of the account's settings at the last
 * sync.
 */
type SyncState = { owner: Owner; version: number; hasUnsentChanges: boolean };
type OwnedChoices = SyncState & Choices;

type StorageRecord = readonly [key: string, text: string];

/**
 * Stores camera views on this device. Each owner, a member or the guest, has a record with all choices. The current
 * owner's views are also stored in a record for each airport, from which the pages read them. Nothing is cached in
 * memory, because any window of the app may switch the owner. Functions that write throw the errors of the storage.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const sentChoices = createSentChoices(storage);

  // ── Reading ──

  /** Returns the current owner, and how far that owner's choices are synced. */
  const readSyncState = (): SyncState => parseSyncState(readStoredJson(CURRENT_OWNER_KEY, storage));

  /** Returns the current owner's views of all airports. The airport pages read and write the same records. */
  function readCurrentViews(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  function readStoredChoices(owner: Owner): OwnedChoices | undefined {
    const stored = readStoredJson(choicesKey(owner), storage);
    return isRecord(stored) ? { ...parseSyncState(stored), owner, ...normalizeChoices(stored) } : undefined;
  }

  /** Reads the current owner's choices. If the storage was too full for their record, only the views are known. */
  function readCurrentChoices(): OwnedChoices {
    const syncState = readSyncState();
    return readStoredChoices(syncState.owner) ?? { ...syncState, views: readCurrentViews() };
  }

  const readChoices = (owner: Owner): OwnedChoices | undefined =>
    owner === readSyncState().owner ? readCurrentChoices() : readStoredChoices(owner);

  const versionOf = (owner: Owner): number => readChoices(owner)?.version ?? 0;

  // ── Writing ──

  /** Writes all records, or none if one fails. Skips unchanged ones, because another window may be writing them. */
  function writeAll(records: readonly StorageRecord[]): void {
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

  /** Returns the records from which the pages read their views. An airport that never had views needs none. */
  function currentViewRecords(views: CameraViews): StorageRecord[] {
    const hasRecord = (airport: AirportCode) => readStored(cameraPresetsKey(airport), storage) !== null;
    const airports = AIRPORT_CODES.filter((airport) => views[airport]?.length || hasRecord(airport));
    return airports.map((airport) => [cameraPresetsKey(airport), JSON.stringify(views[airport] ?? [])]);
  }

  /** Whether an owner's views, display mode or sounds differ from the stored ones. */
  function differFromStored(choices: OwnedChoices): boolean {
    const stored = readChoices(choices.owner);
    return stored === undefined || serializeChoices(stored) !== serializeChoices(choices);
  }

  /**
   * Stores choices, and makes their owner the current one, whose views the pages show. Writes the owner first, so that
   * no other window attributes the new views to the previous owner.
   */
  const storeAsCurrentOwner = (choices: OwnedChoices): void =>
    writeAll([currentOwnerRecord(choices), ...currentViewRecords(choices.views), choicesRecord(choices)]);

  /**
   * Stores an owner's choices. The pages show them if this is the current owner. Unchanged views are not written again,
   * because the user may be changing them in another window.
   */
  function writeChoices(choices: OwnedChoices): void {
    const isCurrentOwner = choices.owner === readSyncState().owner;
    if (!isCurrentOwner) {
      writeAll([choicesRecord(choices)]);
      return;
    }
    const changedViewRecords = differFromStored(choices) ? currentViewRecords(choices.views) : [];
    writeAll([currentOwnerRecord(choices), ...changedViewRecords, choicesRecord(choices)]);
  }

  // ── Settings of the account ──

  /**
   * Returns the choices from the account's settings. If the account has no views yet, uses the member's views on this
   * device or, without any, those of the guest.
   */
  function readAccountChoices(settings: MemberSettings, onDevice: OwnedChoices | undefined): Choices {
    const choices = normalizeChoices(settings);
    if (hasViews(settings)) return choices;
    const localChoices = onDevice ?? readChoices(GUEST);
    return { ...choices, views: localChoices?.views ?? {} };
  }

  /**
   * Merges the account's settings from a response with the member's choices on this device. The device's choices win
   * - if the device has already seen a newer version of the account, or
   * - if the device has changes to upload and no other device has changed the account since the last sync.
   *
   * A response with a lower version than the device knows is normally outdated, and its version is ignored. But if the
   * device already knew its version when it sent an upload (`versionAtUpload`), a lower one in the response to that
   * upload means that the account was reset.
   */
  function mergeWithAccount(
    owner: string,
    settings: MemberSettings,
    version: number,
    versionAtUpload?: number,
  ): OwnedChoices {
    const onDevice = readChoices(owner);
    const accountChoices = readAccountChoices(settings, onDevice);
    const resultIfAccountWins = { ...accountChoices, owner, version, hasUnsentChanges: !hasViews(settings) };
    if (!onDevice) return resultIfAccountWins;

    const merged = mergeChoices(onDevice, accountChoices);
    const accountText = serializeChoices(settings);
    const isAccountUpToDate = hasViews(settings) && serializeChoices(merged) === accountText;

    const isResponseOutdated = version < onDevice.version && versionAtUpload !== onDevice.version;
    if (isResponseOutdated) {
      const hasUnsentChanges = onDevice.hasUnsentChanges || !isAccountUpToDate;
      return { ...merged, owner, version: onDevice.version, hasUnsentChanges };
    }

    const uploadsSinceSync = sentChoices.since(owner, onDevice.version);
    const hasOtherDeviceChangedAccount = version !== onDevice.version && !uploadsSinceSync.includes(accountText);
    if (!onDevice.hasUnsentChanges || hasOtherDeviceChangedAccount) return resultIfAccountWins;

    const mayOlderUploadStillArrive = uploadsSinceSync.some((upload) => upload !== accountText);
    return { ...merged, owner, version, hasUnsentChanges: mayOlderUploadStillArrive || !isAccountUpToDate };
  }

  return {
    /** Email of the member whose views the pages show, or undefined for the guest. */
    get owner() {
      return readSyncState().owner;
    },
    /** Whether the current owner has changes that are not uploaded yet. */
    get dirty() {
      return readCurrentChoices().hasUnsentChanges;
    },
    /** Returns the account's settings version at an owner's last sync. */
    versionOf,
    read: readCurrentViews,
    readCurrentChoices,
    /**
     * Call after the current owner's views or other choices have changed. Stores the changes and marks them for upload.
     */
    changed(changes: Partial<Choices> = { views: readCurrentViews() }): void {
      const previous = readCurrentChoices();
      const choices = { ...previous, ...changes, hasUnsentChanges: previous.owner !== GUEST };
      // This record fits even if the storage is full, because it is not longer than before.
      storage().setItem(...currentOwnerRecord(choices));
      try {
        storage().setItem(...choicesRecord(choices));
      } catch (error) {
        storage().removeItem(choicesKey(choices.owner)); // Without it, readCurrentChoices() returns the current views.
        throw error;
      }
    },
    /**
     * Makes the pages show the views of the signed-in account, or of the guest. Returns whether they must be uploaded.
     */
    reconcile(nextOwner: Owner, settings: MemberSettings, version: number): boolean {
      const previous = readCurrentChoices();
      if (previous.owner === GUEST && nextOwner === GUEST) return false;
      const next =
        nextOwner === GUEST
          ? { ...NEVER_SYNCED, views: readChoices(GUEST)?.views ?? {} }
          : mergeWithAccount(nextOwner, settings, version);
      writeAll([choicesRecord(previous)]); // Tries again if the storage was full before.
      if (next.owner === previous.owner) writeChoices(next);
      else storeAsCurrentOwner(next);
      return next.hasUnsentChanges;
    },
    /** Call before an upload. `version` is the version of the account's settings that the device knows. */
    recordUpload: sentChoices.add,
    /**
     * Call after an upload, with the settings that the account has now. Merges them into the owner's choices on this
     * device, even if that owner has signed out by now. Returns whether the choices have changed.
     */
    accepted(owner: string, settings: MemberSettings, version: number, versionAtUpload: number): boolean {
      const choices = mergeWithAccount(owner, settings, version, versionAtUpload);
      const haveChanged = differFromStored(choices);
      writeChoices(choices);
      return haveChanged;
    },
  };
}

const currentOwnerRecord = ({ owner, version, hasUnsentChanges }: SyncState): StorageRecord => [
  CURRENT_OWNER_KEY,
  JSON.stringify({ owner, version, dirty: hasUnsentChanges }),
];

const choicesRecord = ({ owner, version, hasUnsentChanges, ...choices }: OwnedChoices): StorageRecord => [
  choicesKey(owner),
  JSON.stringify({ owner, version, dirty: hasUnsentChanges, ...normalizeChoices(choices) }),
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

/** Prefers the choices of this device, and takes those that it lacks from the account. */
const mergeChoices = (onDevice: Choices, accountChoices: Choices): Choices => ({
  views: onDevice.views,
  mode: onDevice.mode ?? accountChoices.mode,
  sounds: { ...accountChoices.sounds, ...onDevice.sounds },
});
