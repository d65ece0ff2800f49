import { asRecord, type Fields, isFiniteNumber } from '../../core/readers';
import { pageNow } from '../../runtime/requests/page-clock';

const KEYS = { rail: 'airport-active-rail-guidance-v1', mixed: 'airport-active-mixed-guidance-v1' };
const MAX_AGE_MS = 12 * 3_600_000;
const MAX_TEXT_LENGTH = 2_000_000;

/** Whether session storage contains a saved guidance. It may be expired or belong to another user. */
export function hasSavedGuidance(): boolean {
  try {
    return Object.values(KEYS).some((key) => sessionStorage.getItem(key) !== null);
  } catch {
    return false; // storage is blocked; a warning is logged when the record is read or written
  }
}

/** Saves the state of a guidance in session storage, so that the guidance can continue after a page reload. */
export function createSessionRecord(kind: keyof typeof KEYS, storage?: Storage) {
  const key = KEYS[kind];
  let hasWarned = false; // one warning is enough, because the record is written every few seconds

  function tryStorage<Result>(access: (storage: Storage) => Result): Result | null {
    try {
      return access(storage ?? sessionStorage);
    } catch (cause) {
      if (!hasWarned) console.warn('The guidance will not survive a reload', cause);
      hasWarned = true;
      return null;
    }
  }

  return {
    write(record: object, userId: string): void {
      const text = JSON.stringify({ schema: 1, owner: userId, expires: pageNow() + MAX_AGE_MS, ...record });
      if (text.length < MAX_TEXT_LENGTH) tryStorage((session) => session.setItem(key, text));
    },
    /** Returns the saved state, or null if it has expired or belongs to another user. */
    read(userId: string): Fields | null {
      const record = asRecord(tryStorage((session) => JSON.parse(session.getItem(key) ?? 'null')));
      const isCurrent = isFiniteNumber(record.expires) && record.expires > pageNow();
      return record.schema === 1 && record.owner === userId && isCurrent ? record : null;
    },
    clear: (): void => void tryStorage((session) => session.removeItem(key)),
  };
}
