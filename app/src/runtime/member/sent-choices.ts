import { fields } from '../../core/shape';
import { readStoredJson, writeStored } from '../settings/storage';
import { sanitizeCameraViews } from './camera-view-cache';
import { type MemberSettings, SYNCED_SOUNDS } from './settings';

const MOST_KEPT = 8; // each failed upload may be the one that arrived

const keyOf = (owner: string) => `airport-app-sent-choices-v1:${encodeURIComponent(owner)}`;

/** The part of an account's settings that devices choose, in one form whoever wrote it. */
function textOf({ views, mode, sounds }: MemberSettings): string {
  const switches = fields(sounds);
  return JSON.stringify([sanitizeCameraViews(views), mode, SYNCED_SOUNDS.map((key) => switches[key])]);
}

export const haveSameChoices = (one: MemberSettings, other: MemberSettings): boolean => textOf(one) === textOf(other);

/**
 * What this device sent to an account of late. The account may have taken a change although its answer was lost, or
 * went to another window: settings that equal one of these were changed by nobody else.
 */
export function createSentChoices(storage: () => Storage) {
  function read(owner: string): unknown[] {
    const kept = readStoredJson(keyOf(owner), storage);
    return Array.isArray(kept) ? kept : [];
  }
  return {
    add(owner: string, settings: MemberSettings): void {
      const sent = textOf(settings);
      const others = read(owner).filter((text) => text !== sent);
      writeStored(keyOf(owner), JSON.stringify([...others, sent].slice(-MOST_KEPT)), storage);
    },
    includes: (owner: string, settings: MemberSettings): boolean => read(owner).includes(textOf(settings)),
  };
}
