import { isRecord } from '../../core/shape';
import { readStoredJson, removeStored, writeStored } from '../settings/storage';

/** The display mode and the sound switches, in the form in which the account keeps them. */
export type Choices = { mode: unknown; sounds: Readonly<Record<string, unknown>> };

const keyOf = (owner: string) => `airport-app-unsynced-choices-v1:${encodeURIComponent(owner)}`;

/**
 * What a member chose and the account was not told of yet: the page may be left or the device be offline before that.
 * It holds as long as the account's settings are those against which it was chosen.
 */
export function createUnsyncedChoices(storage: () => Storage) {
  return {
    keep(owner: string, version: number, choices: Choices): void {
      writeStored(keyOf(owner), JSON.stringify({ version, ...choices }), storage);
    },
    find(owner: string, settingsVersion: number): Choices | undefined {
      const { version, mode, sounds } = (readStoredJson(keyOf(owner), storage) ?? {}) as Record<string, unknown>;
      return version === settingsVersion ? { mode, sounds: isRecord(sounds) ? sounds : {} } : undefined;
    },
    drop: (owner: string) => removeStored(keyOf(owner), storage),
  };
}
