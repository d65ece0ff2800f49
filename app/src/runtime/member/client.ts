import { isRecord, text } from '../../core/readers';
import { nativeApp, registerPlugin } from '../native/native-bridge';
import { createForegroundInterval, isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { jsonResponse, requestPath, withNativeTimeout } from '../requests/app-fetch';
import { writeStored } from '../settings/storage';
import { type MemberSettings, readSettings } from './settings';

export type Member = { email: string; name?: string; settings?: MemberSettings; settings_version?: number };

export type MemberState = {
  /** A first answer or failure has arrived. */
  ready: boolean;
  available: boolean;
  member?: Member;
  /** A sign-in waits for its verification. */
  pending?: boolean;
  /** Goes back with every request that changes something. */
  csrf?: string;
};

/** What the pages use of the one client. */
export type MemberClient = {
  readonly state: MemberState;
  /** Calls the listener at once, then after every change. */
  subscribe(listener: (state: MemberState) => void): () => void;
  /** Sends to the member service; a failure's message is the sentence to show. */
  request(path: string, body: unknown, method?: string): Promise<unknown>;
  /** The account changed here: this page and the app's others look again. */
  changed(): unknown;
};

/** `status` and `code` say what the service refused; an unreachable service gives neither. */
export type MemberServiceError = Error & { status?: number; code?: string };

export type MemberClientOptions = { fetch: typeof fetch; events?: EventTarget; document?: Document };

const SERVICE = '/api/member';
const CHANGED_KEY = 'airport-member-event-v1';
const ANSWER_MS = 15_000;
const REFRESH_MS = 60_000;
const CONFLICT = 409;

/** Asks the member service; a failure's message is the sentence to show. */
const createTransport =
  (fetcher: typeof fetch) =>
  async (path: string, options: RequestInit = {}): Promise<unknown> => {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), ANSWER_MS);
    let response: Response;
    let answer: { message?: string; error?: string; conflict?: boolean } | null;
    try {
      const request = { ...options, credentials: 'same-origin', cache: 'no-store', signal: late.signal } as const;
      response = await fetcher(SERVICE + path, request);
      answer = await response.json();
    } catch (cause) {
      throw new Error('會員服務暫時無法使用，請稍後再試。', { cause });
    } finally {
      clearTimeout(timer);
    }
    const { status } = response;
    if (response.ok || (status === CONFLICT && answer?.conflict)) return answer;
    const usual = status === CONFLICT ? '請重新確認帳號。' : '會員服務暫時無法使用。';
    throw Object.assign(new Error(text(answer?.message) || usual), { status, code: answer?.error });
  };

/** Knows who is signed in, and speaks with the member service for the whole page. */
export function createMemberClient({
  fetch: fetcher,
  events = window,
  document = globalThis.document,
}: MemberClientOptions) {
  const transport = createTransport(fetcher);
  const listeners = new Set<(state: MemberState) => void>();
  let state: MemberState = { ready: false, available: false };
  let refreshing: Promise<MemberState> | undefined;

  function emit(): void {
    for (const listener of listeners) listener(state);
  }

  async function readState(): Promise<MemberState> {
    try {
      state = { ...parseState(await transport('/state')), ready: true, available: true };
    } catch (cause) {
      console.warn('The member service did not say who is signed in', cause);
      state = { ...state, ready: true, available: false };
    }
    refreshing = undefined;
    emit();
    return state;
  }

  const refresh = (): Promise<MemberState> => (refreshing ??= readState());

  async function request(path: string, body: unknown, method = 'POST'): Promise<unknown> {
    await firstAnswer;
    if (!state.csrf || !state.available) await refresh();
    if (!state.csrf) throw new Error('會員服務尚未完成設定。');
    const headers = { 'Content-Type': 'application/json', 'X-Member-CSRF': state.csrf };
    try {
      return await transport(path, { method, headers, body: JSON.stringify(body) });
    } catch (error) {
      const { status, code } = error as MemberServiceError;
      if (status === 401 || code === 'csrf_failed') await refresh(); // the next attempt has a new token
      throw error;
    }
  }

  async function refreshAfterChange(): Promise<MemberState> {
    await refreshing; // an answer that is under way may be older than the change
    return refresh();
  }

  function changed(): Promise<MemberState> {
    writeStored(CHANGED_KEY, String(Date.now()));
    return refreshAfterChange();
  }

  const listening = new AbortController();
  const onStorage = (event: Event) => {
    if ((event as StorageEvent).key === CHANGED_KEY) void refreshAfterChange();
  };
  const checks = createForegroundInterval(
    () => {
      if (isPageVisible(document) && state.member) void refresh();
    },
    REFRESH_MS,
    { document, events },
  );
  onVisibilityChange((seen) => seen && void refresh(), listening.signal, document);
  events.addEventListener('storage', onStorage);
  const firstAnswer = refresh();

  return {
    get state() {
      return state;
    },
    subscribe(listener: (state: MemberState) => void): () => void {
      listeners.add(listener);
      listener(state);
      return () => listeners.delete(listener);
    },
    emit,
    transport,
    refresh,
    request,
    changed,
    dispose(): void {
      checks.dispose();
      listening.abort();
      events.removeEventListener('storage', onStorage);
      listeners.clear();
    },
  } satisfies MemberClient & Record<string, unknown>;
}

function parseState(body: unknown): Omit<MemberState, 'ready' | 'available'> {
  if (!isRecord(body)) throw new Error('The state is no record');
  const { member, pending, csrf } = body;
  const state = { pending: pending === true, ...(typeof csrf === 'string' ? { csrf } : {}) };
  if (!isRecord(member) || typeof member['email'] !== 'string') return state;
  const { settings, version } = readSettings(member);
  return {
    ...state,
    member: { email: member['email'], name: text(member['name']), settings, settings_version: version },
  };
}

/** The native side holds the session; no page ever sees a password. */
export type MemberServicePlugin = {
  request(request: {
    dark: boolean;
    /** Below /api/member. */
    path: string;
    method: string;
    csrf: string;
    data: unknown;
  }): Promise<{ status: number; data: unknown }>;
};

/** A fetch that reaches the member service through the native side, and nothing else. */
export const createMemberFetch =
  (members: MemberServicePlugin): typeof fetch =>
  async (url, { method = 'GET', headers, body, signal } = {}) => {
    const path = requestPath(url as RequestInfo | URL);
    if (!path.startsWith(`${SERVICE}/`)) throw new Error('不支援的會員操作。');
    const call = () =>
      members.request({
        dark: document.documentElement.classList.contains('night'),
        path: path.slice(SERVICE.length),
        method,
        csrf: new Headers(headers).get('X-Member-CSRF') ?? '',
        data: typeof body === 'string' ? JSON.parse(body) : {},
      });
    const { status, data } = await withNativeTimeout(call, signal);
    return jsonResponse(data, status);
  };

let shared: ReturnType<typeof createMemberClient> | undefined;

/** The page's one client. */
export function getMemberClient(): ReturnType<typeof createMemberClient> {
  if (shared) return shared;
  const client = createMemberClient({ fetch: createMemberFetch(registerPlugin<MemberServicePlugin>('Members')) });
  const returning = nativeApp.addListener('appStateChange', ({ isActive }) => {
    if (isActive) void client.refresh();
  });
  returning.catch((cause) => console.warn('A return to the app will not refresh the account', cause));
  window.addEventListener(
    'pagehide',
    () => {
      returning.then((handle) => handle.remove()).catch(() => undefined); // nothing to remove then
      client.dispose();
      shared = undefined; // a page that the browser kept gets a new one
    },
    { once: true },
  );
  shared = client;
  return client;
}
