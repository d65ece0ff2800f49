import { AIRPORT_CODES } from '../../core/capabilities';
import { isRecord } from '../../core/shape';
import {
  type CameraPreset,
  cameraPresetsKey,
  isValidCameraPreset,
  LONGEST_PRESET_NAME,
  MAX_CAMERA_PRESETS,
} from '../settings/camera-preset-store';
import { readStored, readStoredJson } from '../settings/storage';
import type { MemberSettings } from './settings';

/** Airport to its saved views. */
export type CameraViews = Record<string, CameraPreset[]>;

const OWNER_KEY = 'airport-app-camera-owner-v1';
const CACHE_KEY_START = 'airport-app-camera-cache-v1:';
const LONGEST_ID = 80;

const cacheKey = (owner: string | undefined) => CACHE_KEY_START + encodeURIComponent(owner ?? 'guest');

/** Keeps of the views what this version of the app can show, whoever sent or stored them. */
export function sanitizeCameraViews(views: unknown): CameraViews {
  const kept: CameraViews = {};
  for (const airport of AIRPORT_CODES) {
    const list = isRecord(views) ? views[airport] : undefined;
    if (Array.isArray(list)) kept[airport] = sanitizeList(list);
  }
  return kept;
}

function sanitizeList(list: readonly unknown[]): CameraPreset[] {
  const kept = new Map<string, CameraPreset>();
  for (const view of list) {
    if (!isValidCameraPreset(view)) continue;
    const { id, name, position, target, fov } = view as CameraPreset;
    if (isText(id, LONGEST_ID) && isText(name, LONGEST_PRESET_NAME) && !kept.has(id))
      kept.set(id, { id, name, position, target, fov });
  }
  return [...kept.values()].slice(0, MAX_CAMERA_PRESETS);
}

const isText = (value: unknown, longest: number): boolean =>
  typeof value === 'string' && value.length > 0 && value.length <= longest;

type Ownership = { owner: string | undefined; version: number; dirty: boolean };

/**
 * The saved views of this device belong to one owner at a time, a member or the guest. Each owner's last views are kept
 * beside them and come back with the owner. Every operation that writes throws what a full or closed storage throws.
 * Nothing is remembered here: any window of the app may bring another owner's views.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  const ownership = (): Ownership => readOwnership(readStoredJson(OWNER_KEY, storage));

  function read(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  /** The views in use are this owner's. */
  function persist(entry: Ownership): void {
    storage().setItem(cacheKey(entry.owner), JSON.stringify({ ...entry, views: read() }));
    storage().setItem(OWNER_KEY, JSON.stringify(entry));
  }

  /**
   * All four airports and their owner, or nothing. Other windows see one key change after the other: with the owner
   * first, none of them takes the new views for those of the owner before.
   */
  function replace(entry: Ownership, views: unknown): void {
    const next = sanitizeCameraViews(views);
    const texts = [
      [OWNER_KEY, JSON.stringify(entry)],
      ...AIRPORT_CODES.map((airport) => [cameraPresetsKey(airport), JSON.stringify(next[airport] ?? [])]),
    ] as [string, string][];
    const before = texts.map(([key]) => [key, readStored(key, storage)] as const);
    try {
      for (const [key, text] of texts) storage().setItem(key, text);
    } catch (error) {
      for (const [key, text] of before) putBack(key, text);
      throw error;
    }
    persist(entry);
  }

  function putBack(key: string, text: string | null): void {
    try {
      if (text === null) storage().removeItem(key);
      else storage().setItem(key, text);
    } catch (cause) {
      console.warn('Saved views could not be put back', cause);
    }
  }

  function viewsOf(someone: string | undefined) {
    const entry = readStoredJson(cacheKey(someone), storage);
    return isRecord(entry) ? { ...readOwnership(entry), views: entry['views'] } : undefined;
  }

  return {
    /** The member to whom the views in use belong; none for the guest. */
    get owner() {
      return ownership().owner;
    },
    /** The account's settings version that they were last brought in line with. */
    get version() {
      return ownership().version;
    },
    /** The account has not been told of them yet. */
    get dirty() {
      return ownership().dirty;
    },
    read,
    changed(): void {
      const last = ownership();
      try {
        persist({ ...last, dirty: last.owner !== undefined });
      } catch (error) {
        storage().removeItem(cacheKey(last.owner)); // so that the views are kept before anybody else's come
        throw error;
      }
    },
    /** Brings the views of whoever is signed in now. Answers whether the account has to be told of them. */
    reconcile(next: string | undefined, settings: MemberSettings, settingsVersion: number): boolean {
      const last = ownership();
      const isCurrent = next === undefined || (last.dirty && last.version === settingsVersion);
      if (last.owner === next && isCurrent) return last.dirty; // another window may be writing them just now
      // Kept at every change. Another window may have brought the next owner's by now: those are not to be kept as his.
      if (!viewsOf(last.owner)) persist(last);
      const mine = viewsOf(next);
      if (next === undefined) {
        replace(readOwnership(undefined), mine?.views);
        return false;
      }
      const localWins = mine?.dirty === true && mine.version === settingsVersion;
      const { views } = settings;
      const dirty = localWins || !isRecord(views);
      const wanted = dirty ? (mine ?? viewsOf(undefined))?.views : views;
      replace({ owner: next, version: settingsVersion, dirty }, wanted);
      return dirty;
    },
    /** The account answered an upload. After a conflict it has other views, and these are in use from now on. */
    accepted(
      settingsVersion: number,
      { conflict, views, stillDirty }: { conflict: boolean; views: unknown; stillDirty: boolean },
    ): void {
      const entry = { owner: ownership().owner, version: settingsVersion, dirty: !conflict && stillDirty };
      if (conflict && isRecord(views)) replace(entry, views);
      else persist(entry);
    },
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
