import { asRecord } from '../../core/readers';
import { readStored, resolveStorage, type StorageSource } from './storage';

type Point = readonly [number, number, number];

/** A camera view that the user has saved. Positions are in scene metres, `fov` is vertical, in degrees. */
export type CameraPreset = { id: string; name: string; position: Point; target: Point; fov: number };
export type PresetView = Pick<CameraPreset, 'position' | 'target' | 'fov'>;

/** Maximum number of saved views per airport. */
export const MAX_CAMERA_PRESETS = 5;
export const MAX_PRESET_NAME_LENGTH = 24;
export const SAVED_VIEWS_KEY_PREFIX = 'airport-camera-presets-v1:';
export const UNREADABLE_PRESETS_MESSAGE = '已儲存的視角資料無法讀取';

const MAX_COORDINATE_M = 200_000; // distance from the scene's origin along each axis
const MIN_TARGET_DISTANCE_M = 90;
const FOV_DEG = { min: 10, max: 100 };

export const cameraPresetsKey = (airport: string): string => SAVED_VIEWS_KEY_PREFIX + airport;

/** Checks the position, the target and the field of view, but not the id and the name. */
export function isValidCameraPreset(view: unknown): view is PresetView {
  const { position, target, fov } = asRecord(view);
  return (
    isPoint(position) &&
    isPoint(target) &&
    typeof fov === 'number' &&
    fov >= FOV_DEG.min &&
    fov <= FOV_DEG.max &&
    Math.hypot(position[0] - target[0], position[1] - target[1], position[2] - target[2]) >= MIN_TARGET_DISTANCE_M &&
    position[1] > target[1]
  );
}

const isPoint = (value: unknown): value is Point =>
  Array.isArray(value) &&
  value.length === 3 &&
  value.every((number) => typeof number === 'number' && Math.abs(number) < MAX_COORDINATE_M);

/** Reads and writes an airport's saved views. Never caches them, because other pages and the account change them. */
export function createCameraPresetStore(storage: StorageSource, airport: string, events: EventTarget = window) {
  const key = cameraPresetsKey(airport);

  function list(): CameraPreset[] {
    const text = readStored(key, storage);
    if (text === null) return [];
    return parsePresetList(text).filter(isNamedPreset).slice(0, MAX_CAMERA_PRESETS);
  }

  /** Throws the storage's own error if it is full or not available. */
  function writePresets(presets: CameraPreset[]): CameraPreset[] {
    resolveStorage(storage).setItem(key, JSON.stringify(presets));
    events.dispatchEvent(new CustomEvent('airport-camera-presets-changed', { detail: { airport } }));
    return presets;
  }

  return {
    list,
    add(name: string, view: PresetView): CameraPreset[] {
      const presets = list();
      if (presets.length >= MAX_CAMERA_PRESETS) throw new Error('每個機場最多儲存五個視角');
      if (!isValidCameraPreset(view)) throw new Error('此視角無法儲存，請調整鏡頭後再試');
      const preset: CameraPreset = {
        id: createId(),
        name: trimName(name) || `視角 ${presets.length + 1}`,
        position: [...view.position],
        target: [...view.target],
        fov: view.fov,
      };
      return writePresets([...presets, preset]);
    },
    remove: (id: string): CameraPreset[] => writePresets(list().filter((preset) => preset.id !== id)),
    rename(id: string, name: string): CameraPreset[] {
      const newName = trimName(name);
      if (!newName) throw new Error('請輸入視角名稱');
      return writePresets(list().map((preset) => (preset.id === id ? { ...preset, name: newName } : preset)));
    },
  };
}

const trimName = (name: string): string => name.trim().slice(0, MAX_PRESET_NAME_LENGTH);

function parsePresetList(text: string): unknown[] {
  try {
    const stored: unknown = JSON.parse(text);
    if (Array.isArray(stored)) return stored;
  } catch (cause) {
    throw new Error(UNREADABLE_PRESETS_MESSAGE, { cause });
  }
  throw new Error(UNREADABLE_PRESETS_MESSAGE);
}

function isNamedPreset(value: unknown): value is CameraPreset {
  const { id, name } = asRecord(value);
  return typeof id === 'string' && typeof name === 'string' && isValidCameraPreset(value);
}

/** Returns a random id. Old web views and insecure contexts have no crypto.randomUUID(). */
const createId = (): string =>
  globalThis.crypto?.randomUUID?.() ?? Date.now().toString(36) + Math.random().toString(36).slice(2);
