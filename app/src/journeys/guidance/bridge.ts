import type { GeoPoint } from '../../core/geo-frame';
import type { PluginEvents } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { aheadOfDeviceMs } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createWalkingManeuverClient } from '../routes/road-clients';
import type { RoutePreview } from '../routes/road-responses';
import type { GuidanceNotice, TransferReminderNotice } from './notices';
import type { BoardingReminder, GuidanceSummary, LaterRide, NativeGuidanceProgress, WalkTarget } from './summary';

/** What the native app should watch while the page is in the background. */
export type GuidanceMonitoringRequest = {
  owner: string;
  active: boolean;
  key: string;
  revision: number;
  lastFixAt: number;
  walk: WalkTarget | null;
  ride: GuidanceSummary['rideTarget'];
  boarding: { key: string; from: GeoPoint; to: GeoPoint } | null;
  boardingReminder: BoardingReminder | null;
  laterRides: readonly LaterRide[];
  walkingRoute: RoutePreview | null;
};

type Delivery<Notice> = Partial<Notice> & { cancel: boolean; owner: string };

/** The methods of the trips plugin that are for guidance. */
export type GuidancePlugin = PluginEvents<{ guidanceNotice: GuidanceNotice }> & {
  guidanceMonitoring(request: GuidanceMonitoringRequest | { owner: string; active: false }): Promise<unknown>;
  /** Returns an object without a key if nothing happened in the background. */
  guidanceProgress(request: { owner: string }): Promise<Partial<NativeGuidanceProgress> | undefined>;
  transferReminder(request: Delivery<TransferReminderNotice>): Promise<unknown>;
  guidanceNotice(request: Delivery<GuidanceNotice>): Promise<unknown>;
};

export type GuidanceBridgeOptions = {
  plugin: GuidancePlugin;
  /** Shows a message over the page. */
  notify(text: string): void;
};

/** The native app identifies the guest by an empty owner. */
function nativeOwner(): string {
  const owner = currentRuntime()?.guidanceOwner ?? '';
  return owner === 'guest' ? '' : owner;
}

const logFailure = (cause: unknown) => console.warn('The native side does not follow the guidance', cause);

function createMonitoringRequest(
  summary: GuidanceSummary | null | undefined,
): Omit<GuidanceMonitoringRequest, 'walkingRoute'> {
  const key = summary?.noticeKey ?? '';
  const boarding = summary?.boardingTarget;
  return {
    owner: nativeOwner(),
    active: summary?.trackingApproved === true,
    key,
    revision: summary?.trackingRevision ?? 0,
    lastFixAt: summary?.lastReliableFixAt ? summary.lastReliableFixAt - aheadOfDeviceMs() : 0,
    walk: summary?.walkTarget ?? null,
    ride: summary?.rideTarget ?? null,
    boarding: boarding ? { key: boarding.key ?? key, from: boarding.from, to: boarding.to } : null,
    boardingReminder: summary?.boardingReminder ?? null,
    laterRides: summary?.laterRides ?? [],
  };
}

/**
 * Passes the current guidance to the native app, which continues it in the background, and takes over the progress that
 * it reports.
 */
export function createGuidanceBridge({ plugin, notify }: GuidanceBridgeOptions): { dispose(): void } {
  const runtime = currentRuntime();
  const walkClient = createWalkingManeuverClient(appFetch);
  const listeners = new AbortController();
  const { signal } = listeners;
  let walkSignature = '';
  let walkingRoute: RoutePreview | null = null;
  let isPolling = false;

  function setWalkingRoute(key: string, route: RoutePreview | null): void {
    walkingRoute = route;
    if (runtime) runtime.guidanceWalkingRoute = route && { key, route };
  }

  function syncGuidanceMonitoring(): void {
    if (signal.aborted) return;
    const request = createMonitoringRequest(runtime?.transportGuidance?.summary);
    const { owner, active, key, revision, walk } = request;
    const signature = JSON.stringify([owner, active, key, revision, walk]);
    if (signature !== walkSignature) {
      walkSignature = signature;
      setWalkingRoute(key, null);
    }
    if (active && walk && !walkingRoute)
      void walkClient.get(walk, revision).then((route) => {
        if (!route || walkingRoute || signature !== walkSignature) return;
        setWalkingRoute(key, route);
        document.dispatchEvent(new Event('airport-guidance-road-route'));
        syncGuidanceMonitoring();
      });
    plugin.guidanceMonitoring({ ...request, walkingRoute }).catch(logFailure);
  }

  async function pollGuidanceProgress(): Promise<void> {
    if (isPolling || !isPageVisible() || !runtime?.transportGuidance?.summary) return;
    isPolling = true;
    try {
      const progress = await plugin.guidanceProgress({ owner: nativeOwner() });
      const at = Number(progress?.at) + aheadOfDeviceMs();
      if (progress?.key) runtime.transportGuidance.adoptNativeProgress({ ...(progress as NativeGuidanceProgress), at });
    } catch (cause) {
      logFailure(cause);
    }
    isPolling = false;
    syncGuidanceMonitoring();
  }

  function onVisibility(): void {
    void pollGuidanceProgress();
    syncGuidanceMonitoring();
  }

  const createDelivery = <Notice>(notice: Notice | null | undefined) =>
    ({ ...notice, cancel: !notice, owner: nativeOwner() }) as Delivery<Notice>;
  const runtimeMethods = {
    notifyTransferReminder: (notice?: TransferReminderNotice | null) =>
      void plugin
        .transferReminder(createDelivery(notice && { ...notice, at: notice.at - aheadOfDeviceMs() }))
        .catch(logFailure),
    notifyGuidanceNotice: (notice?: GuidanceNotice | null) =>
      void plugin.guidanceNotice(createDelivery(notice)).catch(logFailure),
  };
  if (runtime) Object.assign(runtime, runtimeMethods);

  for (const name of ['airport-guidance-change', 'airport-guidance-location'])
    document.addEventListener(name, syncGuidanceMonitoring, { signal });
  onVisibilityChange(onVisibility, signal);
  const noticeListener = plugin.addListener('guidanceNotice', (notice) => {
    document.dispatchEvent(new CustomEvent('airport-guidance-notice', { detail: notice }));
    if (!document.querySelector('[data-transport-guidance="true"]:not([hidden])')) notify(notice.body);
  });
  noticeListener.catch(logFailure);

  return {
    dispose(): void {
      walkClient.dispose();
      listeners.abort();
      // If the listener could not be added, there is nothing to remove.
      noticeListener.then((handle) => handle.remove()).catch(() => undefined);
      plugin.guidanceMonitoring({ owner: nativeOwner(), active: false }).catch(logFailure);
      for (const name of ['notifyTransferReminder', 'notifyGuidanceNotice'] as const)
        if (runtime?.[name] === runtimeMethods[name]) delete runtime[name];
    },
  };
}
