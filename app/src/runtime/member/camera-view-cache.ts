import { AIRPORT_CODES } from '../../core/capabilities';
import { isRecord } from '../../core/shape';
import { cameraPresetsKey } from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import { type CameraViews, type Choices, normalizeChoices, sanitizeCameraViews, serializeChoices } from './choices';
import { createSentChoices } from './sent-choices';
import type { MemberSettings } from './settings';

const OWNER_KEY = 'airport-app-camera-owner-v1';
const CACHE_KEY_PREFIX = 'airport-app-camera-cache-v1:';

const cacheKey = (owner: string | undefined) => CACHE_KEY_PREFIX + encodeURIComponent(owner ?? 'guest');

/** `version`: of the account's settings with which the choices were last brought in line. `dirty`: changed since. */
type Ownership = { owner: string | undefined; version: number; dirty: boolean };
type Entry = Ownership & Choices;

/**
 * The saved views of this device belong to one owner at a time, a member or the guest. Each owner's last views are kept
 * beside them and come back with the owner. Every operation that writes throws what a full or closed storage throws.
 * Nothing is remembered here: any window of the app may bring another owner's views.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const sentChoices = createSentChoices(storage);
  const currentOwnership = (): Ownership => parseOwnership(readStoredJson(OWNER_KEY, storage));

  function read(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  /** What an owner has on this device. A full one may lack the copy, but never the views in use. */
  function readEntry(owner: string | undefined): Entry | undefined {
    const kept = readStoredJson(cacheKey(owner), storage);
    if (isRecord(kept)) return { ...parseOwnership(kept), owner, ...normalizeChoices(kept) };
    const current = currentOwnership();
    return current.owner === owner ? { ...current, views: read() } : undefined;
  }

  /** All of them, or nothing. Other windows see one after the other, and may be writing what needs no change here. */
  function writeAll(texts: readonly (readonly [key: string, text: string])[]): void {
    const before = texts.map(([key]) => [key, readStored(key, storage)] as const);
    try {
      for (const [index, [key, text]] of texts.entries())
        if ((before[index]![1] ?? '[]') !== text) storage().setItem(key, text);
    } catch (error) {
      for (const [key, text] of before) restoreValue(key, text);
      throw error;
    }
  }

  function restoreValue(key: string, text: string | null): void {
    try {
      if (text === null) storage().removeItem(key);
      else storage().setItem(key, text);
    } catch (cause) {
      console.warn('Saved views could not be put back', cause);
    }
  }

  const entryRecord = ({ owner, version, dirty, ...choices }: Entry) =>
    [cacheKey(owner), JSON.stringify({ owner, version, dirty, ...normalizeChoices(choices) })] as const;
  const ownershipRecord = ({ owner, version, dirty }: Ownership) =>
    [OWNER_KEY, JSON.stringify({ owner, version, dirty })] as const;

  /** With the owner first, no other window takes the new views for those of the owner before. */
  const activateEntry = (entry: Entry) =>
    writeAll([
      ownershipRecord(entry),
      ...AIRPORT_CODES.map((code) => [cameraPresetsKey(code), JSON.stringify(entry.views[code] ?? [])] as const),
      entryRecord(entry),
    ]);

  /**
   * Keeps what an owner has, and brings it into use with the owner. Views in use that are the same stay untouched:
   * somebody may be adding one just now. Answers whether anything is new.
   */
  function storeEntry(entry: Entry, shouldActivate: boolean): boolean {
    const before = readEntry(entry.owner);
    const isChanged = before === undefined || serializeChoices(before) !== serializeChoices(entry);
    const isInUse = currentOwnership().owner === entry.owner;
    if (isInUse ? isChanged : shouldActivate) activateEntry(entry);
    else writeAll([...(isInUse ? [ownershipRecord(entry)] : []), entryRecord(entry)]);
    return isChanged;
  }

  /**
   * What a member has, now that the account answered with these settings. They are taken as they are, unless the device
   * knows better: it changed something since, or knows of a newer version. `knownVersion` is the version that it knew when an
   * upload began: if that is still the newest, the account has really gone back.
   */
  function mergeEntry(owner: string, settings: MemberSettings, version: number, knownVersion?: number): Entry {
    const deviceEntry = readEntry(owner);
    const accountChoices = normalizeChoices(settings);
    const hasAccountViews = isRecord(settings['views']);
    if (!hasAccountViews) accountChoices.views = (deviceEntry ?? readEntry(undefined))?.views ?? {};
    if (!deviceEntry) return { ...accountChoices, owner, version, dirty: !hasAccountViews };

    const isOutdated = version < deviceEntry.version && knownVersion !== deviceEntry.version;
    const sent = sentChoices.since(owner, deviceEntry.version);
    const text = serializeChoices(settings);
    const keepsDeviceChoices =
      isOutdated || (deviceEntry.dirty && (version === deviceEntry.version || sent.includes(text)));
    if (!keepsDeviceChoices) return { ...accountChoices, owner, version, dirty: !hasAccountViews };
    const merged = {
      views: deviceEntry.views,
      mode: deviceEntry.mode ?? accountChoices.mode,
      sounds: { ...accountChoices.sounds, ...deviceEntry.sounds },
    };
    // An old answer settles nothing, and what was sent against this very version may still arrive.
    const isSettled = isOutdated ? !deviceEntry.dirty : sent.every((one) => one === text);
    const dirty = !hasAccountViews || !isSettled || serializeChoices(merged) !== text;
    return { ...merged, owner, version: isOutdated ? deviceEntry.version : version, dirty };
  }

  const versionOf = (owner: string | undefined): number => readEntry(owner)?.version ?? 0;

  return {
    /** The member to whom the views in use belong; none for the guest. */
    get owner() {
      return currentOwnership().owner;
    },
    /** The account has not been told of them yet. */
    get dirty() {
      return readEntry(currentOwnership().owner)?.dirty === true;
    },
    /** The account's settings version with which an owner's views were last brought in line, in use or not. */
    versionOf,
    read,
    readEntry,
    /** Somebody changed the views in use, or what goes with them. */
    changed(changes: Partial<Choices> = { views: read() }): void {
      const { owner } = currentOwnership();
      const entry = { ...readEntry(owner)!, ...changes, dirty: owner !== undefined };
      storage().setItem(...ownershipRecord(entry)); // no longer than before, so that a full device keeps it, too
      try {
        storage().setItem(...entryRecord(entry));
      } catch (error) {
        storage().removeItem(cacheKey(owner)); // so that the views are kept before anybody else's come
        throw error;
      }
    },
    /** Brings the views of whoever is signed in now. Answers whether the account has to be told of them. */
    reconcile(next: string | undefined, settings: MemberSettings, version: number): boolean {
      const last = currentOwnership().owner;
      if (last === undefined && next === undefined) return false;
      const entry =
        next === undefined
          ? { ...parseOwnership(undefined), views: readEntry(undefined)?.views ?? {} }
          : mergeEntry(next, settings, version);
      writeAll([entryRecord(readEntry(last)!)]); // a device that was full may lack it
      storeEntry(entry, true);
      return entry.dirty;
    },
    /** An upload begins. Answers the version that the device knows: by that the answer is judged. */
    recordUpload(owner: string, settings: MemberSettings): number {
      const version = versionOf(owner);
      sentChoices.add(owner, settings, version);
      return version;
    },
    /**
     * The account has these settings after an upload of this owner, whose views may have left the device's use
     * meanwhile. Answers whether they brought anything new.
     */
    accepted: (owner: string, settings: MemberSettings, version: number, knownVersion: number): boolean =>
      storeEntry(mergeEntry(owner, settings, version, knownVersion), false),
  };
}

function parseOwnership(stored: unknown): Ownership {
  const { owner, version, dirty } = (stored ?? {}) as Record<string, unknown>;
  return {
    owner: typeof owner === 'string' ? owner : undefined,
    version: Number.isInteger(version) ? (version as number) : 0,
    dirty: dirty === true,
  };
}
