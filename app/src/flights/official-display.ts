import { asRecord } from '../core/readers';
import type { OfficialDisplayRow, OfficialDisplaySchedule } from './schedule-payload';
import { readSchedulePayload } from './schedule-reader';

// Taichung's official board: clocks and texts as the airport displays them.

export const OFFICIAL_DISPLAY_URL = '/api/schedule?airport=RCMQ';
export const OFFICIAL_DISPLAY_CONTRACT = 'official-display-schedule-v1';
export const MAX_DISPLAY_ROWS = 800;

/** Refuses what does not say of itself that it is Taichung's board, and for display only. */
export function checkOfficialDisplay(board: unknown): void {
  const { airport, display_only, event_times_resolved, rows } = asRecord(board);
  const fits = airport === 'RCMQ' && display_only === true && event_times_resolved === false && Array.isArray(rows);
  if (!fits) throw new Error('看板資料不符');
}

export function readOfficialDisplay(body: unknown): OfficialDisplaySchedule {
  checkOfficialDisplay(body);
  if (asRecord(body)['contract'] !== OFFICIAL_DISPLAY_CONTRACT) throw new Error('看板資料不符');
  return readSchedulePayload(body) as OfficialDisplaySchedule;
}

type Routed = Pick<OfficialDisplayRow, 'direction' | 'origin_display' | 'destination_display'>;

export const routePrefix = ({ direction }: Pick<Routed, 'direction'>): string =>
  direction === 'arrival' ? '來自' : '前往';

export const directionName = (direction: string | undefined): string => (direction === 'arrival' ? '抵達' : '出發');

/** Names the flight's far end; the near one only where a row has no other. */
export function routeText(row: Routed, fallback = '—'): string {
  const { direction, origin_display: origin, destination_display: destination } = row;
  const place = direction === 'arrival' ? origin || destination : destination || origin;
  return `${routePrefix(row)} ${place || fallback}`;
}
