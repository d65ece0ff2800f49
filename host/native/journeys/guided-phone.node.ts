// Runs the transport page on a simulated phone, for tests. The phone has the real native bridge, the simulated journeys
// plugin, and a traveller whose positions the host simulates.

import { vi } from 'vitest';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { createGuidanceBridge, type GuidancePlugin } from '../../../app/src/journeys/guidance/bridge';
import {
  find,
  setForeground,
  settle,
  startTransportPage,
  stopTransportPage,
} from '../../../app/src/transport/page/page-fixture.node';
import type { TransportPageOptions } from '../../../app/src/transport/page/transport-page';
import { createDevice } from '../device';
import { createDialogs } from '../dialogs';
import { createHostClient, type HostClient } from '../host-client';
import { createGuidanceReplay } from '../location/guidance-replay';
import { createLocationSource } from '../location/source';
import type { TrackPoint } from '../location/tracks';
import { startTestHost } from '../test-host.node';
import { createFlightJourneys } from './flight-journeys';

const host = await startTestHost();
export const closeHost = host.close;
let leave: (() => void) | undefined;

export const cardText = (): string => find('.app-guidance')?.textContent ?? '';

const AT_STOP_M = 60;

/**
 * Returns for each ride when its train leaves the first stop and when it reaches the last one, in epoch milliseconds.
 */
async function actualRideTimes(
  client: HostClient,
  variant: string,
  rides: readonly { from: GeoPoint; to: GeoPoint }[],
): Promise<{ boardedAt: number; leftAt: number }[]> {
  const { course, start } = JSON.parse(sessionStorage.getItem('host:guidance-replay')!);
  const query = new URLSearchParams({ course, start: String(start), variant });
  const points = await client.call<TrackPoint[]>(`guidance-replay?${query}`);
  const timeAtPoint = (index: number) => start + points[index]!.atS * 1000;
  const isNear = (stop: GeoPoint) => (point: TrackPoint) => haversineMeters(point, stop) <= AT_STOP_M;
  const isStanding = ({ latitude, longitude }: TrackPoint, index: number) =>
    latitude === points[index + 1]?.latitude && longitude === points[index + 1]?.longitude;
  let previousArrival = 0;
  return rides.map(({ from, to }) => {
    const stopsAtDestination = (point: TrackPoint, index: number) =>
      index > previousArrival && isNear(to)(point) && isStanding(point, index);
    const foundArrival = points.findIndex(stopsAtDestination);
    const arrival = foundArrival < 0 ? points.length - 1 : foundArrival;
    // The traveller may have passed this stop before, on an earlier ride. So take the last point near it.
    const departure = points.slice(0, arrival).findLastIndex(isNear(from)) + 1;
    previousArrival = arrival;
    return { boardedAt: timeAtPoint(departure), leftAt: timeAtPoint(arrival) };
  });
}

/** Starts the phone and the page. With the `locationSource` "off", the test itself sends the positions. */
export async function startPhone(parts: TransportPageOptions, locationSource = 'off') {
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  const page = await startTransportPage(parts);
  page.device.timesOut = true;
  const phone = createDevice({ storage: localStorage, events: window });
  phone.set({
    locationSource,
    locationPermission: 'precise',
    notificationPermission: 'granted',
    notification: null,
    background: false,
    locationSession: { told: true, enabled: true, startedAt: 0 },
  });
  const client = createHostClient(host.fetcher);
  const guidance = createGuidanceReplay({ host: client, storage: sessionStorage });
  const source = createLocationSource({ page: window, device: phone, storage: localStorage, guidance });
  const dialogs = createDialogs(document);
  const journeys = createFlightJourneys({
    page: window,
    host: client,
    device: phone,
    dialogs,
    source,
    fetcher: host.fetcher,
  });
  const { methods, events } = journeys.plugin;
  await methods.scope!({ owner: '' });

  /** All calls from the page to the native side. */
  const calls: { name: string; request: Record<string, unknown> }[] = [];
  const operations = Object.keys(methods).map((name) => [
    name,
    async (request: object) => {
      calls.push({ name, request: JSON.parse(JSON.stringify(request)) });
      return methods[name]!(calls.at(-1)!.request);
    },
  ]);
  const addListener = async (name: string, listener: (event: unknown) => void) => {
    events!.add(name, listener);
    return { remove: async () => undefined };
  };
  const lines: string[] = [];
  const plugin = { ...Object.fromEntries(operations), addListener } as GuidancePlugin;
  const bridge = createGuidanceBridge({ plugin, notify: (text) => lines.push(text) });

  const notifications: { title: string; body: string; at: number }[] = [];
  let latest = '';
  phone.subscribe(({ notification, background }) => {
    if (notification && JSON.stringify(notification) !== latest)
      notifications.push({ ...notification, at: Date.now() });
    latest = JSON.stringify(notification);
    if (page.runtime.foreground === background) setForeground(!background);
  });
  const receiver = { isOn: true };
  const stopFixes = source.watch((fix) => 'coords' in fix && receiver.isOn && page.device.send(fix));
  leave = () => {
    stopFixes();
    bridge.dispose();
    phone.dispose();
  };

  return {
    ...page,
    phone,
    journeys,
    calls,
    lines,
    notifications,
    receiver,
    summary: () => page.runtime.transportGuidance!.summary,
    actualRideTimes: (rides: readonly { from: GeoPoint; to: GeoPoint }[]) =>
      actualRideTimes(client, locationSource, rides),
    /** Advances the time second by second until the condition is true. */
    async until(isSo: () => unknown, maxS = 7200): Promise<void> {
      for (let second = 0; !isSo(); second += 1) {
        if (second > maxS) throw new Error(`not so after ${maxS} s: ${isSo}\n${cardText()}`);
        await settle(1000);
      }
    },
  };
}

/** Closes the page as before a reload: the session storage stays. */
export function leavePage(): void {
  leave?.();
  stopTransportPage();
  vi.restoreAllMocks();
}

export function changeMember(owner: string): void {
  globalThis.airportAppRuntime!.guidanceOwner = owner;
  document.dispatchEvent(new CustomEvent('airport-member-scope-changed', { detail: { owner, initial: false } }));
}
