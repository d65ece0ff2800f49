import { type Device, isLocationAllowed } from '../device';
import type { Dialogs } from '../dialogs';
import { createPluginEvents, type NativePlugin, nativeError } from '../plugin';
import { type LocationSource, PERMISSION_DENIED, type PositionReport } from './source';

type AppLocationOptions = { device: Device; source: LocationSource; now?: () => number };

/**
 * Reports the device's position while a location session is on. The session continues when the user opens another page.
 * The user can end it in the app, or in the notification that phones show during a session. Here, the host's panel has
 * a button for that.
 */
export function createAppLocation({ device, source, now = Date.now }: AppLocationOptions): NativePlugin {
  const events = createPluginEvents();
  let latestReport: PositionReport | undefined;
  /** Defined while the position is being watched. */
  let stopWatching: (() => void) | undefined;
  /** The settings with which the watch was started or stopped, as JSON. */
  let appliedSettings = '';

  /** Starts, restarts or stops the watch if the settings on which it depends have changed. */
  function updateWatch(): void {
    const { locationSource, locationPermission, locationSession } = device.state;
    const settings = JSON.stringify([locationSource, locationPermission, locationSession]);
    if (settings === appliedSettings) return;
    appliedSettings = settings;

    const wasWatching = stopWatching !== undefined;
    stopWatching?.();
    stopWatching = undefined;
    latestReport = undefined;
    if (locationSession.enabled) {
      stopWatching = source.watch((report) => {
        latestReport = report;
        events.emit('position', report);
      });
    } else if (wasWatching) {
      events.emit('position', { session_enabled: false });
    }
  }
  device.subscribe(updateWatch);
  updateWatch();

  function latestPositionOrError(): { position?: PositionReport; error?: number } {
    if (!latestReport) return {};
    return 'error' in latestReport ? { error: latestReport.error } : { position: latestReport };
  }

  return {
    name: 'AppLocation',
    events,
    methods: {
      setEnabled({ enabled }) {
        if (typeof enabled !== 'boolean') throw nativeError('"enabled" is true or false', 'INVALID_ARGUMENT');
        const { locationSession } = device.state;
        const isRefused = enabled && !isLocationAllowed(device.state);
        const isOn = enabled && !isRefused;
        const isStarting = isOn && !locationSession.enabled;
        const startedAt = isStarting ? now() : locationSession.startedAt;
        device.set({ locationSession: { told: true, enabled: isOn, startedAt } });
        return isRefused ? { error: PERMISSION_DENIED } : {};
      },
      status() {
        const { told, enabled } = device.state.locationSession;
        return {
          initialized: told,
          enabled,
          background: enabled,
          ...latestPositionOrError(),
        };
      },
    },
  };
}

type Permission = 'granted' | 'prompt' | 'denied';

const PERMISSIONS: Readonly<Record<string, { location: Permission; coarseLocation: Permission }>> = {
  ask: { location: 'prompt', coarseLocation: 'prompt' },
  precise: { location: 'granted', coarseLocation: 'granted' },
  approximate: { location: 'denied', coarseLocation: 'granted' },
  denied: { location: 'denied', coarseLocation: 'denied' },
};

/** Simulates the system's location permission. Asks the user for it, as phones do. */
export function createLocationPermission({ device, dialogs }: { device: Device; dialogs: Dialogs }): NativePlugin {
  function readPermission() {
    if (device.state.locationSource === 'off')
      throw nativeError('Location services are not enabled.', 'OS-PLUG-GLOC-0007');
    return PERMISSIONS[device.state.locationPermission]!;
  }

  return {
    name: 'Geolocation',
    methods: {
      checkPermissions: readPermission,
      async requestPermissions() {
        const isPrecise = readPermission().location === 'granted';
        const isDenied = device.state.locationPermission === 'denied';
        if (isPrecise || isDenied) return readPermission(); // phones do not ask again
        const choice = await dialogs.open<'precise' | 'approximate' | 'denied'>({
          title: '允許 Quillbay 存取這台裝置的位置？',
          text: '位置來源可在桌面主機的控制列選擇：瀏覽器定位，或播放一段軌跡。',
          actions: [
            { label: '不允許', run: () => 'denied' },
            { label: '大概位置', run: () => 'approximate' },
            { label: '精確位置', main: true, run: () => 'precise' },
          ],
        });
        if (choice) device.set({ locationPermission: choice });
        return readPermission();
      },
    },
  };
}
