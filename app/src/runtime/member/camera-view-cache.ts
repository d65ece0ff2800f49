import { AIRPORT_CODES } from '../../core/capabilities';
import { isRecord } from '../../core/readers';
import { cameraPresetsKey } from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import { type CameraViews, type Choices, choicesOf, choicesText, sanitizeCameraViews } from './choices';
import { createSentChoices } from './sent-choices';
import type { MemberSettings } from './settings';

const OWNER_KEY = 'airport-app-camera-owner-v1';
const CACHE_KEY_START = 'airport-app-camera-cache-v1:';

const cacheKey = (owner: string | undefined) => CACHE_KEY_START + encodeURIComponent(owner ?? 'guest');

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
  const ownership = (): Ownership => readOwnership(readStoredJson(OWNER_KEY, storage));

  function read(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  /** What an owner has on this device. A full one may lack the copy, but never the views in use. */
  function entryOf(owner: string | undefined): Entry | undefined {
    const kept = readStoredJson(cacheKey(owner), storage);
    if (isRecord(kept)) return { ...readOwnership(kept), owner, ...choicesOf(kept) };
    const inUse = ownership();
    return inUse.owner === owner ? { ...inUse, views: read() } : undefined;
  }

  /** All of them, or nothing. Other windows see one after the other, and may be writing what needs no change here. */
  function write(texts: readonly (readonly [key: string, text: string])[]): void {
    const before = texts.map(([key]) => [key, readStored(key, storage)] as const);
    try {
      for (const [index, [key, text]] of texts.entries())
        if ((before[index]![1] ?? '[]') !== text) storage().setItem(key, text);
    } catch (error) {
      for (const [key, text] of before) putBack(key, text);
      throw error;
    }
  }

  function putBack(key: string, text: string | null): void {
    try {
      if (text === null) storage().removeItem(key);
      else storage().setItem(key, text);
    } catch (cause) {
      console.warn('Saved views could not be put back', cause);
    }
  }

  const copyOf = ({ owner, version, dirty, ...choices }: Entry) =>
    [cacheKey(owner), JSON.stringify({ owner, version, dirty, ...choicesOf(choices) })] as const;
  const ownerOf = ({ owner, version, dirty }: Ownership) =>
    [OWNER_KEY, JSON.stringify({ owner, version, dirty })] as const;

  /** With the owner first, no other window takes the new views for those of the owner before. */
  const use = (entry: Entry) =>
    write([
      ownerOf(entry),
      ...AIRPORT_CODES.map((code) => [cameraPresetsKey(code), JSON.stringify(entry.views[code] ?? [])] as const),
      copyOf(entry),
    ]);

  /**
   * Keeps what an owner has, and brings it into use with the owner. Views in use that are the same stay untouched:
   * somebody may be adding one just now. Answers whether anything is new.
   */
  function store(entry: Entry, isComing: boolean): boolean {
    const before = entryOf(entry.owner);
    const isNews = before === undefined || choicesText(before) !== choicesText(entry);
    const isInUse = ownership().owner === entry.owner;
    if (isInUse ? isNews : isComing) use(entry);
    else write([...(isInUse ? [ownerOf(entry)] : []), copyOf(entry)]);
    return isNews;
  }

  /**
   * What a member has, now that the account answered with these settings. They are taken as they are, unless the device
   * knows better: it changed something since, or knows of a newer version. `asked` is the version that it knew when an
   * upload began: if that is still the newest, the account has really gone back.
   */
  function merge(owner: string, settings: MemberSettings, version: number, asked?: number): Entry {
    const mine = entryOf(owner);
    const theirs = choicesOf(settings);
    const isTold = isRecord(settings['views']);
    if (!isTold) theirs.views = (mine ?? entryOf(undefined))?.views ?? {};
    if (!mine) return { ...theirs, owner, version, dirty: !isTold };

    const isOld = version < mine.version && asked !== mine.version;
    const sent = sentChoices.since(owner, mine.version);
    const text = choicesText(settings);
    const isMine = isOld || (mine.dirty && (version === mine.version || sent.includes(text)));
    if (!isMine) return { ...theirs, owner, version, dirty: !isTold };
    const kept = { views: mine.views, mode: mine.mode ?? theirs.mode, sounds: { ...theirs.sounds, ...mine.sounds } };
    // An old answer settles nothing, and what was sent against this very version may still arrive.
    const isSettled = isOld ? !mine.dirty : sent.every((one) => one === text);
    const dirty = !isTold || !isSettled || choicesText(kept) !== text;
    return { ...kept, owner, version: isOld ? mine.version : version, dirty };
  }

  const versionOf = (owner: string | undefined): number => entryOf(owner)?.version ?? 0;

  return {
    /** The member to whom the views in use belong; none for the guest. */
    get owner() {
      return ownership().owner;
    },
    /** The account has not been told of them yet. */
    get dirty() {
      return entryOf(ownership().owner)?.dirty === true;
    },
    /** The account's settings version with which an owner's views were last brought in line, in use or not. */
    versionOf,
    read,
    entryOf,
    /** Somebody changed the views in use, or what goes with them. */
    changed(changes: Partial<Choices> = { views: read() }): void {
      const { owner } = ownership();
      const entry = { ...entryOf(owner)!, ...changes, dirty: owner !== undefined };
      storage().setItem(...ownerOf(entry)); // no longer than before, so that a full device keeps it, too
      try {
        storage().setItem(...copyOf(entry));
      } catch (error) {
        storage().removeItem(cacheKey(owner)); // so that the views are kept before anybody else's come
        throw error;
      }
    },
    /** Brings the views of whoever is signed in now. Answers whether the account has to be told of them. */
    reconcile(next: string | undefined, settings: MemberSettings, version: number): boolean {
      const last = ownership().owner;
      if (last === undefined && next === undefined) return false;
      const entry =
        next === undefined
          ? { ...readOwnership(undefined), views: entryOf(undefined)?.views ?? {} }
          : merge(next, settings, version);
      write([copyOf(entryOf(last)!)]); // a device that was full may lack it
      store(entry, true);
      return entry.dirty;
    },
    /** An upload begins. Answers the version that the device knows: by that the answer is judged. */
    sends(owner: string, settings: MemberSettings): number {
      const version = versionOf(owner);
      sentChoices.add(owner, settings, version);
      return version;
    },
    /**
     * The account has these settings after an upload of this owner, whose views may have left the device's use
     * meanwhile. Answers whether they brought anything new.
     */
    accepted: (owner: string, settings: MemberSettings, version: number, asked: number): boolean =>
      store(merge(owner, settings, version, asked), false),
  };
}

function readOwnership(stored: unknown): Ownership {
  const { owner, version, dirty } = (stored ?? {}) as Record<string, unknown>;
  return {
    owner: typeof owner === 'string' ? owner : undefined,
    version: Number.isInteger(version) ? (version as number) : 0,
    dirty: dirty === true,
  };
}
