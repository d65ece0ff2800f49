import { isRecord } from '../../core/readers';
import { readStoredJson, writeStored } from '../settings/storage';
import type { MemberSettings } from './settings';
import { serializeSyncedSettings } from './synced-settings';

/** More than the last upload is stored: if responses were lost, the account may have accepted any of these. */
const MAX_UPLOADS = 8;

/** `text` is the uploaded settings. `version` is the account's latest version that the device knew at the upload. */
type Upload = { version: number; text: string };

const storageKey = (owner: string) => `airport-app-sent-choices-v1:${encodeURIComponent(owner)}`;

/**
 * Stores the latest uploads of this device. If the account's settings equal one of them, no other device has changed
 * them. This works even if the response to the upload was lost or went to another window.
 */
export function createUploadHistory(storage: () => Storage) {
  function readUploads(owner: string): Upload[] {
    const uploads = readStoredJson(storageKey(owner), storage);
    return Array.isArray(uploads) ? (uploads.filter(isRecord) as unknown[] as Upload[]) : [];
  }
  return {
    /** `version` is the latest version of the account's settings that the device knows. */
    add(owner: string, settings: MemberSettings, version: number): void {
      const text = serializeSyncedSettings(settings);
      const others = readUploads(owner).filter((upload) => upload.text !== text);
      const latest = [...others, { version, text }].slice(-MAX_UPLOADS);
      writeStored(storageKey(owner), JSON.stringify(latest), storage);
    },
    /** Returns the settings, as text, of the uploads that were based on this version of the account or a newer one. */
    settingsSentSince: (owner: string, version: number): string[] =>
      readUploads(owner)
        .filter((upload) => upload.version >= version)
        .map(({ text }) => text),
  };
}
