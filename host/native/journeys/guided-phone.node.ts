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
/** Stops the simulated phone that `startPhone` has started. */
let stopPhone: (() => void) | undefined;

export const guidanceCardText = (): string => find('.app-guidance')?.textContent ?? '';

const AT_STOP_M = 60;

type Ride = { from: GeoPoint; to: GeoPoint };

/**
 * Loads the track of the simulated traveller from the host. `createGuidanceReplay` keeps the key of the traveller's
 * route (`course`) and the start time in the session storage.
 */
async function loadReplayTrack(client: HostClient, replayVariant: string) {
  const storedReplay = sessionStorage.getItem('host:guidance-replay')!;
  const { course: routeKey, start: startedAt }: { course: string; start: number } = JSON.parse(storedReplay);
  const query = new URLSearchParams({ course: routeKey, start: String(startedAt), variant: replayVariant });
  const points = await client.call<TrackPoint[]>(`guidance-replay?${query}`);
  return { points, startedAt };
}

const isNear = (point: TrackPoint, stop: GeoPoint): boolean => haversineMeters(point, stop) <= AT_STOP_M;

/**
 * Returns the index of the point at which the traveller's train stops at `exitStop`, or else that of the last point.
 */
function findArrivalIndex(points: readonly TrackPoint[], exitStop: GeoPoint, previousArrivalIndex: number): number {
  for (let index = previousArrivalIndex + 1; index < points.length - 1; index++) {
    const point = points[index]!;
    const nextPoint = points[index + 1]!;
    const isStanding = point.latitude === nextPoint.latitude && point.longitude === nextPoint.longitude;
    if (isStanding && isNear(point, exitStop)) return index;
  }
  return points.length - 1;
}

/** Returns the index of the point at which the traveller's train has left `boardingStop`. */
function findDepartureIndex(points: readonly TrackPoint[], boardingStop: GeoPoint, arrivalIndex: number): number {
  // The traveller may have passed the boarding stop before, on an earlier ride. So take the last point near it.
  const lastIndexAtStop = points.slice(0, arrivalIndex).findLastIndex((point) => isNear(point, boardingStop));
  return lastIndexAtStop + 1;
}

/**
 * Starts the phone and the page. `locationSource` is the simulated traveller that supplies the positions. With "off",
 * the test itself sends them.
 */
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
  const guidanceReplay = createGuidanceReplay({ host: client, storage: sessionStorage });
  const source = createLocationSource({ page: window, device: phone, storage: localStorage, guidanceReplay });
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
  await methods.scope!({ owner: '' }); // the guest

  /** All calls from the page to the native side. */
  const calls: { name: string; request: Record<string, unknown> }[] = [];
  const recordedMethods = Object.entries(methods).map(([name, method]) => [
    name,
    async (request: object) => {
      const copiedRequest = JSON.parse(JSON.stringify(request));
      calls.push({ name, request: copiedRequest });
      return method(copiedRequest);
    },
  ]);
  const addListener = async (name: string, listener: (event: unknown) => void) => {
    events!.add(name, listener);
    return { remove: async () => undefined };
  };
  /** Messages that the page has shown. */
  const lines: string[] = [];
  const plugin = { ...Object.fromEntries(recordedMethods), addListener } as GuidancePlugin;
  const bridge = createGuidanceBridge({ plugin, notify: (text) => lines.push(text) });

  const notifications: { title: string; body: string; at: number }[] = [];
  let latestNotification = '';
  phone.subscribe(({ notification, background }) => {
    const isNew = notification !== null && JSON.stringify(notification) !== latestNotification;
    if (isNew) notifications.push({ ...notification, at: Date.now() });
    latestNotification = JSON.stringify(notification);
    const isForeground = !background;
    if (page.runtime.foreground !== isForeground) setForeground(isForeground);
  });
  /** The phone's GPS receiver. Tests switch it off to simulate tunnels. */
  const receiver = { isOn: true };
  const stopPositions = source.watch((position) => {
    if ('coords' in position && receiver.isOn) page.device.send(position);
  });
  stopPhone = () => {
    stopPositions();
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
    /**
     * Returns for each ride when the simulated traveller's train leaves the first stop and when it reaches the last
     * one, in epoch milliseconds.
     */
    async actualRideTimes(rides: readonly Ride[]): Promise<{ boardedAt: number; leftAt: number }[]> {
      const { points, startedAt } = await loadReplayTrack(client, locationSource);
      const timeAtPoint = (index: number) => startedAt + points[index]!.atS * 1000;
      const rideTimes: { boardedAt: number; leftAt: number }[] = [];
      let arrivalIndex = 0;
      for (const { from, to } of rides) {
        arrivalIndex = findArrivalIndex(points, to, arrivalIndex);
        const departureIndex = findDepartureIndex(points, from, arrivalIndex);
        rideTimes.push({ boardedAt: timeAtPoint(departureIndex), leftAt: timeAtPoint(arrivalIndex) });
      }
      return rideTimes;
    },
    /** Advances the time second by second until the condition is true. */
    async until(condition: () => unknown, maxSeconds = 7200): Promise<void> {
      for (let second = 0; !condition(); second += 1) {
        if (second > maxSeconds) throw new Error(`not so after ${maxSeconds} s: ${condition}\n${guidanceCardText()}`);
        await settle(1000);
      }
    },
  };
}

/**
 * Stops the simulated phone and the page, and removes all mocks, after a test or before the page is opened again. Keeps
 * the session storage, as browsers do when a page is reloaded.
 */
export function stopPhoneAndPage(): void {
  stopPhone?.();
  stopTransportPage();
  vi.restoreAllMocks();
}

export function changeMember(owner: string): void {
  globalThis.airportAppRuntime!.guidanceOwner = owner;
  document.dispatchEvent(new CustomEvent('airport-member-scope-changed', { detail: { owner, initial: false } }));
}
