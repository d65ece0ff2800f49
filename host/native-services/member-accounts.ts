import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { createJsonFileStore } from './json-file';
import { Refusal } from './refusal';

type MemberSettings = Readonly<Record<string, unknown>>;
type Account = { salt: string; hash: string; settings: MemberSettings; version: number };
/**
 * A session as stored in sessions.json, under the digest of its id. So a copy of the file is not enough to sign in.
 * `at` is when the session began, in epoch milliseconds. `email` is missing until the user signs in.
 */
type Session = { email?: string; csrf: string; at: number };

const SESSION_DAYS = 180;
const MIN_PASSWORD_LENGTH = 8;
const MAX_SETTINGS_LENGTH = 512 * 1024;
const HASH_BYTES = 64;
const IS_SIGN_IN_PENDING = false; // users of this host need not verify their address before they are signed in
const DAY_MS = 86_400_000;

const hashPassword = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>;
const newId = () => randomBytes(32).toString('base64url');
/** Like `record[key]`, but undefined for keys such as "constructor", which every object inherits. */
const ownValue = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;
const digest = (id: string) => createHash('sha256').update(id).digest('hex');

/** Creates the store for accounts, their settings and the sessions. */
export function createMemberAccounts({ folder, now = Date.now }: { folder: string; now?: () => number }) {
  const accounts = createJsonFileStore<Record<string, Account>>(join(folder, 'accounts.json'), () => ({}));
  const sessions = createJsonFileStore<Record<string, Session>>(join(folder, 'sessions.json'), () => ({}));

  /** Starts a session, with `email` for a member and without it for a guest. Removes expired sessions. */
  function startSession(email?: string): string {
    const id = newId();
    const session: Session = { csrf: newId(), at: now() };
    if (email) session.email = email;
    const expiredBefore = now() - SESSION_DAYS * DAY_MS;
    const validSessions = Object.entries(sessions.read()).filter(([, { at }]) => at > expiredBefore);
    sessions.write({ ...Object.fromEntries(validSessions), [digest(id)]: session });
    return id;
  }

  const findSession = (id: string | undefined): Session | undefined =>
    id ? ownValue(sessions.read(), digest(id)) : undefined;

  const findAccount = (email: string | undefined): Account | undefined =>
    email ? ownValue(accounts.read(), email) : undefined;

  /** Returns what pages may know about a session. They send the token `csrf` back with every change. */
  function describeSession(id: string) {
    const session = findSession(id);
    const account = findAccount(session?.email);
    const state = { csrf: session?.csrf ?? '', pending: IS_SIGN_IN_PENDING };
    if (!account) return state;
    const member = { email: session?.email, settings: account.settings, settings_version: account.version };
    return { ...state, member };
  }

  /** Throws an error unless the request comes from a page that knows the session's token. */
  function checkToken(id: string | undefined, csrf: string | undefined): Session {
    if (!id)
      throw new Refusal('瀏覽器沒有保存 Cookie，無法登入。請允許這個網站使用 Cookie，再試一次。', 403, 'csrf_failed');
    const session = findSession(id);
    if (!session || !csrf || digest(csrf) !== digest(session.csrf))
      throw new Refusal('頁面已過期，請再試一次。', 403, 'csrf_failed');
    return session;
  }

  async function register(email: unknown, password: unknown): Promise<string> {
    const address = readEmail(email);
    if (typeof password !== 'string' || password.length < MIN_PASSWORD_LENGTH)
      throw new Refusal(`密碼至少需要 ${MIN_PASSWORD_LENGTH} 個字元。`, 400, 'weak_password');
    const salt = randomBytes(16);
    const hash = await hashPassword(password, salt, HASH_BYTES);
    if (findAccount(address)) throw new Refusal('這個電子郵件已經註冊，請直接登入。', 409, 'exists');
    const account = { salt: salt.toString('hex'), hash: hash.toString('hex'), settings: {}, version: 0 };
    accounts.write({ ...accounts.read(), [address]: account });
    return startSession(address);
  }

  async function login(email: unknown, password: unknown): Promise<string> {
    const address = readEmail(email);
    const account = findAccount(address);
    // an unknown address takes as long as a wrong password, so that the time does not tell which addresses have
    // accounts
    const salt = Buffer.from(account?.salt ?? '00', 'hex');
    const hash = await hashPassword(String(password ?? ''), salt, HASH_BYTES);
    if (!account || !timingSafeEqual(hash, Buffer.from(account.hash, 'hex')))
      throw new Refusal('電子郵件或密碼不正確。', 401, 'wrong_credentials');
    return startSession(address);
  }

  /**
   * Saves the settings if `version` is the latest one. Otherwise another page has changed them, and the stored settings
   * are returned.
   */
  function savePreferences(session: Session, settings: unknown, version: unknown) {
    const account = findAccount(session.email);
    if (!account) throw new Refusal('請先登入。', 401, 'signed_out');
    if (typeof settings !== 'object' || settings === null || Array.isArray(settings))
      throw new Refusal('設定格式不正確。', 400, 'invalid_settings');
    if (JSON.stringify(settings).length > MAX_SETTINGS_LENGTH)
      throw new Refusal('設定內容過大，無法同步。', 413, 'too_large');
    if (version !== account.version)
      return { conflict: true, settings: account.settings, settings_version: account.version };
    const next = { ...account, settings: settings as MemberSettings, version: account.version + 1 };
    accounts.write({ ...accounts.read(), [session.email!]: next });
    return { conflict: false, settings: next.settings, settings_version: next.version };
  }

  /** Ends a session. With `allDevices`, also ends all other sessions of the same member. */
  function logout(id: string, session: Session, allDevices: boolean): void {
    const remainingSessions = Object.entries(sessions.read()).filter(([key, { email }]) => {
      const isThisSession = key === digest(id);
      const isOfSameMember = email !== undefined && email === session.email; // guests have no email
      const isEnded = isThisSession || (allDevices && isOfSameMember);
      return !isEnded;
    });
    sessions.write(Object.fromEntries(remainingSessions));
  }

  return {
    findSession,
    startSession,
    describeSession,
    checkToken,
    register,
    login,
    savePreferences,
    logout,
  };
}

function readEmail(email: unknown): string {
  const address = typeof email === 'string' ? email.trim().toLowerCase() : '';
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address) || address.length > 254)
    throw new Refusal('請輸入有效的電子郵件。', 400, 'invalid_email');
  return address;
}
