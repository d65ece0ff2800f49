import { readStoredJson, writeStored } from '../../runtime/settings/storage';
import type { BoardingNotice } from './notices';

const KEY = 'airport-boarding-events-v2';
const KEPT = 1000;

const PHASES = { final: 'final', ten: 'final', boarding: 'boarding', thirty: 'boarding' } satisfies Record<
  BoardingNotice['stage'],
  string
>;

type BoardingEvents = {
  /** The notices that have become due since the last call; none at the first one. */
  takeNew(notices: readonly BoardingNotice[]): BoardingNotice[];
  /** Reminders rest: what is current when they go on is no news. */
  pause(): void;
};

/** Remembers for the session of the browser, and for all airports in it, which calls were due already. */
export function createBoardingEvents(storage: () => Storage = () => sessionStorage): BoardingEvents {
  const stored = readStoredJson(KEY, storage);
  const seen = new Set(Array.isArray(stored) ? stored.filter((event) => typeof event === 'string') : []);
  let stages: Map<string, BoardingNotice['stage']> | undefined;

  function store(): void {
    for (const oldest of seen) {
      if (seen.size <= KEPT) break;
      seen.delete(oldest);
    }
    writeStored(KEY, JSON.stringify([...seen]), storage); // without it, this page still remembers
  }

  return {
    takeNew(notices) {
      const due: BoardingNotice[] = [];
      const before = seen.size;
      for (const notice of notices) {
        if (stages?.get(notice.key) === notice.stage) continue;
        const event = `${notice.announcement_key || notice.key}|${PHASES[notice.stage]}`;
        if (seen.has(event)) continue;
        seen.add(event);
        if (stages) due.push(notice);
      }
      if (seen.size !== before) store();
      stages = new Map(notices.map(({ key, stage }) => [key, stage]));
      return due;
    },
    pause() {
      stages = undefined;
    },
  };
}
