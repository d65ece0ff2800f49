/*
 * Keeps the member's name and picture together under one storage key, reads a wrongly typed field
 * as an empty name or a null picture, and announces each write with the profile as stored.
 */
import { asRecord } from '../../core/readers';
import { readStoredJson, type StorageSource, writeStored } from '../settings/storage';

const PROFILE_KEY = 'airport-member-profile-v1';
const MAX_NAME_LENGTH = 32;

/** The member's display name, and picture as a data URL. */
export type MemberProfile = { name: string; avatar: string | null };

export function readMemberProfile(storage?: StorageSource): MemberProfile {
  const { name, avatar } = asRecord(readStoredJson(PROFILE_KEY, storage));
  return { name: typeof name === 'string' ? name : '', avatar: typeof avatar === 'string' ? avatar : null };
}

/** Stores the profile on the device and dispatches `airport-member-profile-changed`. */
export function writeMemberProfile(
  { name, avatar }: { name?: unknown; avatar?: unknown },
  storage?: StorageSource,
  events: EventTarget = window,
): MemberProfile {
  // Null and undefined give an empty name, and 7 gives "7". Trimming before the cut keeps leading
  // spaces from using up the 32 characters.
  const text = String(name ?? '').trim();
  const profile = { name: text.slice(0, MAX_NAME_LENGTH), avatar: typeof avatar === 'string' ? avatar : null };
  writeStored(PROFILE_KEY, JSON.stringify(profile), storage);
  events.dispatchEvent(new CustomEvent('airport-member-profile-changed', { detail: profile }));
  return profile;
}
