import { isRecord, text } from '../../core/readers';
import { nativeApp, registerPlugin } from '../native/native-bridge';
import { createForegroundInterval, isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { jsonResponse, requestPath, withNativeTimeout } from '../requests/app-fetch';
import { writeStored } from '../settings/storage';
import { type MemberSettings, readSettings } from './settings';

export type Member = { email: string; name?: string; settings?: MemberSettings; settings_version?: number };

export type MemberState = {
  /** Whether the first request has ended, successfully or not. */
  ready: boolean;
  available: boolean;
  member?: Member;
  /** Whether a sign-in still needs to be verified. */
  pending?: boolean;
  /** Token that every request with a change must send. */
  csrf?: string;
};

/** The part of the member service's client that pages use. */
export type MemberClient = {
  readonly state: MemberState;
  /** Calls the listener immediately and after every change. Returns a function that unsubscribes. */
  subscribe(listener: (state: MemberState) => void): () => void;
  /** Sends a change to the member service. Rejects with a message for the user. */
  request(path: string, body: unknown, method?: string): Promise<unknown>;
  /** Call after a change of the account. Refreshes the state in this page and the app's other pages. */
  changed(): unknown;
};

/** `status` and `code` come from the service's response. Both are undefined if there was none. */
export type MemberServiceError = Error & { status?: number; code?: string };

export type MemberClientOptions = { fetch: typeof fetch; events?: EventTarget; document?: Document };

const SERVICE_PATH = '/api/member';
const CHANGED_KEY = 'airport-member-event-v1';
const RESPONSE_TIMEOUT_MS = 15_000;
const REFRESH_INTERVAL_MS = 60_000;
const HTTP_CONFLICT = 409;

/** Returns a function that sends requests to the member service. It rejects with a message for the user. */
const createTransport =
  (fetcher: typeof fetch) =>
  async (path: string, options: RequestInit = {}): Promise<unknown> => {
    const timeout = new AbortController();
    const timer = setTimeout(() => timeout.abort(), RESPONSE_TIMEOUT_MS);
    let response: Response;
    let responseBody: { message?: string; error?: string; conflict?: boolean } | null;
    try {
      const request = { ...options, credentials: 'same-origin', cache: 'no-store', signal: timeout.signal } as const;
      response = await fetcher(SERVICE_PATH + path, request);
      responseBody = await response.json();
    } catch (cause) {
      throw new Error('會員服務暫時無法使用，請稍後再試。', { cause });
    } finally {
      clearTimeout(timer);
    }
    const { status } = response;
    if (response.ok || (status === HTTP_CONFLICT && responseBody?.conflict)) return responseBody;
    const defaultMessage = status === HTTP_CONFLICT ? '請重新確認帳號。' : '會員服務暫時無法使用。';
    throw Object.assign(new Error(text(responseBody?.message) || defaultMessage), {
      status,
      code: responseBody?.error,
    });
  };

/** Keeps the state of the signed-in account, and sends requests to the member service. */
export function createMemberClient({
  fetch: fetcher,
  events = window,
  document = globalThis.document,
}: MemberClientOptions) {
  const transport = createTransport(fetcher);
  const listeners = new Set<(state: MemberState) => void>();
  let state: MemberState = { ready: false, available: false };
  let pendingRefresh: Promise<MemberState> | undefined;

  function emit(): void {
    for (const listener of listeners) listener(state);
  }

  async function fetchState(): Promise<MemberState> {
    try {
      state = { ...parseState(await transport('/state')), ready: true, available: true };
    } catch (cause) {
      console.warn('Cannot read the member state', cause);
      state = { ...state, ready: true, available: false };
    }
    pendingRefresh = undefined;
    emit();
    return state;
  }

  const refresh = (): Promise<MemberState> => (pendingRefresh ??= fetchState());

  async function request(path: string, body: unknown, method = 'POST'): Promise<unknown> {
    await firstRefresh;
    if (!state.csrf || !state.available) await refresh();
    if (!state.csrf) throw new Error('會員服務尚未完成設定。');
    const headers = { 'Content-Type': 'application/json', 'X-Member-CSRF': state.csrf };
    try {
      return await transport(path, { method, headers, body: JSON.stringify(body) });
    } catch (error) {
      const { status, code } = error as MemberServiceError;
      if (status === 401 || code === 'csrf_failed') await refresh(); // so that the next attempt has a new token
      throw error;
    }
  }

  async function refreshAfterChange(): Promise<MemberState> {
    await pendingRefresh; // a pending response may be older than the change
    return refresh();
  }

  function changed(): Promise<MemberState> {
    writeStored(CHANGED_KEY, String(Date.now()));
    return refreshAfterChange();
  }

  const disposal = new AbortController();
  const onStorage = (event: Event) => {
    if ((event as StorageEvent).key === CHANGED_KEY) void refreshAfterChange();
  };
  const refreshTimer = createForegroundInterval(
    () => {
      if (isPageVisible(document) && state.member) void refresh();
    },
    REFRESH_INTERVAL_MS,
    { document, events },
  );
  const onVisibility = (isVisible: boolean) => {
    if (isVisible) void refresh();
  };
  onVisibilityChange(onVisibility, disposal.signal, document);
  events.addEventListener('storage', onStorage);
  const firstRefresh = refresh();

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
      refreshTimer.dispose();
      disposal.abort();
      events.removeEventListener('storage', onStorage);
      listeners.clear();
    },
  } satisfies MemberClient & Record<string, unknown>;
}

