import { flightStatusPill } from '../../flights/flight-status';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { currentRuntime } from '../../runtime/runtime-object';
import './row-markup.css';

// Parts of a schedule row that cards, lists and the operations bar share.

/** Returns the id of a flight. All its schedule rows have the same one. */
export const serviceIdOf = ({ service_id, id }: ScheduleRow): string => service_id || id || '';

export const directionPrefix = ({ kind }: ScheduleRow): string => (kind === 'arrival' ? '來自' : '前往');

export function statusMarkup(row: ScheduleRow, schedule: SchedulePayload | undefined): string {
  const pageFeatures = currentRuntime();
  return pageFeatures?.flightStatusMarkup?.(row, { payload: schedule }) ?? flightStatusPill(row);
}

/** Returns the button that adds the flight to the user's trips. Empty on pages that cannot open trips. */
export function journeyButtonMarkup(row: ScheduleRow, schedule: Partial<SchedulePayload> = {}): string {
  const pageFeatures = currentRuntime();
  return pageFeatures?.journeySceneButton?.(row, schedule) ?? '';
}
