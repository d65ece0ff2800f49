import { isRecord } from '../../core/readers';
import { onVisibilityChange } from '../page/page-visibility';
import type { MemberClient, MemberState } from './client';
import { readMemberProfile, writeMemberProfile } from './profile';
import { type MemberSettings, readSettings } from './settings';

export type AccountProfileSyncOptions = {
  client: MemberClient;
  document?: Document;
  events?: EventTarget;
  storage?: () => Storage;
};

const QUIET_MS = 400;
const RETRY_MS = 5000;

/** For the account's own pages, where members edit their name and picture: keeps both the same on device and account. */
export function startAccountProfileSync({
  client,
  document = globalThis.document,
  events = window,
  storage = () => localStorage,
}: AccountProfileSyncOptions) {
  let isKnown = false;
  let account: string | undefined;
  let settings: MemberSettings = {};
  let version = 0;
  let dirty = false;
  let revision = 0;
  let uploading: Promise<void> | undefined;
  let writing = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const report = (text: string) => events.dispatchEvent(new CustomEvent('airport-member-sync', { detail: { text } }));

  function schedule(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void flush(), delayMs);
  }

  function applyProfile(): void {
    const { name, avatar } = isRecord(settings['profile']) ? settings['profile'] : {};
    writing = true;
    try {
      writeMemberProfile({ name, avatar: typeof avatar === 'string' ? avatar : null }, storage, events);
    } finally {
      writing = false;
    }
  }

  function follow({ ready, available, member }: MemberState): void {
    if (!ready || !available) return;
    const next = readSettings(member);
    if (!isKnown || member?.email !== account) {
      isKnown = true;
      account = member?.email;
      ({ settings, version } = next);
      dirty = false;
      applyProfile();
    } else if (next.version > version && !uploading) {
      ({ settings, version } = next);
      if (!dirty) applyProfile();
    }
    if (dirty) schedule(QUIET_MS);
  }

  async function upload(): Promise<void> {
    const sent = { account, revision };
    try {
      const profile = readMemberProfile(storage);
      const body = { version, settings: { ...settings, profile } };
      const answer = (await client.request('/preferences', body, 'PUT')) as { conflict?: boolean } | null;
      if (account !== sent.account) return;
      ({ settings, version } = readSettings(answer));
      dirty = !answer?.conflict && revision !== sent.revision;
      if (answer?.conflict) {
        applyProfile();
        report('已套用帳號最新個人資料，請確認後再儲存。');
      } else {
        report('個人資料已同步至會員。');
        client.changed();
      }
    } catch (cause) {
      console.warn('The profile did not reach the account', cause);
      if (account === sent.account) report('個人資料尚未同步，請保持連線後再試。');
    }
  }

  /** Uploads edits that are not on the account yet, at once. */
  async function flush(): Promise<void> {
    clearTimeout(timer);
    if (!dirty || !account) return;
    uploading ??= upload().finally(() => {
      uploading = undefined;
      if (dirty) schedule(RETRY_MS);
    });
    await uploading;
  }

  const listening = new AbortController();
  const { signal } = listening;
  events.addEventListener(
    'airport-member-profile-changed',
    () => {
      if (writing || !account) return;
      dirty = true;
      revision++;
      schedule(QUIET_MS);
    },
    { signal },
  );
  onVisibilityChange((seen) => seen && dirty && schedule(QUIET_MS), signal, document);
  const unsubscribe = client.subscribe(follow);
  return {
    flush,
    dispose(): void {
      listening.abort();
      unsubscribe();
      clearTimeout(timer);
      dirty = false;
    },
  };
}
