// @vitest-environment happy-dom

import { afterEach, expect, test, vi } from 'vitest';
import { ask } from '../../../../host/transit/ask.fixture';
import { setPageVisible } from '../../runtime/page/page-visibility.fixture';
import { pageClock, pageNow } from '../../runtime/requests/page-clock';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { offlineMetroNetwork } from '../transit/offline-network';
import { offsetGeoPoint } from '../transit/transit.fixture';
import { createGuidanceBridge, type GuidancePlugin } from './bridge';
import type { GuidanceNotice, TransferReminderNotice } from './notices';

const to = offlineMetroNetwork.stations['TRTC:BR13']!;
const tell = (name: string) => document.dispatchEvent(new Event(name));
let dispose = () => {};
afterEach(() => dispose());

function start() {
  const walkTarget = { key: 'k', from: offsetGeoPoint(0, -500, to), to };
  const summary = { noticeKey: 'k', trackingRevision: 0, trackingApproved: true, walkTarget };
  const fetch = vi.fn(async (path: string, init?: RequestInit) => {
    const body = init?.body ? JSON.parse(String(init.body)) : undefined;
    return Response.json((await ask(path.replace('/api/', ''), {}, 0, body)).json);
  });
  const transportGuidance = { summary, adoptNativeProgress: vi.fn() };
  const runtime = { fetch, guidanceOwner: 'a@b.tw', transportGuidance } as unknown as AirportAppRuntime;
  globalThis.airportAppRuntime = runtime;
  const plugin = {
    addListener: vi.fn(async (_: string, _listener: (notice: GuidanceNotice) => void) => ({ remove: async () => {} })),
    guidanceMonitoring: vi.fn(async (_: object) => undefined),
    guidanceProgress: vi.fn(async () => ({ key: 'k', at: Date.now() })),
    transferReminder: vi.fn(async (_: { at?: number }) => undefined),
  };
  const notify = vi.fn();
  dispose = createGuidanceBridge({ plugin: plugin as unknown as GuidancePlugin, notify }).dispose;
  return { runtime, summary, fetch, plugin, notify, transportGuidance };
}

test('sends each event to the native app, and requests the walking route once per revision', async () => {
  const { runtime, summary, fetch, plugin } = start();
  tell('airport-guidance-change');
  await new Promise((done) => document.addEventListener('airport-guidance-road-route', done, { once: true }));
  tell('airport-guidance-location');
  const withRoute = { owner: 'a@b.tw', active: true, walkingRoute: { mode: 'walking' } };
  expect(plugin.guidanceMonitoring.mock.calls.flat()).toMatchObject([{ walkingRoute: null }, withRoute, withRoute]);
  // Including the request for the capabilities.
  expect([runtime.guidanceWalkingRoute?.key, fetch.mock.calls.length]).toEqual(['k', 2]);
  summary.trackingRevision = 1;
  tell('airport-guidance-change');
  expect(runtime.guidanceWalkingRoute).toBeNull();
});

test('requests progress once when the page becomes visible, and shows native notices outside the guidance', async () => {
  const { summary, plugin, notify, transportGuidance } = start();
  summary.trackingApproved = false;
  setPageVisible(false);
  setPageVisible(true);
  await vi.waitFor(() => expect(transportGuidance.adoptNativeProgress.mock.calls).toMatchObject([[{ key: 'k' }]]));
  expect(plugin.guidanceProgress).toHaveBeenCalledTimes(1);

  const [, raise] = plugin.addListener.mock.calls[0]!;
  for (const state of ['', 'hidden']) {
    document.body.innerHTML = `<section data-transport-guidance="true" ${state}></section>`;
    raise({ id: 'n', kind: 'overshot', title: '', body: `page ${state}` });
  }
  expect(notify.mock.calls).toEqual([['page hidden']]);
});

test("converts times between the server's clock and that of a slow phone", async () => {
  const { runtime, summary, plugin, transportGuidance } = start();
  pageClock.syncTo(Date.now() / 1000 + 600);
  const isNow = (time: number | undefined, now: number) => Math.abs(time! - now) < 60_000;
  runtime.notifyTransferReminder!({ at: pageNow() } as TransferReminderNotice);
  Object.assign(summary, { lastReliableFixAt: pageNow() });
  setPageVisible(false);
  setPageVisible(true);
  await vi.waitFor(() => expect(transportGuidance.adoptNativeProgress).toHaveBeenCalled());
  const { lastFixAt } = plugin.guidanceMonitoring.mock.lastCall![0] as { lastFixAt: number };
  expect([lastFixAt, plugin.transferReminder.mock.lastCall![0].at].map((at) => isNow(at, Date.now()))).toEqual([
    true,
    true,
  ]);
  expect(isNow(transportGuidance.adoptNativeProgress.mock.lastCall![0].at, pageNow())).toBe(true);
  pageClock.syncTo(Date.now() / 1000);
});
