import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { createDeviceRecord } from './device-record';
import { Refusal } from './refusal';

type MemberSettings = Readonly<Record<string, unknown>>;
type Account = { salt: string; hash: string; settings: MemberSettings; version: number };
/** A session as stored in sessions.json, under the digest of its id. So a copy of the file is not enough to sign in. */
type Session = { email?: string; csrf: string; at: number };

const SESSION_DAYS = 180;
const MIN_PASSWORD_LENGTH = 8;
const MAX_SETTINGS_LENGTH = 512 * 1024;

const hashPassword = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>;
const newId = () => randomBytes(32).toString('base64url');
const digest = (id: string) => createHash('sha256').update(id).digest('hex');

/** Creates the store for accounts, their settings and the sessions. */
export function createMemberAccounts({ folder, now = Date.now }: { folder: string; now?: () => number }) {
  const accounts = createDeviceRecord<Record<string, Account>>(join(folder, 'accounts.json'), () => ({}));
  const sessions = createDeviceRecord<Record<string, Session>>(join(folder, 'sessions.json'), () => ({}));

  function startSession(email?: string): string {
    const id = newId();
    const oldest = now() - SESSION_DAYS * 86_400_000;
    const validSessions = Object.entries(sessions.read()).filter(([, session]) => session.at > oldest);
    sessions.write({
      ...Object.fromEntries(validSessions),
      [digest(id)]: { csrf: newId(), at: now(), ...(email ? { email } : {}) },
    });
    return id;
  }

  function endSessions(isEnded: (key: string, session: Session) => boolean): void {
    const remaining = Object.entries(sessions.read()).filter(([key, session]) => !isEnded(key, session));
    sessions.write(Object.fromEntries(remaining));
  }

  const findSession = (id: string | undefined): Session | undefined =>
    id && Object.hasOwn(sessions.read(), digest(id)) ? sessions.read()[digest(id)] : undefined;

  const findAccount = (email: string | undefined): Account | undefined =>
    email && Object.hasOwn(accounts.read(), email) ? accounts.read()[email] : undefined;

  /** Returns what pages may know about a session. They send the token `csrf` back with every change. */
  function describeSession(id: string) {
    const session = findSession(id);
    const account = findAccount(session?.email);
    return {
      csrf: session?.csrf ?? '',
      pending: false,
      ...(account
        ? { member: { email: session!.email, settings: account.settings, settings_version: account.version } }
        : {}),
    };
  }

  function checkToken(id: string | undefined, csrf: string | undefined): Session {
    if (!id)
      throw new Refusal(403, '瀏覽器沒有保存 Cookie，無法登入。請允許這個網站使用 Cookie，再試一次。', 'csrf_failed');
    const session = findSession(id);
    if (!session || !csrf || digest(csrf) !== digest(session.csrf))
      throw new Refusal(403, '頁面已過期，請再試一次。', 'csrf_failed');
    return session;
  }

  async function register(email: unknown, password: unknown): Promise<string> {
    const address = readEmail(email);
    if (typeof password !== 'string' || password.length < MIN_PASSWORD_LENGTH)
      throw new Refusal(400, `密碼至少需要 ${MIN_PASSWORD_LENGTH} 個字元。`, 'weak_password');
    const salt = randomBytes(16);
    const hash = await hashPassword(password, salt, 64);
    if (findAccount(address)) throw new Refusal(409, '這個電子郵件已經註冊，請直接登入。', 'exists');
    const account = { salt: salt.toString('hex'), hash: hash.toString('hex'), settings: {}, version: 0 };
    accounts.write({ ...accounts.read(), [address]: account });
    return startSession(address);
  }

  async function login(email: unknown, password: unknown): Promise<string> {
    const address = readEmail(email);
    const account = findAccount(address);
    const salt = Buffer.from(account?.salt ?? '00', 'hex');
    const hash = await hashPassword(String(password ?? ''), salt, 64);
    if (!account || !timingSafeEqual(hash, Buffer.from(account.hash, 'hex')))
      throw new Refusal(401, '電子郵件或密碼不正確。', 'wrong_credentials');
    return startSession(address);
  }

  /**
   * Saves the settings if `version` is the latest one. Otherwise another page has changed them, and the stored settings
   * are returned.
   */
  function savePreferences(session: Session, settings: unknown, version: unknown) {
    const account = findAccount(session.email);
    if (!account) throw new Refusal(401, '請先登入。', 'signed_out');
    if (typeof settings !== 'object' || settings === null || Array.isArray(settings))
      throw new Refusal(400, '設定格式不正確。', 'invalid_settings');
    if (JSON.stringify(settings).length > MAX_SETTINGS_LENGTH)
      throw new Refusal(413, '設定內容過大，無法同步。', 'too_large');
    if (version !== account.version)
      return { conflict: true, settings: account.settings, settings_version: account.version };
    const next = { ...account, settings: settings as MemberSettings, version: account.version + 1 };
    accounts.write({ ...accounts.read(), [session.email!]: next });
    return { conflict: false, settings: next.settings, settings_version: next.version };
  }

  const logout = (id: string, session: Session, allDevices: boolean) =>
    endSessions((key, other) => key === digest(id) || (allDevices && other.email === session.email));

  return {
    find: findSession,
    startSession,
    stateOf: describeSession,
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
    throw new Refusal(400, '請輸入有效的電子郵件。', 'invalid_email');
  return address;
}
