import { nextDate, weekdayOf } from '../../host/world/taipei';
import { once } from '../lib/once';
import { readRecord } from '../lib/records';

export type CalendarRecord = { holidays: { date: string; name: string }[]; workingWeekends: string[] };

/** The four kinds of day in the timetables. `dayKindByTaipeiRule` and `dayKindByKaohsiungRule` sort dates into them. */
export type DayKind = 'weekday' | 'before_holiday' | 'saturday' | 'sunday';

export const CALENDAR_RECORD = 'calendar/days-off.json';

const SATURDAY = 5;

const calendarExceptions = once(() => {
  const { holidays, workingWeekends } = readRecord<CalendarRecord>(CALENDAR_RECORD).content;
  return { holidays: new Set(holidays.map(({ date }) => date)), workingWeekendDays: new Set(workingWeekends) };
});

/** Uses the official calendar. For dates that it does not cover, only Saturdays and Sundays are days off. */
export function isDayOff(date: string): boolean {
  const { holidays, workingWeekendDays } = calendarExceptions();
  return holidays.has(date) || (weekdayOf(date) >= SATURDAY && !workingWeekendDays.has(date));
}

/** The kind of day by the rule of Taipei's operators: on holidays trains run as on Sundays. */
export function dayKindByTaipeiRule(date: string): DayKind {
  if (!isDayOff(date)) return 'weekday';
  return weekdayOf(date) === SATURDAY && !calendarExceptions().holidays.has(date) ? 'saturday' : 'sunday';
}

/**
 * The kind of day by the rule of Kaohsiung's operators: trains run later on nights before a day off. So a day off has
 * the timetable of a Saturday if the next day is off, too, and otherwise that of a Sunday.
 */
export function dayKindByKaohsiungRule(date: string): DayKind {
  const isNextDayOff = isDayOff(nextDate(date));
  if (isDayOff(date)) return isNextDayOff ? 'saturday' : 'sunday';
  return isNextDayOff ? 'before_holiday' : 'weekday';
}
