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

/** `version` is the account's settings version at the last sync. `dirty` means changes since then are not uploaded. */
type SyncState = { owner: string | undefined; version: number; dirty: boolean };
type OwnedChoices = SyncState & Choices;

/**
 * The saved views on this device belong to one owner at a time: a member, or the guest. Each owner's choices are also
 * stored as an entry, which becomes active when that owner signs in again. Operations that write throw the storage's
 * errors. Nothing is cached in memory, because any window of the app may switch the owner.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const sentChoices = createSentChoices(storage);
  const readSyncState = (): SyncState => parseSyncState(readStoredJson(OWNER_KEY, storage));

  /** Returns the active views of all airports. */
  function read(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  /** Reads an owner's entry. If the storage was too full for it, the active views take its place. */
  function readChoicesOf(owner: string | undefined): OwnedChoices | undefined {
    const storedEntry = readStoredJson(cacheKey(owner), storage);
    if (isRecord(storedEntry)) return { ...parseSyncState(storedEntry), owner, ...normalizeChoices(storedEntry) };
    const activeOwnership = readSyncState();
    return activeOwnership.owner === owner ? { ...activeOwnership, views: read() } : undefined;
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

  /** Returns the storage key and text of an entry. */
  const choicesRecord = ({ owner, version, dirty, ...choices }: OwnedChoices) =>
    [cacheKey(owner), JSON.stringify({ owner, version, dirty, ...normalizeChoices(choices) })] as const;
  /** Returns the storage key and text of the current owner. */
  const syncStateRecord = ({ owner, version, dirty }: SyncState) =>
    [OWNER_KEY, JSON.stringify({ owner, version, dirty })] as const;

  /** Writes the owner first, so that no other window attributes the new views to the previous owner. */
  const writeAsActive = (entry: OwnedChoices) =>
    writeAll([
      syncStateRecord(entry),
      ...AIRPORT_CODES.map((code) => [cameraPresetsKey(code), JSON.stringify(entry.views[code] ?? [])] as const),
      choicesRecord(entry),
    ]);

  /**
   * Stores an entry. Also makes its views the active ones: for the current owner if they have changed, for another
   * owner only with `shouldActivate`. Returns whether the entry has changed.
   */
  function storeEntry(entry: OwnedChoices, shouldActivate: boolean): boolean {
    const before = readChoicesOf(entry.owner);
    const isChanged = before === undefined || serializeChoices(before) !== serializeChoices(entry);
    const isCurrentOwner = readSyncState().owner === entry.owner;
    const mustActivate = isCurrentOwner ? isChanged : shouldActivate;
    if (mustActivate) writeAsActive(entry);
    else if (isCurrentOwner) writeAll([syncStateRecord(entry), choicesRecord(entry)]);
    else writeAll([choicesRecord(entry)]);
    return isChanged;
  }

  /**
   * Merges the account's settings from a response into a member's entry. Keeps the device's choices if the response is
   * outdated, or if only the device has changes that the account lacks.
   *
   * After an upload, `versionAtUpload` is the version that the device knew when it sent the settings. A lower version in
   * the response then means that the account was reset, not that the response is outdated.
   */
  function mergeEntry(
    owner: string,
    settings: MemberSettings,
    version: number,
    versionAtUpload?: number,
  ): OwnedChoices {
    const deviceEntry = readChoicesOf(owner);
    const accountChoices = normalizeChoices(settings);
    const hasAccountViews = isRecord(settings['views']);
    if (!hasAccountViews) accountChoices.views = (deviceEntry ?? readChoicesOf(undefined))?.views ?? {};
    const accountEntry = { ...accountChoices, owner, version, dirty: !hasAccountViews };
    if (!deviceEntry) return accountEntry;

    const isOutdated = version < deviceEntry.version && versionAtUpload !== deviceEntry.version;
    const uploadedTexts = sentChoices.since(owner, deviceEntry.version);
    const accountText = serializeChoices(settings);
    const isAccountUnchanged = version === deviceEntry.version || uploadedTexts.includes(accountText);
    const keepsDeviceChoices = isOutdated || (deviceEntry.dirty && isAccountUnchanged);
    if (!keepsDeviceChoices) return accountEntry;

    const mergedChoices = {
      views: deviceEntry.views,
      mode: deviceEntry.mode ?? accountChoices.mode,
      sounds: { ...accountChoices.sounds, ...deviceEntry.sounds },
    };
    // False while an earlier upload with other choices may still reach the account.
    const areUploadsSettled = isOutdated ? !deviceEntry.dirty : uploadedTexts.every((sent) => sent === accountText);
    const isSameAsAccount = hasAccountViews && areUploadsSettled && serializeChoices(mergedChoices) === accountText;
    return { ...mergedChoices, owner, version: isOutdated ? deviceEntry.version : version, dirty: !isSameAsAccount };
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
    read,
    readChoicesOf,
    /** Call after the active views or other choices have changed. Marks them for upload. */
    changed(changes: Partial<Choices> = { views: read() }): void {
      const { owner } = readSyncState();
      const entry = { ...readChoicesOf(owner)!, ...changes, dirty: owner !== undefined };
      // Fits even if the storage is full, because it is not longer than before.
      storage().setItem(...syncStateRecord(entry));
      try {
        storage().setItem(...choicesRecord(entry));
      } catch (error) {
        storage().removeItem(cacheKey(owner)); // so that readChoicesOf() returns the active views, not the old copy
        throw error;
      }
    },
    /** Activates the views of the member or guest who is now signed in. Returns whether they must be uploaded. */
    reconcile(nextOwner: string | undefined, settings: MemberSettings, version: number): boolean {
      const previousOwner = readSyncState().owner;
      if (previousOwner === undefined && nextOwner === undefined) return false;
      const entry =
        nextOwner === undefined
          ? { ...parseSyncState(undefined), views: readChoicesOf(undefined)?.views ?? {} }
          : mergeEntry(nextOwner, settings, version);
      // Stores the previous owner's entry again, because it is missing if the storage was full before.
      writeAll([choicesRecord(readChoicesOf(previousOwner)!)]);
      storeEntry(entry, true);
      return entry.dirty;
    },
    /** Call before an upload. Returns the version that the device knows, which `accepted` needs. */
    recordUpload(owner: string, settings: MemberSettings): number {
      const version = versionOf(owner);
      sentChoices.add(owner, settings, version);
      return version;
    },
    /**
     * Merges the settings from the response to an upload. Their owner may no longer be the current one. Returns whether
     * the owner's entry has changed.
     */
    accepted: (owner: string, settings: MemberSettings, version: number, versionAtUpload: number): boolean =>
      storeEntry(mergeEntry(owner, settings, version, versionAtUpload), false),
  };
}

function parseSyncState(stored: unknown): SyncState {
  const { owner, version, dirty } = asRecord(stored);
  return {
    owner: typeof owner === 'string' ? owner : undefined,
    version: Number.isInteger(version) ? (version as number) : 0,
    dirty: dirty === true,
  };
}
