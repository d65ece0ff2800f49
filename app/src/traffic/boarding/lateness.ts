import { parseTaipeiTime } from '../../core/taipei-time';
import type { ScheduleRow } from '../../flights/schedule-payload';

const LATE_S = 900;

/** Whether the expected time counts beside the scheduled one, and is named. */
export const isLate = ({ scheduled, estimated }: Pick<ScheduleRow, 'scheduled' | 'estimated'>): boolean =>
  parseTaipeiTime(estimated) - parseTaipeiTime(scheduled) >= LATE_S;
