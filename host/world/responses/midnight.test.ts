import { afterEach, expect, test, vi } from 'vitest';
import { parseTaipeiTime, taipeiDate } from '../../../app/src/core/taipei-time';
import { flightsOfBoard } from '../../../app/src/flights/boards';
import type { ScheduleRow } from '../../../app/src/flights/schedule-payload';
import { readSchedulePayload } from '../../../app/src/flights/schedule-reader';
import { parkedDepartureRows } from '../../../app/src/ground/services/turnaround';
import { currentHomeScheduleRows } from '../../../app/src/home/flights/current-window';
import { flightRowMarkup, summarizeBoard } from '../../../app/src/home/flights/rows';
import { createFlightFinder } from '../../../app/src/home/flights/search-matches';
import { matchFlightIndex } from '../../../app/src/journeys/flight-keys';
import { scheduleRowsForToday } from '../../../app/src/traffic/panels/schedule-texts';
import { midnightOf } from '../taipei';
import { boardRowsAt } from './board';
import { createScheduleResponse } from './schedules';

afterEach(() => void vi.useRealTimers());

const MIDNIGHT = midnightOf('2027-01-01');
const AIRPORTS = ['RCTP', 'RCSS', 'RCKH', 'RCMQ'];
const nameOf = ({ airport, date, kind, code }: ScheduleRow) => [airport, date, kind, code].join(' ');
const dueOf = ({ actual, estimated, scheduled }: ScheduleRow) => parseTaipeiTime(actual ?? estimated ?? scheduled);

/** Returns what each list of a page contains of a flight that is about to depart or land. */
function listsAt(icao: string, now: number) {
  const payload = readSchedulePayload(structuredClone(createScheduleResponse(icao, now, true)))!;
  const state = { payload, failed: false, loading: false };
  const board = summarizeBoard(state, { now: now * 1000, source: { label: '', url: '' } });
  const { find } = createFlightFinder();
  const search = (query: string) =>
    find({ airports: [{ icao }], getBoard: () => state, query, direction: 'all', now: now * 1000 }).matches;
  const named = (rows: readonly ScheduleRow[]) => new Set(rows.map((row) => nameOf({ ...row, airport: icao })));
  const home = (['departure', 'arrival'] as const).map((kind) => currentHomeScheduleRows(payload, kind, now * 1000));
  const [isHomeFull, today, scene] = [
    home.map(({ length }) => length === 10),
    named(board.todaysRows),
    named(scheduleRowsForToday(payload, now)),
  ];
  const [current, parked] = [named(home.flat()), named(parkedDepartureRows(payload, now))];
  return {
    board,
    shown: [...board.todaysRows, ...home.flat()],
    missing: (row: ScheduleRow) => ({
      board: !current.has(nameOf(row)) && !isHomeFull[row.kind === 'departure' ? 0 : 1],
      day: !today.has(nameOf(row)),
      search: !named(search(row.code!).map(({ flight }) => flight)).has(nameOf(row)),
      trips: matchFlightIndex({ ...row, airport: icao }, flightsOfBoard(payload)) < 0,
      scene: icao !== 'RCMQ' && !scene.has(nameOf(row)),
      gate:
        icao !== 'RCMQ' &&
        row.kind === 'departure' &&
        row.status_code !== 'boarding_closed' &&
        !parked.has(nameOf(row)),
    }),
  };
}

test.each([-30, -1, 1, 30, 75])(
  '%i minutes after midnight, no current flight is missing, and flights of other days are marked',
  (minutes) => {
    const now = MIDNIGHT + minutes * 60;
    vi.useFakeTimers({ now: now * 1000 });
    const dates = [now - 86_400, now, now + 86_400].map((seconds) => taipeiDate(seconds * 1000));
    let met = 0;
    for (const icao of AIRPORTS) {
      const { board, shown, missing } = listsAt(icao, now);
      for (const row of dates.flatMap((date) => boardRowsAt(icao, date, now))) {
        const left = dueOf(row) - now;
        if (row.completed || row.cancelled || left > 2400 || left < -21_600) continue;
        met += 1;
        const lists = Object.entries(missing(row)).flatMap(([list, isMissing]) => (isMissing ? [list] : []));
        expect([nameOf(row), row.remark, lists]).toEqual([nameOf(row), row.remark, []]);
      }
      for (const row of shown) {
        const markup = flightRowMarkup(row, { icao, board, now: now * 1000, withCodeshares: false });
        if (row.date !== dates[1]) expect(markup).toMatch(/<small>\d+\/\d+<\/small>|服務日期/);
      }
    }
    expect(met).toBeGreaterThan(5);
  },
);
