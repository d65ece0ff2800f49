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

/**
 * The saved views of this device belong to one owner at a time, a member or the guest. Each owner's last views are kept
 * beside them and come back with the owner. Every operation that writes throws what a full or closed storage throws.
 */
export function createCameraViewCache(storage: () => Storage = () => localStorage) {
  let { owner, version, dirty } = readOwnership(readStoredJson(OWNER_KEY, storage));

  function read(): CameraViews {
    const stored = AIRPORT_CODES.map((airport) => [airport, readStoredJson(cameraPresetsKey(airport), storage) ?? []]);
    return sanitizeCameraViews(Object.fromEntries(stored));
  }

  function persist(): void {
    const entry = { owner, version, dirty };
    storage().setItem(cacheKey(owner), JSON.stringify({ ...entry, views: read() }));
    storage().setItem(OWNER_KEY, JSON.stringify(entry));
  }

  /** All four airports or none. */
  function write(views: unknown): void {
    const next = sanitizeCameraViews(views);
    const before = AIRPORT_CODES.map(cameraPresetsKey).map((key) => [key, readStored(key, storage)] as const);
    try {
      for (const airport of AIRPORT_CODES)
        storage().setItem(cameraPresetsKey(airport), JSON.stringify(next[airport] ?? []));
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

  function viewsOf(someone: string | undefined) {
    const entry = readStoredJson(cacheKey(someone), storage);
    return isRecord(entry) ? { ...readOwnership(entry), views: entry['views'] } : undefined;
  }

  return {
    /** The member to whom the views in use belong; none for the guest. */
    get owner() {
      return owner;
    },
    /** The account's settings version that they were last brought in line with. */
    get version() {
      return version;
    },
    /** The account has not been told of them yet. */
    get dirty() {
      return dirty;
    },
    read,
    changed(): void {
      dirty = owner !== undefined;
      persist();
    },
    /** Brings the views of whoever is signed in now. Answers whether the account has to be told of them. */
    reconcile(next: string | undefined, settings: MemberSettings, settingsVersion: number): boolean {
      persist();
      if (next === undefined) {
        if (owner !== undefined) write(viewsOf(undefined)?.views);
        ({ owner, version, dirty } = readOwnership(undefined));
      } else {
        const mine = viewsOf(next);
        const localWins = mine?.dirty === true && mine.version === settingsVersion;
        const { views } = settings;
        if (localWins) write(mine.views);
        else write(isRecord(views) ? views : (mine ?? viewsOf(undefined))?.views);
        owner = next;
        version = settingsVersion;
        dirty = localWins || !isRecord(views);
      }
      persist();
      return dirty;
    },
    /** The account answered an upload. After a conflict it has other views, and these are in use from now on. */
    accepted(
      settingsVersion: number,
      { conflict, views, stillDirty }: { conflict: boolean; views: unknown; stillDirty: boolean },
    ): void {
      if (conflict && isRecord(views)) write(views);
      version = settingsVersion;
      dirty = !conflict && stillDirty;
      persist();
    },
  };
}

function readOwnership(stored: unknown): { owner: string | undefined; version: number; dirty: boolean } {
  const { owner, version, dirty } = (stored ?? {}) as Record<string, unknown>;
  return {
    owner: typeof owner === 'string' ? owner : undefined,
    version: Number.isInteger(version) ? (version as number) : 0,
    dirty: dirty === true,
  };
}
