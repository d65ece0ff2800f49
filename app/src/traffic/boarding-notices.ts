// Not built yet: which flights board now. None is called.
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';

/** One departure that boards, with everything that its rows say; the other fields are those of its first row. */
export type BoardingNotice = ScheduleRow & {
  key: string;
  /** Under which it is announced. */
  announcement_key: string;
  aliases: string[];
  airlines: string[];
  models: string[];
  stage: 'final' | 'ten' | 'boarding' | 'thirty';
  /** To its departure, when the notice was made. */
  seconds: number;
  /** The stage in words. */
  state: string;
  /** The airport itself says so; otherwise the clock does. */
  official: boolean;
};

/** `now` on the page clock, seconds. A schedule that is too old gives no notices. */
export function freshBoardingNotices(
  _schedule: SchedulePayload | undefined,
  _now: number,
): { fresh: boolean; boards: BoardingNotice[] } {
  return { fresh: false, boards: [] };
}
