// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { searchTransportPlaces } from '../../transport/planner/place-search';
import { detectPlaceSearchSupport } from './place-search';

// Only the boolean `true` counts: the string 'true' fails the strict comparison, and a rejected
// call is caught and becomes null.
test.each([
  [async () => ({ available: true }), true],
  [async () => ({ available: 'true' }), false],
  [() => Promise.reject(new Error('no such service')), false],
])(
  'enables the search for places only for `true`, and always dispatches the event (%#)',
  async (available, expected) => {
    const heard = vi.fn();
    // Must be added before the call, because the event is dispatched before the returned promise
    // resolves.
    document.addEventListener('airport-place-search-availability', heard, { once: true });
    await detectPlaceSearchSupport({ available });
    expect([searchTransportPlaces.available, heard.mock.calls.length]).toEqual([expected, 1]);
  },
);
