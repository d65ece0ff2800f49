// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { createNavigationMemory } from '../../runtime/page/navigation-memory';
import { openAirportFromUrl } from './addressed-airport';

// The tests share one address, so a query left behind would reach the next one.
afterEach(() => history.replaceState(null, '', '/'));

test.each([
  ['/?airport=RCTP&metro=1', true, ['/airports/RCTP.html?metro=1']],
  ['/?airport=RCTP', true, ['/airports/RCTP.html']],
  ['/?airport=RCTP&metro=1', false, []], // the user has cancelled the download
  ['/?airport=../x', true, []],
  ['/', true, []],
])('opens the airport in the URL %s if it is ready (%s): %j', async (address, ready, opened) => {
  history.replaceState(null, '', address);
  const assign = vi.fn();
  const { openAirportScene: open } = createNavigationMemory({ location: { assign, replace: vi.fn() } });
  // The second visit stands for a return to the page. The first has removed the query, so an
  // airport that opened must not open again.
  for (let visit = 0; visit < 2; visit++) {
    await openAirportFromUrl({ airports: ['RCTP', 'RCSS'], prepare: async () => ready, open });
  }
  // The rows expect one address at most, although openAirportFromUrl ran twice.
  expect(assign.mock.calls.flat()).toEqual(opened);
});
