import { asRecord } from '../core/readers';
import type { OfficialDisplayRow, OfficialDisplaySchedule } from './schedule-payload';
import { readSchedulePayload } from './schedule-reader';

// Taichung's official board. It has times of day and texts only, as the airport displays them.

export const OFFICIAL_DISPLAY_URL = '/api/schedule?airport=RCMQ';
export const OFFICIAL_DISPLAY_CONTRACT = 'official-display-schedule-v1';
export const MAX_DISPLAY_ROWS = 800;

/** Throws unless the response is marked as Taichung's board, whose rows may only be displayed (`display_only`). */
export function assertTaichungBoard(board: unknown): void {
  const { airport, display_only, event_times_resolved, rows } = asRecord(board);
  const isOfficialDisplay =
    airport === 'RCMQ' && display_only === true && event_times_resolved === false && Array.isArray(rows);
  if (!isOfficialDisplay) throw new Error('看板資料不符');
}

export function readTaichungBoard(body: unknown): OfficialDisplaySchedule {
  assertTaichungBoard(body);
  if (asRecord(body)['contract'] !== OFFICIAL_DISPLAY_CONTRACT) throw new Error('看板資料不符');
  return readSchedulePayload(body) as OfficialDisplaySchedule;
}

type RouteFields = Pick<OfficialDisplayRow, 'direction' | 'origin_display' | 'destination_display'>;

export const routePrefix = ({ direction }: Pick<RouteFields, 'direction'>): string =>
  direction === 'arrival' ? '來自' : '前往';

export const directionName = (direction: string | undefined): string => (direction === 'arrival' ? '抵達' : '出發');

/** "來自 …" for arrivals and "前往 …" for departures, with the other airport of the route. */
export function routeText(row: RouteFields, fallback = '—'): string {
  const { direction, origin_display: origin, destination_display: destination } = row;
  const place = direction === 'arrival' ? origin || destination : destination || origin;
  return `${routePrefix(row)} ${place || fallback}`;
}
