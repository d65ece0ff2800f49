// Not built yet: the status pill of a flight and the estimate of its arrival.
import type { SchedulePayload, ScheduleRow } from './schedule-payload';

export type FlightStatusOptions = {
  label?: string;
  fresh?: boolean;
  showFreshness?: boolean;
  showArrivalEstimate?: boolean;
  payload?: SchedulePayload;
  fetchedAt?: string | number;
  state?: string;
};

export function flightStatusMarkup(_row: ScheduleRow, _options: FlightStatusOptions = {}): string {
  return '';
}

export function startArrivalEstimateTicker(): void {}
