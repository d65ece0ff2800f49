import { readStoredJson, writeStored } from '../../runtime/settings/storage';
import { announcementKey, announcementPhase } from './announcement-text';
import type { BoardingNotice } from './notices';

const STORAGE_KEY = 'airport-boarding-events-v2';
const MAX_EVENTS = 1000;

type BoardingEvents = {
  /** Returns the notices whose call has become due since the last time. The first time it returns none. */
  takeNew(notices: readonly BoardingNotice[]): BoardingNotice[];
  /** Pauses the boarding calls. Those that become due before the next `takeNew` are skipped. */
  pause(): void;
};

/**
 * Remembers which boarding calls have become due. The memory ends with the browser tab, and is kept when the user opens
 * another airport in it.
 */
export function createBoardingEvents(storage: () => Storage = () => sessionStorage): BoardingEvents {
  const stored = readStoredJson(STORAGE_KEY, storage);
  const pastEvents = new Set(Array.isArray(stored) ? stored.filter((event) => typeof event === 'string') : []);
  let previousStages: Map<string, BoardingNotice['stage']> | undefined;

  function store(): void {
    for (const oldest of pastEvents) {
      if (pastEvents.size <= MAX_EVENTS) break;
      pastEvents.delete(oldest);
    }
    // if the device cannot store them, `pastEvents` still contains them
    writeStored(STORAGE_KEY, JSON.stringify([...pastEvents]), storage);
  }

  return {
    takeNew(notices) {
      const due: BoardingNotice[] = [];
      const isFirstTime = previousStages === undefined; // also after a pause
      const previousCount = pastEvents.size;
      for (const notice of notices) {
        if (previousStages?.get(notice.key) === notice.stage) continue;
        const event = `${announcementKey(notice)}|${announcementPhase(notice)}`;
        if (pastEvents.has(event)) continue;
        pastEvents.add(event);
        if (!isFirstTime) due.push(notice);
      }
      if (pastEvents.size !== previousCount) store();
      previousStages = new Map(notices.map(({ key, stage }) => [key, stage]));
      return due;
    },
    pause() {
      previousStages = undefined;
    },
  };
}
