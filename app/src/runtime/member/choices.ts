/*
 * Reduces untrusted settings to the choices that are synced, and turns them into text for
 * comparison. serializeChoices() relies on normalizeChoices(), which drops invalid values and puts
 * the keys in a fixed order, with the views checked by sanitizeCameraViews().
 */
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

/** The account settings that are synced between devices. */
export type Choices = { views: CameraViews; mode?: string; sounds?: Readonly<Record<string, boolean>> };

const MAX_ID_LENGTH = 80;

/** Returns the valid views of known airports. */
export function sanitizeCameraViews(views: unknown): CameraViews {
  // An airport without a list gets no key here, whereas normalizeChoices() gives it an empty list.
  const validViews: CameraViews = {};
  for (const airport of AIRPORT_CODES) {
    const list = isRecord(views) ? views[airport] : undefined;
    if (Array.isArray(list)) validViews[airport] = sanitizeViewList(list);
  }
  return validViews;
}

/**
 * The first view with an ID wins, and later duplicates are dropped. The limit is applied last, so
 * invalid views and duplicates do not use up places.
 */
function sanitizeViewList(list: readonly unknown[]): CameraPreset[] {
  const viewsById = new Map<string, CameraPreset>();
  for (const view of list) {
    if (!isValidCameraPreset(view)) continue;
    // Copies just these properties, so that unknown ones and a different key order do not affect
    // the text.
    const { id, name, position, target, fov } = view as CameraPreset;
    if (isNonEmptyText(id, MAX_ID_LENGTH) && isNonEmptyText(name, MAX_PRESET_NAME_LENGTH) && !viewsById.has(id))
      viewsById.set(id, { id, name, position, target, fov });
  }
  return [...viewsById.values()].slice(0, MAX_CAMERA_PRESETS);
}

const isNonEmptyText = (value: unknown, maxLength: number): boolean =>
  typeof value === 'string' && value.length > 0 && value.length <= maxLength;

/** Returns the choices with a fixed set and order of keys, so that they can be compared as text. */
export function normalizeChoices({ views, mode, sounds }: MemberSettings): Choices {
  const validViews = sanitizeCameraViews(views);
  const switches = asRecord(sounds);
  const validSounds = SYNCED_SOUNDS.filter((key) => typeof switches[key] === 'boolean');
  return {
    views: Object.fromEntries(AIRPORT_CODES.map((airport) => [airport, validViews[airport] ?? []])),
    ...(typeof mode === 'string' ? { mode } : {}),
    sounds: Object.fromEntries(validSounds.map((key) => [key, switches[key] as boolean])),
  };
}

/**
 * Missing views and an empty object give the same text, but the order of the views within an
 * airport still counts.
 */
export const serializeChoices = (settings: MemberSettings): string => JSON.stringify(normalizeChoices(settings));
