// Not built yet: the flight board. It asks for no schedule and shows no flight.
import type { ScheduleKind, SchedulePayload, ScheduleRow } from '../flights/schedule-payload';

export type RefreshOutcome = { status: 'updated' | 'stale' | 'partial' | 'failed' | 'unavailable' | 'cancelled' };

export const currentHomeScheduleRows = (
  _payload: SchedulePayload | undefined,
  _kind: ScheduleKind,
  _now: number = Date.now(),
): ScheduleRow[] => [];

export function bindHomeBoard(): { refreshHomeSchedule(): Promise<RefreshOutcome> } {
  return { refreshHomeSchedule: async () => ({ status: 'cancelled' }) };
}
