import { handleApiRequest } from '../world/responses/responses';
import { midnightOf, secondsAfterMidnight } from '../world/taipei';

export const WEDNESDAY = '2026-12-23';
export const SUNDAY = '2026-12-20';

export const at = (clock: string, date = WEDNESDAY): number => midnightOf(date) + secondsAfterMidnight(clock);

/**
 * Sends a request to the host's API, as a page would. Uses POST if there is a body. The response is converted to JSON
 * and back, as on a network.
 */
export async function ask<Answer>(path: string, query: Record<string, string>, seconds: number, body?: unknown) {
  const { status, json } = await handleApiRequest({
    method: body === undefined ? 'GET' : 'POST',
    path: `/api/${path}`,
    query: new URLSearchParams(query),
    body,
    headers: {},
    now: seconds * 1000,
    weather: 'day',
  });
  return { status, json: JSON.parse(JSON.stringify(json)) as Answer };
}
