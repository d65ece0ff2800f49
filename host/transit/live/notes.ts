import { timetableDate } from '../../../data/rail/timetable/published';

/** Returns a note for passengers: train times come from the timetable of this date and are not live. */
export const timetableNote = (): string => `依 ${timetableDate()} 的時刻表推估，非即時列車位置`;
