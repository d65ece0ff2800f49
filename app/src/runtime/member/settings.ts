import { asRecord } from '../../core/readers';
import type { SoundKey } from '../settings/sound-settings-store';

/** Sound switches that are synced between a member's devices. */
export const SYNCED_SOUNDS: readonly SoundKey[] = ['boarding', 'metro', 'ambience'];

/** Settings of the account, including keys that this version of the app does not know. */
export type MemberSettings = Readonly<Record<string, unknown>>;

/** The account's settings, and their version, which increases whenever they are changed. */
export type AccountSettings = { settings: MemberSettings; version: number };

export const NO_SETTINGS: AccountSettings = { settings: {}, version: 0 };

/** Reads the settings from a response or a member's record. */
export function readSettings(source: unknown): AccountSettings {
  const { settings, settings_version: version } = asRecord(source);
  return { settings: asRecord(settings), version: Number.isInteger(version) ? (version as number) : 0 };
}
