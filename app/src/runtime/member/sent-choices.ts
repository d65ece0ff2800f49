import { isRecord } from '../../core/readers';
import { readStoredJson, writeStored } from '../settings/storage';
import { serializeChoices } from './choices';
import type { MemberSettings } from './settings';

const MAX_RECORDS = 8; // more than one, because the account may have accepted any upload whose response was lost

/** An upload: the choices as text, and the version of the account's settings that the device knew. */
type SentChoices = { version: number; text: string };

const storageKey = (owner: string) => `airport-app-sent-choices-v1:${encodeURIComponent(owner)}`;

/**
 * Stores the latest uploads of this device. If the account's settings equal one of them, no other device has changed
 * them. This works even if the response to the upload was lost or went to another window.
 */
export function createSentChoices(storage: () => Storage) {
  function readUploads(owner: string): SentChoices[] {
    const uploads = readStoredJson(storageKey(owner), storage);
    return Array.isArray(uploads) ? (uploads.filter(isRecord) as unknown[] as SentChoices[]) : [];
  }
  return {
    /** `version` is the latest version of the account's settings that the device knows. */
    add(owner: string, settings: MemberSettings, version: number): void {
      const text = serializeChoices(settings);
      const others = readUploads(owner).filter((upload) => upload.text !== text);
      const latest = [...others, { version, text }].slice(-MAX_RECORDS);
      writeStored(storageKey(owner), JSON.stringify(latest), storage);
    },
    /** Returns the uploads, as text, that were sent when the device knew this version or a newer one. */
    since: (owner: string, version: number): string[] =>
      readUploads(owner)
        .filter((upload) => upload.version >= version)
        .map(({ text }) => text),
  };
}
