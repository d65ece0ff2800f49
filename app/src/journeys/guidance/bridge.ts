import type { GeoPoint } from '../../core/geo-frame';
import type { PluginEvents } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { pageClockOffsetMs } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createWalkingManeuverClient } from '../routes/road-clients';
import type { RoutePreview } from '../routes/road-responses';
import type { GuidanceNotice, TransferReminderNotice } from './notices';
import type { BoardingReminder, GuidanceSummary, LaterRide, NativeGuidanceProgress, WalkTarget } from './summary';

/** What the native app should watch while the page is in the background. */
export type GuidanceMonitoringRequest = MonitoredGuidance & { walkingRoute: RoutePreview | null };

type MonitoredGuidance = {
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
};

type Delivery<Notice> = Partial<Notice> & { cancel: boolean; owner: string };

/** The response if nothing has happened in the background. */
type NoProgress = { key?: undefined };

/** The methods of the trips plugin that are for guidance. */
export type GuidancePlugin = PluginEvents<{ guidanceNotice: GuidanceNotice }> & {
  guidanceMonitoring(request: GuidanceMonitoringRequest | { owner: string; active: false }): Promise<unknown>;
  guidanceProgress(request: { owner: string }): Promise<NativeGuidanceProgress | NoProgress | undefined>;
  transferReminder(request: Delivery<TransferReminderNotice>): Promise<unknown>;
  guidanceNotice(request: Delivery<GuidanceNotice>): Promise<unknown>;
};

export type GuidanceBridgeOptions = {
  plugin: GuidancePlugin;
  /** Shows a message over the page. */
  notify(text: string): void;
};

/** The native app identifies the guest by an empty owner. */
function ownerForNativeApp(): string {
  const owner = currentRuntime()?.guidanceOwner ?? '';
  return owner === 'guest' ? '' : owner;
}

const logFailure = (cause: unknown) => console.warn('The native app has refused a call for the guidance', cause);

// The native app uses the device's clock. The page uses the server's, which is `pageClockOffsetMs()` ahead of it.
const toDeviceTime = (serverTimeMs: number): number => serverTimeMs - pageClockOffsetMs();
const toServerTime = (deviceTimeMs: number): number => deviceTimeMs + pageClockOffsetMs();

const NOTHING_TO_MONITOR: Omit<MonitoredGuidance, 'owner'> = {
  active: false,
  key: '',
  revision: 0,
  lastFixAt: 0,
  walk: null,
  ride: null,
  boarding: null,
  boardingReminder: null,
  laterRides: [],
};

function describeGuidance(summary: GuidanceSummary | null | undefined): MonitoredGuidance {
  const owner = ownerForNativeApp();
  if (!summary) return { owner, ...NOTHING_TO_MONITOR };
  const { noticeKey: legKey, lastReliableFixAt, boardingTarget } = summary;
  return {
    owner,
    active: summary.trackingApproved,
    key: legKey,
    revision: summary.trackingRevision,
    lastFixAt: lastReliableFixAt ? toDeviceTime(lastReliableFixAt) : 0,
    walk: summary.walkTarget,
    ride: summary.rideTarget,
    boarding: boardingTarget && {
      key: boardingTarget.key ?? legKey,
      from: boardingTarget.from,
      to: boardingTarget.to,
    },
    boardingReminder: summary.boardingReminder,
    laterRides: summary.laterRides,
  };
}

const hasProgressed = (progress: NativeGuidanceProgress | NoProgress | undefined): progress is NativeGuidanceProgress =>
  Boolean(progress?.key);

/**
 * Passes the current guidance to the native app, which continues it in the background. When the app reports progress,
 * the page's guidance adopts it.
 */
export function createGuidanceBridge({ plugin, notify }: GuidanceBridgeOptions): { dispose(): void } {
  const runtime = currentRuntime();
  const walkClient = createWalkingManeuverClient(appFetch);
  const listeners = new AbortController();
  const { signal } = listeners;
  /** The turns of the current walk, once they are loaded. */
  let walkingRoute: RoutePreview | null = null;
  /** Identifies the walk and the state of the guidance for which `walkingRoute` was loaded. A new key discards it. */
  let walkingRouteKey = '';
  let isPolling = false;

  function setWalkingRoute(legKey: string, route: RoutePreview | null): void {
    walkingRoute = route;
    if (runtime) runtime.guidanceWalkingRoute = route && { key: legKey, route };
  }

  function syncGuidanceMonitoring(): void {
    if (signal.aborted) return;
    const guidance = describeGuidance(runtime?.transportGuidance?.summary);
    updateWalkingRoute(guidance);
    plugin.guidanceMonitoring({ ...guidance, walkingRoute }).catch(logFailure);
  }

  /** Removes the route of an earlier walk, and loads that of the current one. */
  function updateWalkingRoute(guidance: MonitoredGuidance): void {
    const { owner, active: isGuidanceActive, key: legKey, revision: trackingRevision, walk } = guidance;
    const newRouteKey = JSON.stringify([owner, isGuidanceActive, legKey, trackingRevision, walk]);
    if (newRouteKey !== walkingRouteKey) {
      walkingRouteKey = newRouteKey;
      setWalkingRoute(legKey, null);
    }
    if (isGuidanceActive && walk && !walkingRoute) void loadWalkingRoute(legKey, walk, trackingRevision);
  }

  async function loadWalkingRoute(legKey: string, walk: WalkTarget, trackingRevision: number): Promise<void> {
    const requestedRouteKey = walkingRouteKey;
    const route = await walkClient.get(walk, trackingRevision);
    const isStillNeeded = !walkingRoute && walkingRouteKey === requestedRouteKey;
    if (!route || !isStillNeeded) return;
    setWalkingRoute(legKey, route);
    document.dispatchEvent(new Event('airport-guidance-road-route'));
    syncGuidanceMonitoring();
  }

  async function pollGuidanceProgress(): Promise<void> {
    if (isPolling || !isPageVisible() || !runtime?.transportGuidance?.summary) return;
    isPolling = true;
    try {
      const progress = await plugin.guidanceProgress({ owner: ownerForNativeApp() });
      if (hasProgressed(progress))
        runtime.transportGuidance.adoptNativeProgress({ ...progress, at: toServerTime(progress.at) });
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
    ({ ...notice, cancel: !notice, owner: ownerForNativeApp() }) as Delivery<Notice>;
  const runtimeMethods = {
    notifyTransferReminder: (notice?: TransferReminderNotice | null) =>
      void plugin
        .transferReminder(createDelivery(notice && { ...notice, at: toDeviceTime(notice.at) }))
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
      plugin.guidanceMonitoring({ owner: ownerForNativeApp(), active: false }).catch(logFailure);
      for (const name of ['notifyTransferReminder', 'notifyGuidanceNotice'] as const)
        if (runtime?.[name] === runtimeMethods[name]) delete runtime[name];
    },
  };
}
