import { flightStatusPill } from '../../flights/flight-status';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { currentRuntime } from '../../runtime/runtime-object';
import './row-markup.css';

// What cards, lists and the bar of an airport page write of a schedule row.

/** The id under which the rows of one service are joined. */
export const serviceIdOf = ({ service_id, id }: ScheduleRow): string => service_id || id || '';

export const directionPrefix = ({ kind }: ScheduleRow): string => (kind === 'arrival' ? '來自' : '前往');

export const statusMarkup = (row: ScheduleRow, schedule: SchedulePayload | undefined): string =>
  currentRuntime()?.flightStatusMarkup?.(row, { payload: schedule }) ?? flightStatusPill(row);

/** The button that adds the flight to the user's trips; empty where the page has no trips. */
export const journeyButton = (row: ScheduleRow, schedule: Partial<SchedulePayload> = {}): string =>
  currentRuntime()?.journeySceneButton?.(row, schedule) ?? '';
