import { flightKind } from '../flights/flight-codes';
import { expectedTimeMs, scheduledTimeMs } from '../flights/flight-day';
import { flightStatusOf } from '../flights/flight-status-text';
import type { ScheduleRow } from '../flights/schedule-payload';
import type { JourneyTrack } from './journey-state';

/** What somebody goes by who sets out for a flight, or to meet one. */

const MINUTE_MS = 60_000;

/**
 * The time of the flight that one has to be ready for, epoch ms; NaN without one. An arrival is met when it comes. A
 * departure may leave early, and until its scheduled time a delay may shrink again.
 */
export function readyTime(flight: ScheduleRow, now: number): number {
  const [scheduled, expected] = [scheduledTimeMs(flight), expectedTimeMs(flight)];
  return flightKind(flight) === 'arrival' || scheduled <= now ? expected : Math.min(scheduled, expected);
}

/**
 * When the next reminder is due that comes `lead` minutes ahead, or the last one was, epoch ms. Of a departure that is
 * late one is reminded by both its times.
 */
export function reminderTime({ flight, lead }: Pick<JourneyTrack, 'flight' | 'lead'>, now: number): number {
  const leadMs = lead * MINUTE_MS;
  return readyTime(flight, now + leadMs) - leadMs;
}

export const isDiverted = (flight: ScheduleRow): boolean => flightStatusOf(flight).state === 'diverted';

/** What keeps one from setting out; empty when nothing does. */
export function cancellationNote(flight: ScheduleRow): string {
  if (flightStatusOf(flight).state === 'cancelled') return '航班已取消，出發前請先向航空公司確認。';
  return isDiverted(flight) && flightKind(flight) === 'arrival' ? '航班轉降其他機場，出發前請先確認抵達地點。' : '';
}
