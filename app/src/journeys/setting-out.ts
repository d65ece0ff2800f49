import { flightKind } from '../flights/flight-codes';
import { expectedTimeMs, scheduledTimeMs } from '../flights/flight-day';
import { flightStatusOf } from '../flights/flight-status-text';
import type { ScheduleRow } from '../flights/schedule-payload';
import type { JourneyTrack } from './journey-state';

// This module calculates when to leave for a flight, or to meet an arriving one.

const MINUTE_MS = 60_000;

/**
 * Returns the departure or arrival time that the traveller should plan for, in Unix milliseconds, or NaN if unknown.
 * This is usually the expected time. A delayed departure keeps its scheduled time until that has passed, because the
 * delay may become shorter.
 */
export function flightTimeToPlanFor(flight: ScheduleRow, now: number): number {
  const scheduledAt = scheduledTimeMs(flight);
  const expectedAt = expectedTimeMs(flight);
  const hasScheduledTimePassed = scheduledAt <= now;
  if (flightKind(flight) === 'arrival' || hasScheduledTimePassed) return expectedAt;
  return Math.min(scheduledAt, expectedAt);
}

/**
 * Returns the time of the next reminder, in Unix milliseconds. Reminders are due `lead` minutes before the flight. A
 * delayed departure has two: one before the scheduled time, and then one before the expected time.
 */
export function reminderTime({ flight, lead }: Pick<JourneyTrack, 'flight' | 'lead'>, now: number): number {
  const leadMs = lead * MINUTE_MS;
  return flightTimeToPlanFor(flight, now + leadMs) - leadMs;
}

export const isDiverted = (flight: ScheduleRow): boolean => flightStatusOf(flight).state === 'diverted';

/** A warning if the flight is cancelled, or is an arrival that was diverted to another airport. Otherwise empty. */
export function disruptionNote(flight: ScheduleRow): string {
  if (flightStatusOf(flight).state === 'cancelled') return '航班已取消，出發前請先向航空公司確認。';
  return isDiverted(flight) && flightKind(flight) === 'arrival' ? '航班轉降其他機場，出發前請先確認抵達地點。' : '';
}
