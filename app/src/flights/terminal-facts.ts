import { OFFICIAL_PAGES } from '../core/sources';
import type { ScheduleRow } from './schedule-payload';

/**
 * The airports' official pages. `floor` is the floor of the baggage belts, if all flights of the airport use the same
 * one, and `internationalFloor` is that of the international flights.
 */
export const baggageGuideLinks: Readonly<Record<string, { url: string; floor?: string; internationalFloor?: string }>> =
  {
    RCTP: { url: OFFICIAL_PAGES.RCTP, floor: '1F' },
    RCSS: { url: OFFICIAL_PAGES.RCSS },
    RCKH: { url: OFFICIAL_PAGES.RCKH, internationalFloor: '1F' },
    RCMQ: { url: OFFICIAL_PAGES.RCMQ },
  };

export function terminalDisplayName(row: Pick<ScheduleRow, 'terminal'>): string {
  const terminal = (row.terminal ?? '').trim();
  if (terminal === '') return '航廈尚未公告';
  if (terminal === 'DOM') return '國內線航廈';
  if (terminal === 'INT') return '國際線航廈';
  const terminalNumber = /^T?([12])$/.exec(terminal)?.[1];
  return terminalNumber ? `第${terminalNumber}航廈` : terminal;
}
