import { readStoredJson, writeStored } from '../settings/storage';

const PROFILE_KEY = 'airport-member-profile-v1';
const MAX_NAME_LENGTH = 32;

/** What the member calls themselves; the picture is a data URL. */
export type MemberProfile = { name: string; avatar: string | null };

type StorageSource = Storage | (() => Storage);
const local = () => localStorage;

export function readMemberProfile(storage: StorageSource = local): MemberProfile {
  const { name, avatar } = (readStoredJson(PROFILE_KEY, storage) ?? {}) as Record<string, unknown>;
  return { name: typeof name === 'string' ? name : '', avatar: typeof avatar === 'string' ? avatar : null };
}

/** Keeps the profile on the device and tells the page. */
export function writeMemberProfile(
  { name, avatar }: { name?: unknown; avatar?: string | null },
  storage: StorageSource = local,
  events: EventTarget = window,
): MemberProfile {
  const text = String(name ?? '').trim();
  const profile = { name: text.slice(0, MAX_NAME_LENGTH), avatar: avatar ?? null };
  writeStored(PROFILE_KEY, JSON.stringify(profile), storage);
  events.dispatchEvent(new CustomEvent('airport-member-profile-changed', { detail: profile }));
  return profile;
}
