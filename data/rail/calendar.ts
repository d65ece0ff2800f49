import { nextDate, weekdayOf } from '../../host/world/taipei';
import { once } from '../lib/once';
import { readRecord } from '../lib/records';

export type CalendarRecord = { holidays: { date: string; name: string }[]; workingWeekends: string[] };

/** The four kinds of day that the timetables tell apart. Each operator sorts the dates into them in its own way. */
export type DayKind = 'weekday' | 'before_holiday' | 'saturday' | 'sunday';

export const CALENDAR_RECORD = 'calendar/days-off.json';

const SATURDAY = 5;

const exceptions = once(() => {
  const { holidays, workingWeekends } = readRecord<CalendarRecord>(CALENDAR_RECORD).content;
  return { holidays: new Set(holidays.map(({ date }) => date)), worked: new Set(workingWeekends) };
});

/** By the official calendar as far as it reaches, and by weekends on any other date. */
export function isDayOff(date: string): boolean {
  const { holidays, worked } = exceptions();
  return holidays.has(date) || (weekdayOf(date) >= SATURDAY && !worked.has(date));
}

/** As Taipei's operators count: a holiday has Sunday's trains. */
export function kindByWeekday(date: string): DayKind {
  if (!isDayOff(date)) return 'weekday';
  return weekdayOf(date) === SATURDAY && !exceptions().holidays.has(date) ? 'saturday' : 'sunday';
}

/** As Kaohsiung counts: it matters whether people can stay out late. */
export function kindByNextDay(date: string): DayKind {
  const isEve = isDayOff(nextDate(date));
  if (isDayOff(date)) return isEve ? 'saturday' : 'sunday';
  return isEve ? 'before_holiday' : 'weekday';
}
