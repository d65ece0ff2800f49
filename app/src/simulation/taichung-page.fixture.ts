/*
 * Puts the body of the Taichung airport page into a happy-dom document and builds timetable data
 * to go with it. Rows, boards and clock times share one service date, so they agree unless a
 * caller overrides a field.
 */
import type { OfficialDisplayRow, OfficialDisplaySchedule } from '../flights/schedule-payload';
import { renderAirportPage } from '../scene/page/airport-page';

/**
 * A day in Taipei, not in UTC: 07:00:00 on it gives a `fetched_at` of 2026-03-19T23:00:00.000Z.
 */
export const DATE = '2026-03-20';
/** Converts a Taipei clock time on `DATE`, such as "12:00:00", to Unix seconds. */
export const unixTimeAt = (clock: string): number => Date.parse(`${DATE}T${clock}+08:00`) / 1000;

/** Keeps happy-dom from requesting style sheets, and reports them as loaded. */
export function disableStyleSheets(): void {
  // Outside happy-dom, the settings go to a throwaway object and nothing changes.
  Object.assign((window as { happyDOM?: { settings: object } }).happyDOM?.settings ?? {}, {
    disableCSSFileLoading: true,
    handleDisabledFileLoadingAsSuccess: true,
  });
}

export function openTaichungPage(): void {
  disableStyleSheets();
  // The lazy match stops at the first script tag, and the `s` flag lets it span lines.
  document.body.innerHTML = /<body[^>]*>(.*?)<script/s.exec(renderAirportPage('RCMQ'))![1];
}

/**
 * The `!` affects only the type: without a match, the result is still null.
 */
export const findElement = (selector: string) => document.querySelector<HTMLElement>(selector)!;

/**
 * `changes` is spread last, so its fields replace the defaults.
 */
export const boardRow = (changes: Partial<OfficialDisplayRow> = {}): OfficialDisplayRow => ({
  flight_display: 'AE761',
  direction: 'arrival',
  service_date: DATE,
  scheduled_clock: '12:00',
  status_display: '準時',
  origin_display: '金門',
  destination_display: '臺中',
  ...changes,
});

/** `fetchedAt` in Unix seconds. */
export const boardOf = (
  rows: OfficialDisplayRow[],
  fetchedAt: number,
  changes: object = {},
): OfficialDisplaySchedule => ({
  contract: 'official-display-schedule-v1',
  airport: 'RCMQ',
  display_only: true,
  event_times_resolved: false,
  status: 'live',
  service_date: DATE,
  fetched_at: new Date(fetchedAt * 1000).toISOString(),
  rows,
  ...changes,
});
