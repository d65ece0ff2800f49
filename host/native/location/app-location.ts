import type { Device } from '../device';
import type { Dialogs } from '../dialogs';
import { createPluginEvents, type NativePlugin, nativeError } from '../plugin';
import type { LocationSource, PositionReport } from './source';

type AppLocationOptions = { device: Device; source: LocationSource; now?: () => number };

/**
 * Reports the device's position while the user allows it, also on pages that are opened later. The user can end this in
 * the app or in the system notification.
 */
export function createAppLocation({ device, source, now = Date.now }: AppLocationOptions): NativePlugin {
  const events = createPluginEvents();
  let last: PositionReport | undefined;
  let stopReports: (() => void) | undefined;
  let watchedSettings = '';

  const readSettings = () => {
    const { locationSource, locationPermission, locationSession } = device.state;
    return JSON.stringify([locationSource, locationPermission, locationSession]);
  };

  /** Starts or stops the position updates if the settings on which they depend have changed. */
  function updateWatch(): void {
    if (readSettings() === watchedSettings) return;
    const wasOn = stopReports !== undefined;
    watchedSettings = readSettings();
    stopReports?.();
    stopReports = undefined;
    last = undefined;
    if (device.state.locationSession.enabled)
      stopReports = source.watch((position) => {
        last = position;
        events.emit('position', position);
      });
    else if (wasOn) events.emit('position', { session_enabled: false });
  }
  device.subscribe(updateWatch);
  updateWatch();

  return {
    name: 'AppLocation',
    events,
    methods: {
      setEnabled({ enabled }) {
        if (typeof enabled !== 'boolean') throw nativeError('"enabled" is true or false', 'INVALID_ARGUMENT');
        const { locationSession, locationPermission } = device.state;
        const isRefused = locationPermission === 'ask' || locationPermission === 'denied';
        const isOn = enabled && !isRefused;
        const startedAt = isOn && !locationSession.enabled ? now() : locationSession.startedAt;
        device.set({ locationSession: { told: true, enabled: isOn, startedAt } });
        return enabled && isRefused ? { error: 1 } : {};
      },
      status() {
        const { told, enabled } = device.state.locationSession;
        return {
          initialized: told,
          enabled,
          background: enabled,
          ...(last && 'coords' in last ? { position: last } : {}),
          ...(last && 'error' in last ? { error: last.error } : {}),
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
        if (readPermission().location === 'granted' || device.state.locationPermission === 'denied')
          return readPermission();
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
