import { AIRPORT_CODES } from '../../core/capabilities';
import { asRecord, isRecord } from '../../core/readers';
import {
  type CameraPreset,
  isValidCameraPreset,
  MAX_CAMERA_PRESETS,
  MAX_PRESET_NAME_LENGTH,
} from '../settings/camera-preset-store';
import { type MemberSettings, SYNCED_SOUNDS } from './settings';

/** The saved views of each airport, by ICAO code. */
export type CameraViews = Record<string, CameraPreset[]>;

/** The settings that are synced between a member's devices. `mode` is the display mode. */
export type SyncedSettings = { views: CameraViews; mode?: string; sounds?: Readonly<Record<string, boolean>> };

const MAX_ID_LENGTH = 80;

/** Returns the valid views of known airports. */
export function sanitizeCameraViews(views: unknown): CameraViews {
  const validViews: CameraViews = {};
  for (const airport of AIRPORT_CODES) {
    const list = isRecord(views) ? views[airport] : undefined;
    if (Array.isArray(list)) validViews[airport] = sanitizePresets(list);
  }
  return validViews;
}

function sanitizePresets(list: readonly unknown[]): CameraPreset[] {
  const presetsById = new Map<string, CameraPreset>();
  for (const preset of list) {
    if (!isValidCameraPreset(preset)) continue;
    const { id, name, position, target, fov } = preset as CameraPreset;
    const isNamed = isNonEmptyText(id, MAX_ID_LENGTH) && isNonEmptyText(name, MAX_PRESET_NAME_LENGTH);
    if (isNamed && !presetsById.has(id)) presetsById.set(id, { id, name, position, target, fov });
  }
  return [...presetsById.values()].slice(0, MAX_CAMERA_PRESETS);
}

const isNonEmptyText = (value: unknown, maxLength: number): boolean =>
  typeof value === 'string' && value.length > 0 && value.length <= maxLength;

/** Returns the synced settings alone, with a fixed set and order of keys, so that they can be compared as text. */
export function normalizeSyncedSettings({ views, mode: displayMode, sounds }: MemberSettings): SyncedSettings {
  const validViews = sanitizeCameraViews(views);
  const switches = asRecord(sounds);
  const validSounds = SYNCED_SOUNDS.filter((key) => typeof switches[key] === 'boolean');
  return {
    views: Object.fromEntries(AIRPORT_CODES.map((airport) => [airport, validViews[airport] ?? []])),
    ...(typeof displayMode === 'string' ? { mode: displayMode } : {}),
    sounds: Object.fromEntries(validSounds.map((key) => [key, switches[key] as boolean])),
  };
}

export const serializeSyncedSettings = (settings: MemberSettings): string =>
  JSON.stringify(normalizeSyncedSettings(settings));
