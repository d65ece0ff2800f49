import { isRecord } from '../../core/readers';
import { readStoredJson, writeStored } from '../settings/storage';
import { choicesText } from './choices';
import type { MemberSettings } from './settings';

const MAX_KEPT = 8; // each failed upload may be the one that arrived

const keyOf = (owner: string) => `airport-app-sent-choices-v1:${encodeURIComponent(owner)}`;

/**
 * What this device sent to an account of late. The account may have taken a change although its answer was lost, or
 * went to another window: settings that equal one of these were changed by nobody else.
 */
export function createSentChoices(storage: () => Storage) {
  function read(owner: string): { version: number; text: string }[] {
    const kept = readStoredJson(keyOf(owner), storage);
    return Array.isArray(kept) ? (kept.filter(isRecord) as never) : [];
  }
  return {
    /** `version`: the newest of the account's settings that the device knows. */
    add(owner: string, settings: MemberSettings, version: number): void {
      const text = choicesText(settings);
      const others = read(owner).filter((sent) => sent.text !== text);
      writeStored(keyOf(owner), JSON.stringify([...others, { version, text }].slice(-MAX_KEPT)), storage);
    },
    /** What may still be news to a device that knows this version. */
    since: (owner: string, version: number): string[] =>
      read(owner)
        .filter((sent) => sent.version >= version)
        .map(({ text }) => text),
  };
}