function parseState(body: unknown): Omit<MemberState, 'ready' | 'available'> {
  if (!isRecord(body)) throw new Error('The member state is not an object');
  const { member, pending, csrf } = body;
  const state = { pending: pending === true, ...(typeof csrf === 'string' ? { csrf } : {}) };
  if (!isRecord(member) || typeof member['email'] !== 'string') return state;
  const { settings, version } = readSettings(member);
  return {
    ...state,
    member: { email: member['email'], name: text(member['name']), settings, settings_version: version },
  };
}

/** The native plugin that holds the session. Pages never handle passwords. */
export type MemberServicePlugin = {
  request(request: {
    dark: boolean;
    /** Path below /api/member. */
    path: string;
    method: string;
    csrf: string;
    data: unknown;
  }): Promise<{ status: number; data: unknown }>;
};

/** Returns a fetch function for the member service only, which sends requests through the native plugin. */
export const createMemberFetch =
  (members: MemberServicePlugin): typeof fetch =>
  async (url, { method = 'GET', headers, body, signal } = {}) => {
    const path = requestPath(url as RequestInfo | URL);
    if (!path.startsWith(`${SERVICE_PATH}/`)) throw new Error('不支援的會員操作。');
    const call = () =>
      members.request({
        dark: document.documentElement.classList.contains('night'),
        path: path.slice(SERVICE_PATH.length),
        method,
        csrf: new Headers(headers).get('X-Member-CSRF') ?? '',
        data: typeof body === 'string' ? JSON.parse(body) : {},
      });
    const { status, data } = await withNativeTimeout(call, signal);
    return jsonResponse(data, status);
  };

let pageClient: ReturnType<typeof createMemberClient> | undefined;

/** Returns the page's shared client, created on first use. */
export function getMemberClient(): ReturnType<typeof createMemberClient> {
  if (pageClient) return pageClient;
  const client = createMemberClient({ fetch: createMemberFetch(registerPlugin<MemberServicePlugin>('Members')) });
  const appStateListener = nativeApp.addListener('appStateChange', ({ isActive }) => {
    if (isActive) void client.refresh();
  });
  appStateListener.catch((cause) => console.warn('Cannot listen for the return to the app', cause));
  window.addEventListener(
    'pagehide',
    () => {
      // If the listener could not be added, there is nothing to remove.
      appStateListener.then((handle) => handle.remove()).catch(() => undefined);
      client.dispose();
      pageClient = undefined; // a page that the browser restores creates a new one
    },
    { once: true },
  );
  pageClient = client;
  return client;
}
