import { AIRPORT_CODES } from '../../core/capabilities';
import { asRecord, isRecord } from '../../core/readers';
import { cameraPresetsKey } from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import { type CameraViews, type Choices, normalizeChoices, sanitizeCameraViews, serializeChoices } from './choices';
import { createSentChoices } from './sent-choices';
import type { MemberSettings } from './settings';

const OWNER_KEY = 'airport-app-camera-owner-v1';
const CACHE_KEY_PREFIX = 'airport-app-camera-cache-v1:';

const cacheKey = (owner: string | undefined) => CACHE_KEY_PREFIX + encodeURIComponent(owner ?? 'guest');

/**
 * Whose choices these are, and how far they are synced. `version` is the version of the account's settings at the last
 * sync. `dirty` means that later changes are not uploaded yet.
 */
type SyncState = { owner: string | undefined; version: number; dirty: boolean };
type OwnedChoices = SyncState & Choices;

/**
 * Stores camera views on this device. The pages show the active views, which belong to the current owner: a member, or
 * the guest. Each owner's choices are also stored as a copy, which becomes active when that owner signs in again.
 * Nothing is cached in memory, because any window of the app may switch the owner. Functions that write throw the
 * storage's errors.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const sentChoices = createSentChoices(storage);
  /** Reads whose views are active now. */
  const readSyncState = (): SyncState => parseSyncState(readStoredJson(OWNER_KEY, storage));

  /** Returns the active views of all airports. */
  function readActiveViews(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  /** Reads an owner's choices. If the storage was too full for the current owner's copy, returns the active views. */
  function readChoicesOf(owner: string | undefined): OwnedChoices | undefined {
    const storedCopy = readStoredJson(cacheKey(owner), storage);
    if (isRecord(storedCopy)) return { ...parseSyncState(storedCopy), owner, ...normalizeChoices(storedCopy) };
    const current = readSyncState();
    return current.owner === owner ? { ...current, views: readActiveViews() } : undefined;
  }

  /** Writes all records, or none if one fails. Skips unchanged ones, because another window may be writing them. */
  function writeAll(records: readonly (readonly [key: string, text: string])[]): void {
    const textsBefore = new Map(records.map(([key]) => [key, readStored(key, storage)]));
    try {
      for (const [key, text] of records) {
        const isUnchanged = text === (textsBefore.get(key) ?? '[]');
        if (!isUnchanged) storage().setItem(key, text);
      }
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

  /** Returns the storage key and text for an owner's copy of the choices. */
  const choicesRecord = ({ owner, version, dirty, ...choices }: OwnedChoices) =>
    [cacheKey(owner), JSON.stringify({ owner, version, dirty, ...normalizeChoices(choices) })] as const;
  /** Returns the storage key and text for the current owner. */
  const syncStateRecord = ({ owner, version, dirty }: SyncState) =>
    [OWNER_KEY, JSON.stringify({ owner, version, dirty })] as const;

  /**
   * Stores choices and makes their views the active ones. Writes the owner first, so that no other window attributes
   * the new views to the previous owner.
   */
  const writeAsActive = (choices: OwnedChoices) =>
    writeAll([
      syncStateRecord(choices),
      ...AIRPORT_CODES.map((code) => [cameraPresetsKey(code), JSON.stringify(choices.views[code] ?? [])] as const),
      choicesRecord(choices),
    ]);

  function differFromStored(choices: OwnedChoices): boolean {
    const stored = readChoicesOf(choices.owner);
    return stored === undefined || serializeChoices(stored) !== serializeChoices(choices);
  }

  /** Stores an owner's choices. Changes the active views only if they belong to this owner and differ. */
  function writeChoices(choices: OwnedChoices): void {
    const isCurrentOwner = readSyncState().owner === choices.owner;
    if (!isCurrentOwner) writeAll([choicesRecord(choices)]);
    else if (differFromStored(choices)) writeAsActive(choices);
    else writeAll([syncStateRecord(choices), choicesRecord(choices)]);
  }

  /**
   * Returns the choices from the account's settings. If the account has no views yet, uses the member's views on this
   * device or, without any, those of the guest.
   */
  function readAccountChoices(settings: MemberSettings, onDevice: OwnedChoices | undefined): Choices {
    const choices = normalizeChoices(settings);
    const hasViews = isRecord(settings['views']);
    return hasViews ? choices : { ...choices, views: (onDevice ?? readChoicesOf(undefined))?.views ?? {} };
  }

  /**
   * Merges the account's settings from a response with the member's choices on this device. The device's choices win
   * - if the response is older than the last sync, or
   * - if the device has changes to upload and no other device has changed the account since the last sync.
   *
   * After an upload, `versionAtUpload` is the version that the device knew when it sent the settings. If the response
   * has a lower version, it is not old: the account was reset.
   */
  function mergeWithAccount(
    owner: string,
    settings: MemberSettings,
    version: number,
    versionAtUpload?: number,
  ): OwnedChoices {
    const onDevice = readChoicesOf(owner);
    const accountChoices = readAccountChoices(settings, onDevice);
    const hasAccountViews = isRecord(settings['views']);
    const resultIfAccountWins: OwnedChoices = { ...accountChoices, owner, version, dirty: !hasAccountViews };
    if (!onDevice) return resultIfAccountWins;

    const merged = mergeChoices(onDevice, accountChoices);
    const accountText = serializeChoices(settings);
    const isAccountUpToDate = hasAccountViews && serializeChoices(merged) === accountText;

    const isResponseOutdated = version < onDevice.version && versionAtUpload !== onDevice.version;
    if (isResponseOutdated)
      return { ...merged, owner, version: onDevice.version, dirty: onDevice.dirty || !isAccountUpToDate };

    const uploadsSinceSync = sentChoices.since(owner, onDevice.version);
    const hasOtherDeviceChangedAccount = version !== onDevice.version && !uploadsSinceSync.includes(accountText);
    if (!onDevice.dirty || hasOtherDeviceChangedAccount) return resultIfAccountWins;

    const mayOlderUploadStillArrive = uploadsSinceSync.some((upload) => upload !== accountText);
    return { ...merged, owner, version, dirty: mayOlderUploadStillArrive || !isAccountUpToDate };
  }

  const versionOf = (owner: string | undefined): number => readChoicesOf(owner)?.version ?? 0;

  return {
    /** Email of the member to whom the active views belong, or undefined for the guest. */
    get owner() {
      return readSyncState().owner;
    },
    /** Whether the current owner has changes that are not uploaded yet. */
    get dirty() {
      return readChoicesOf(readSyncState().owner)?.dirty === true;
    },
    /** Returns the account's settings version at an owner's last sync. */
    versionOf,
    read: readActiveViews,
    readChoicesOf,
    /** Call after the active views or other choices have changed. Stores the changes and marks them for upload. */
    changed(changes: Partial<Choices> = { views: readActiveViews() }): void {
      const { owner } = readSyncState();
      const choices = { ...readChoicesOf(owner)!, ...changes, dirty: owner !== undefined };
      // This record fits even if the storage is full, because it is not longer than before.
      storage().setItem(...syncStateRecord(choices));
      try {
        storage().setItem(...choicesRecord(choices));
      } catch (error) {
        storage().removeItem(cacheKey(owner)); // so that readChoicesOf() returns the active views, not the old copy
        throw error;
      }
    },
    /**
     * Activates the saved camera views of the signed-in account, or of the guest. Returns whether they must be
     * uploaded.
     */
    reconcile(nextOwner: string | undefined, settings: MemberSettings, version: number): boolean {
      const previousOwner = readSyncState().owner;
      if (previousOwner === undefined && nextOwner === undefined) return false;
      const choices =
        nextOwner === undefined
          ? { ...parseSyncState(undefined), views: readChoicesOf(undefined)?.views ?? {} }
          : mergeWithAccount(nextOwner, settings, version);
      // Stores the previous owner's copy again, because it is missing if the storage was full before.
      writeAll([choicesRecord(readChoicesOf(previousOwner)!)]);
      if (nextOwner === previousOwner) writeChoices(choices);
      else writeAsActive(choices);
      return choices.dirty;
    },
    /** Call before an upload. Returns the version that the device knows, which `accepted` needs. */
    recordUpload(owner: string, settings: MemberSettings): number {
      const version = versionOf(owner);
      sentChoices.add(owner, settings, version);
      return version;
    },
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

/** Prefers the choices of this device, and takes those that it lacks from the account. */
const mergeChoices = (onDevice: Choices, accountChoices: Choices): Choices => ({
  views: onDevice.views,
  mode: onDevice.mode ?? accountChoices.mode,
  sounds: { ...accountChoices.sounds, ...onDevice.sounds },
});

function parseSyncState(stored: unknown): SyncState {
  const { owner, version, dirty } = asRecord(stored);
  return {
    owner: typeof owner === 'string' ? owner : undefined,
    version: Number.isInteger(version) ? (version as number) : 0,
    dirty: dirty === true,
  };
}
