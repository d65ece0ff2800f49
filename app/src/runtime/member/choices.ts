import { AIRPORT_CODES } from '../../core/capabilities';
import { asRecord, isRecord } from '../../core/readers';
import {
  type CameraPreset,
  isValidCameraPreset,
  MAX_CAMERA_PRESETS,
  MAX_PRESET_NAME_LENGTH,
} from '../settings/camera-preset-store';
import { type MemberSettings, SYNCED_SOUNDS } from './settings';

/** Airport to its saved views. */
export type CameraViews = Record<string, CameraPreset[]>;

/** The part of an account's settings that devices choose. */
export type Choices = { views: CameraViews; mode?: string; sounds?: Readonly<Record<string, boolean>> };

const MAX_ID_LENGTH = 80;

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
    if (isText(id, MAX_ID_LENGTH) && isText(name, MAX_PRESET_NAME_LENGTH) && !kept.has(id))
      kept.set(id, { id, name, position, target, fov });
  }
  return [...kept.values()].slice(0, MAX_CAMERA_PRESETS);
}

const isText = (value: unknown, longest: number): boolean =>
  typeof value === 'string' && value.length > 0 && value.length <= longest;

/** In one form, whoever wrote them. */
export function choicesOf({ views, mode, sounds }: MemberSettings): Choices {
  const known = sanitizeCameraViews(views);
  const switches = asRecord(sounds);
  return {
    views: Object.fromEntries(AIRPORT_CODES.map((airport) => [airport, known[airport] ?? []])),
    ...(typeof mode === 'string' && { mode }),
    sounds: Object.fromEntries(
      SYNCED_SOUNDS.flatMap((key) => (typeof switches[key] === 'boolean' ? [[key, switches[key]]] : [])),
    ),
  };
}

export const choicesText = (settings: MemberSettings): string => JSON.stringify(choicesOf(settings));
