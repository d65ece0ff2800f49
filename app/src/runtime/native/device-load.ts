import {
  isNativePlatform,
  isPluginAvailable,
  type ListenerHandle,
  type PluginEvents,
  registerPlugin,
} from './native-bridge';

/** `level` is the device's load, from 0 (none) to 3. `lowPower` is the system's power-saving mode. */
export type DeviceLoadState = { level: number; lowPower: boolean };

type ReportedLoad = { level?: unknown; lowPower?: unknown };
export type DeviceLoadPlugin = PluginEvents<{ change: ReportedLoad }> & {
  getState(): Promise<ReportedLoad>;
  recordQuality(options: { sample: string }): Promise<void>;
};

declare global {
  /** Undefined, which counts as no load, until the native app has reported a state. */
  var airportDeviceLoad: DeviceLoadState | undefined;
  /** Sends a sample of the rendering quality to the native app. Undefined without the `DeviceLoad` plugin. */
  var airportQualityDiagnostic: ((sample: object) => void) | undefined;
}

export const NO_LOAD: DeviceLoadState = { level: 0, lowPower: false };

const SUPPRESSED_EVENTS = ['contextmenu', 'selectstart', 'copy', 'cut'] as const;
const EDITABLE_SELECTOR = 'input, textarea, [contenteditable="true"], [contenteditable=""]';

let installation: Promise<void> | undefined;

/**
 * In the native app, tells the page how busy the device is, and disables text selection and copying outside fields.
 * Does nothing in browsers.
 */
export const installDeviceLoadBridge = (): Promise<void> => (installation ??= install());

async function install(): Promise<void> {
  if (!isNativePlatform()) return;
  let isDisposed = false;
  let listener: ListenerHandle | undefined;
  let changeCount = 0;

  for (const type of SUPPRESSED_EVENTS) document.addEventListener(type, preventDefaultOutsideFields);
  const dispose = () => {
    isDisposed = true;
    listener?.remove().catch(() => undefined); // a failure is harmless, because the page is closing
    for (const type of SUPPRESSED_EVENTS) document.removeEventListener(type, preventDefaultOutsideFields);
  };
  window.addEventListener('pagehide', dispose, { once: true });
  if (!isPluginAvailable('DeviceLoad')) return;

  const plugin = registerPlugin<DeviceLoadPlugin>('DeviceLoad');
  globalThis.airportQualityDiagnostic = (sample) => {
    plugin.recordQuality({ sample: JSON.stringify(sample) }).catch(() => undefined); // only for diagnosis
  };
  const publishLoad = ({ level, lowPower }: ReportedLoad) => {
    if (isDisposed) return;
    globalThis.airportDeviceLoad = {
      level: Math.min(3, Math.max(0, Number(level) || 0)),
      lowPower: Boolean(lowPower),
    };
    window.dispatchEvent(new Event('airport-device-load'));
  };
  try {
    listener = await plugin.addListener('change', (load) => {
      changeCount += 1;
      publishLoad(load);
    });
    if (isDisposed) {
      await listener.remove();
      return;
    }
    const countBefore = changeCount;
    const load = await plugin.getState();
    if (changeCount === countBefore) publishLoad(load); // a change event that arrived meanwhile is newer
  } catch (cause) {
    console.warn('Device load is not available', cause instanceof Error ? cause.message : cause);
  }
}

function preventDefaultOutsideFields(event: Event): void {
  const { target } = event;
  const element = target instanceof Element ? target : (target as Node | null)?.parentElement;
  if (!element?.closest(EDITABLE_SELECTOR)) event.preventDefault();
}
