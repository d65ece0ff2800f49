/*
 * Sorts the rows of a table of dates into two lists, days off and worked weekend days, and writes
 * both as one record.
 */
import type { CalendarRecord } from '../rail/calendar';
import type { Subject } from './importer';
import { OFFICE_CALENDAR } from './origins';

const FILE = 'calendar/days-2025-2027.csv';

/**
 * Imports the days off. The record contains only exceptions from the usual week: holidays, and weekend days that are
 * working days.
 */
export const calendarSubject: Subject = {
  name: 'calendar',
  run(files, write) {
    const record: CalendarRecord = { holidays: [], workingWeekends: [] };
    for (const row of files.readTable(FILE, ['date', 'day_off', 'name'])) {
      // Turns "20251010" into "2025-10-10". Text in any other form stays as it is.
      const date = row.date.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3');
      // Midnight is both set and read in UTC, so the time zone of the computer can't shift the
      // weekday.
      const weekday = new Date(`${date}T00:00:00Z`).getUTCDay();
      if (Number.isNaN(weekday)) throw files.createFileError(FILE, `has the unreadable date "${row.date}"`);
      const isWeekend = weekday === 0 || weekday === 6;
      // A Saturday off without a name is part of the usual week and is left out; with a name it is
      // kept.
      if (row.day_off === '1' && (row.name || !isWeekend)) record.holidays.push({ date, name: row.name });
      if (row.day_off !== '1' && isWeekend) record.workingWeekends.push(date);
    }
    write.text(
      'days-off',
      { about: 'Holidays, and weekend days that are worked.', sources: [OFFICE_CALENDAR] },
      record,
    );
  },
};
