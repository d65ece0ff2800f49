import { isRecord } from '../../core/readers';
import type { SoundKey } from '../settings/sound-settings-store';

/** The sound switches that are the same on all devices of a member. */
export const SYNCED_SOUNDS: readonly SoundKey[] = ['boarding', 'metro', 'ambience'];

/** What the account keeps, also keys that this version of the app does not know. */
export type MemberSettings = Readonly<Record<string, unknown>>;

/** The settings and the version that they have reached, out of an answer or of a member's record. */
export function readSettings(source: unknown): { settings: MemberSettings; version: number } {
  const { settings, settings_version: version } = (source ?? {}) as Record<string, unknown>;
  return { settings: isRecord(settings) ? settings : {}, version: Number.isInteger(version) ? (version as number) : 0 };
}
