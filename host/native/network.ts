import type { Device } from './device';

/**
 * Makes the page see the simulated network: in `navigator.onLine` and by the window's "online" and "offline" events.
 */
export function followDeviceNetwork(page: Window, device: Device): void {
  const { navigator } = page;
  /** Reads the browser's own `onLine`, which the property below hides. */
  const isBrowserOnline = (): boolean => Reflect.get(Object.getPrototypeOf(navigator), 'onLine', navigator) ?? true;
  const isOnline = () => device.state.network !== 'offline' && isBrowserOnline();
  Object.defineProperty(navigator, 'onLine', { configurable: true, get: isOnline });

  let reportedOnline = isOnline();
  device.subscribe(() => {
    const isNowOnline = isOnline();
    if (isNowOnline === reportedOnline) return;
    reportedOnline = isNowOnline;
    page.dispatchEvent(new Event(isNowOnline ? 'online' : 'offline'));
  });
}
