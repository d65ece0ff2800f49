// Not built yet: speaking boarding notices. None is heard.
import type { BoardingNotice } from './boarding-notices';

export type BoardingAnnouncer = {
  /** Offers a notice that has just become due. */
  enqueue(notice: BoardingNotice): void;
  /** All notices of this moment, and whether the schedule is good enough to call anybody. */
  sync(notices: readonly BoardingNotice[], active: boolean): void;
};

export type BoardingAnnouncerOptions = {
  /** The flight of the call was pressed. */
  onSelect(key: string, notice?: BoardingNotice): void;
};

export function createBoardingAnnouncer(_options: BoardingAnnouncerOptions): BoardingAnnouncer {
  return { enqueue() {}, sync() {} };
}
