import type { Device, DeviceState } from './device';
import { type NativePlugin, nativeError } from './plugin';

const STYLES: readonly unknown[] = ['DARK', 'LIGHT', 'DEFAULT'] satisfies DeviceState['statusBar'][];

/**
 * Simulates the native plugin that styles a phone's status and navigation bars. A desktop window has no such bars, so
 * the host's panel shows the style that the app has chosen.
 */
export function createSystemBars(device: Device): NativePlugin {
  return {
    name: 'SystemBars',
    methods: {
      setStyle({ bar, style }) {
        if (!STYLES.includes(style)) throw nativeError(`No bar style "${style}"`, 'INVALID_ARGUMENT');
        const shown = style as DeviceState['statusBar'];
        if (bar !== 'NavigationBar') device.set({ statusBar: shown });
        if (bar !== 'StatusBar') device.set({ navigationBar: shown });
      },
    },
  };
}
