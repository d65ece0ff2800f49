// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { offlineMetroNetwork } from '../../journeys/transit/offline-network';
import { fixAt, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import { pageClock } from '../../runtime/requests/page-clock';
import { createMixedGuidance } from '../guidance/mixed/mixed-guidance';
import { createRailGuidance } from '../guidance/rail/rail-guidance';
import { createMixedTripPlanner } from '../planner/mixed-trip-planner';
import {
  enterValue,
  settle,
  startTransportPage,
  stopTransportPage,
  TEST_START_MS,
  tap,
  texts,
} from './page-fixture.node';

const places = vi.hoisted(() => ({ search: vi.fn(), confirmJourneyPlanning: vi.fn() }));
vi.mock('../../runtime/native/native-bridge', async (original) => {
  const bridge = await original<typeof import('../../runtime/native/native-bridge')>();
  return { ...bridge, registerPlugin: (name: string) => (name === 'AppPlaces' ? places : bridge.registerPlugin(name)) };
});

const STOP = offlineMetroNetwork.stations['TRTC:BL18']!;
places.search.mockResolvedValue({ places: [{ ...offsetGeoPoint(250, -200, STOP), id: 'home', name: '我家' }] });
places.confirmJourneyPlanning.mockResolvedValue({ approved: true });

afterEach(() => {
  pageClock.syncTo(Date.now() / 1000);
  stopTransportPage();
  sessionStorage.clear();
});

const act = (action: string) => tap(`[data-rail-action="${action}"]`);

async function planFromHome(): Promise<void> {
  await enterValue('[data-rail-origin-query]', '我家');
  for (const action of ['search-origin', 'choose-origin', 'plan']) await act(action);
}

/**
 * Returns what a phone shows at 10:05: the next trains, the routes to Taoyuan airport and the guidance for both kinds
 * of trips.
 */
async function shownOn(phoneIsFastMinutes: number): Promise<string[][]> {
  const page = await startTransportPage({ createMixedGuidance, createRailGuidance, createMixedTripPlanner });
  const aheadMs = -phoneIsFastMinutes * 60_000;
  vi.setSystemTime(TEST_START_MS - aheadMs);
  page.server.clockAheadMs = aheadMs;
  pageClock.syncTo(TEST_START_MS / 1000); // in the app, a weather request does this
  await page.openAt('RCTP', 'T2', 'to');
  await act('use-rail');
  await enterValue('select[data-rail-station]', 'TYMC:A1');
  await settle(1000);
  const trains = texts('.app-rail-train-row');
  await act('plan');
  await act('start');
  page.device.send(fixAt(offlineMetroNetwork.stations['TYMC:A1']!));
  const nearby = texts('.app-guidance-next-label');
  await tap('[data-guidance-action="end"]');
  await act('use-public');
  await planFromHome();
  const ways = texts('.app-route-compact-card');
  await act('start-journey');
  return [trains, nearby, ways, texts('.app-guidance')];
}

test('shows the same trains, routes and guidance on a phone whose clock is ten minutes fast or slow', async () => {
  const right = await shownOn(0);
  expect(right.map((list) => list.length > 0)).toEqual([true, true, true, true]);
  expect(right[1]).toEqual(['已接近上車站']);
  for (const minutes of [10, -10]) {
    stopTransportPage();
    sessionStorage.clear();
    expect(await shownOn(minutes)).toEqual(right);
  }
});

test("follows a traveller whose phone is fast, even before the server's time is known", async () => {
  const page = await startTransportPage({ createMixedGuidance, createMixedTripPlanner });
  pageClock.syncTo(TEST_START_MS / 1000);
  await page.openAt('RCTP', 'T2', 'to');
  await planFromHome();
  await act('start-journey');
  const hear = async (metres: number) => {
    page.device.send(fixAt(offsetGeoPoint(-metres, 0, STOP)));
    await settle(1000);
  };
  vi.setSystemTime(Date.now() + 600_000);
  await hear(0);
  pageClock.syncTo(Date.now() / 1000 - 600);
  for (let second = 0; second < 15; second += 1) await hear(0);
  const phases = [page.runtime.transportGuidance!.summary!.phase];
  for (let second = 0; second < 30; second += 1) await hear(8 * second);
  phases.push(page.runtime.transportGuidance!.summary!.phase);
  expect(phases).toEqual(['waiting', 'riding']);
});
