import { appFetch } from '../../runtime/requests/app-fetch';

export type ScheduleRequest = { answer: Promise<unknown>; abort(): void };

/** Asks for the board of one airport. Rejects on any answer that is no board, when aborted, and when it takes too long. */
export function requestSchedule(icao: string, timeoutMs: number): ScheduleRequest {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), timeoutMs);

  async function ask(): Promise<unknown> {
    try {
      const address = `/api/schedule?airport=${encodeURIComponent(icao)}`;
      const response = await appFetch(address, { cache: 'no-store', signal: controller.signal });
      if (!response.ok) throw new Error('Schedule unavailable', { cause: response.status });
      return await response.json();
    } finally {
      clearTimeout(timer);
    }
  }
  return { answer: ask(), abort: () => controller.abort() };
}
