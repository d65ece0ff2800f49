import { asRecord, type Fields, isFiniteNumber } from '../../core/readers';
import { pageNow } from '../../runtime/requests/page-clock';

const KEYS = { rail: 'airport-active-rail-guidance-v1', mixed: 'airport-active-mixed-guidance-v1' };
const KEPT_MS = 12 * 3_600_000;
const LONGEST = 2_000_000;

/** Whether a guidance may go on after a reload; `read` tells whose it is and whether it still holds. */
export function hasKeptGuidance(): boolean {
  try {
    return Object.values(KEYS).some((key) => sessionStorage.getItem(key) !== null);
  } catch {
    return false; // a forbidden storage, of which the record warns
  }
}

/** Lets a guidance outlive a reload. A storage that is full, broken or forbidden only means that it does not. */
export function createKeptRecord(kind: keyof typeof KEYS, storage?: Storage) {
  const key = KEYS[kind];
  let hasWarned = false; // it is written every few seconds

  function attempt<Result>(work: (storage: Storage) => Result): Result | null {
    try {
      return work(storage ?? sessionStorage);
    } catch (cause) {
      if (!hasWarned) console.warn('The guidance will not survive a reload', cause);
      hasWarned = true;
      return null;
    }
  }

  return {
    write(record: object, owner: string): void {
      const text = JSON.stringify({ schema: 1, owner, expires: pageNow() + KEPT_MS, ...record });
      if (text.length < LONGEST) attempt((own) => own.setItem(key, text));
    },
    /** None of another owner, and none that has expired. */
    read(owner: string): Fields | null {
      const record = asRecord(attempt((own) => JSON.parse(own.getItem(key) ?? 'null')));
      const isCurrent = isFiniteNumber(record.expires) && record.expires > pageNow();
      return record.schema === 1 && record.owner === owner && isCurrent ? record : null;
    },
    clear: (): void => void attempt((own) => own.removeItem(key)),
  };
}
