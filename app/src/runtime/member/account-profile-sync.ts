/*
 * Keeps the member profile on this device and the `profile` entry of the account's settings the
 * same. States from the client pass through onMemberState(), which stores the account's profile
 * here. Edits arrive as events and go the other way, through a timer, flush() and uploadProfile().
 * Both directions share `accountSettings`, the last known settings with their version, which an
 * upload sends back with the profile replaced. Unsent edits survive newer settings that arrive
 * with a state, but a conflict in response to an upload discards them.
 */
import { asRecord } from '../../core/readers';
import { onVisibilityChange } from '../page/page-visibility';
import type { MemberClient, MemberState } from './client';
import { readMemberProfile, writeMemberProfile } from './profile';
import { NO_SETTINGS, readSettings } from './settings';

export type AccountProfileSyncOptions = {
  client: MemberClient;
  document?: Document;
  events?: EventTarget;
  storage?: () => Storage;
};

const UPLOAD_DELAY_MS = 400;
const RETRY_MS = 5000;

/** Syncs the member's name and picture with the account. For the account pages, where members edit them. */
export function startAccountProfileSync({
  client,
  document = globalThis.document,
  events = window,
  storage = () => localStorage,
}: AccountProfileSyncOptions) {
  // Needed besides `account`, which is undefined both for a guest and before the first usable
  // state.
  let isAccountKnown = false;
  let account: string | undefined;
  let accountSettings = NO_SETTINGS;
  let hasUnsentEdits = false;
  let editCount = 0;
  let pendingUpload: Promise<void> | undefined;
  // Set while the account's profile is written, so that the change event of that write is not
  // taken for an edit and uploaded again.
  let isStoringAccountProfile = false;
  let uploadTimer: ReturnType<typeof setTimeout> | undefined;

  const publishStatus = (text: string) =>
    events.dispatchEvent(new CustomEvent('airport-member-sync', { detail: { text } }));

  // There is only one timer, so a new call replaces the earlier delay: an edit during the 5000 ms
  // before a retry brings the upload forward to 400 ms.
  function scheduleUpload(delayMs: number): void {
    clearTimeout(uploadTimer);
    uploadTimer = setTimeout(() => void flush(), delayMs);
  }

  function storeAccountProfile(): void {
    isStoringAccountProfile = true;
    try {
      writeMemberProfile(asRecord(accountSettings.settings['profile']), storage, events);
    } finally {
      isStoringAccountProfile = false;
    }
  }

  function onMemberState({ ready, available, member }: MemberState): void {
    // An unavailable service says nothing about who is signed in, so the profile on the device
    // stays.
    if (!ready || !available) return;
    const received = readSettings(member);
    const hasAccountChanged = !isAccountKnown || member?.email !== account;
    // While an upload runs, its response decides the next version, so states are not taken over.
    const hasNewSettings = received.version > accountSettings.version && !pendingUpload;
    if (hasAccountChanged) {
      isAccountKnown = true;
      account = member?.email;
      hasUnsentEdits = false;
    }
    if (hasAccountChanged || hasNewSettings) {
      accountSettings = received;
      if (!hasUnsentEdits) storeAccountProfile();
    }
    if (hasUnsentEdits) scheduleUpload(UPLOAD_DELAY_MS);
  }

  async function uploadProfile(): Promise<void> {
    const uploadedAccount = account;
    const uploadedEditCount = editCount;
    try {
      const profile = readMemberProfile(storage);
      const { settings, version } = accountSettings;
      const body = { version, settings: { ...settings, profile } };
      const response = await client.request('/preferences', body, 'PUT');
      // Someone else may have signed in during the request. The response must then not replace the
      // settings of the new account.
      if (account !== uploadedAccount) return;
      accountSettings = readSettings(response);
      const isConflict = Boolean(asRecord(response)['conflict']);
      const wasEditedMeanwhile = editCount !== uploadedEditCount;
      // If `editCount` was 1 when the upload was sent and is 2 now, the second edit is still
      // unsent, and flush() schedules another upload for it.
      hasUnsentEdits = wasEditedMeanwhile && !isConflict;
      if (isConflict) {
        storeAccountProfile();
        publishStatus('已套用帳號最新個人資料，請確認後再儲存。');
      } else {
        publishStatus('個人資料已同步至會員。');
        client.changed(); // refreshes the account's state in all pages of the app
      }
    } catch (cause) {
      console.warn('Cannot upload the profile', cause);
      if (account === uploadedAccount) publishStatus('個人資料尚未同步，請保持連線後再試。');
    }
  }

  /** Uploads pending edits immediately. */
  async function flush(): Promise<void> {
    clearTimeout(uploadTimer);
    if (!hasUnsentEdits || !account) return;
    // Calls during an upload share its promise, so two uploads never overlap. Edits made
    // meanwhile, or a failure, leave `hasUnsentEdits` set and lead to a new attempt after
    // RETRY_MS.
    pendingUpload ??= uploadProfile().finally(() => {
      pendingUpload = undefined;
      if (hasUnsentEdits) scheduleUpload(RETRY_MS);
    });
    await pendingUpload;
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  events.addEventListener(
    'airport-member-profile-changed',
    () => {
      if (isStoringAccountProfile || !account) return;
      hasUnsentEdits = true;
      editCount++;
      scheduleUpload(UPLOAD_DELAY_MS);
    },
    { signal },
  );
  const onVisibility = (isVisible: boolean) => {
    if (isVisible && hasUnsentEdits) scheduleUpload(UPLOAD_DELAY_MS);
  };
  onVisibilityChange(onVisibility, signal, document);
  const unsubscribe = client.subscribe(onMemberState);
  return {
    flush,
    dispose(): void {
      listeners.abort();
      unsubscribe();
      clearTimeout(uploadTimer);
      // Keeps an upload that fails after the disposal from scheduling a retry.
      hasUnsentEdits = false;
    },
  };
}
