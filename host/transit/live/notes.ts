import { timetableDate } from '../../../data/rail/timetable/published';

/** Every train of the host runs by the timetable of one day, however long ago that is. */
export const timetableNote = (): string => `依 ${timetableDate()} 的時刻表推估，非即時列車位置`;
