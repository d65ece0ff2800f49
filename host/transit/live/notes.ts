import { timetableDate } from '../../../data/rail/timetable/published';

/** All trains of the host follow the timetable of one date, which may be long ago. */
export const timetableNote = (): string => `依 ${timetableDate()} 的時刻表推估，非即時列車位置`;
