import { expect, test } from 'vitest';
import type { TransitPlan } from '../../journeys/transit/responses';
import { itineraryOptionsMarkup } from './markup';

const at = (time: string) => Date.parse(`${time}+08:00`) / 1000;

test.each([
  ['at night, with the first train of the morning', '2026-12-30T23:57', '2026-12-31T06:34', '候車至 12/31 05:55 · '],
  ['by day, with the next train', '2026-12-31T05:50', '2026-12-31T06:34', ''],
])('shows the waiting time of a route that is planned %s', (_, planned, arrival, wait) => {
  const ride = { mode: 'rail', travel_seconds: 39 * 60, estimated_arrival_at: at(arrival), stops: [] };
  const itinerary = { legs: [ride], transfers: 0, estimated_arrival_at: at(arrival) };
  const data = { itineraries: [itinerary], server_time: at(planned) } as unknown as TransitPlan;
  const markup = itineraryOptionsMarkup({ data, availability: 'available' }, { now: at(planned) * 1000 });
  expect(markup).toContain(`>${wait}0 次轉乘 · `);
  expect(markup.includes('12/31 06:34')).toBe(wait !== '');
});
