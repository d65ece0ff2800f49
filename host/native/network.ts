import type { Device } from './device';

/**
 * Makes the page see the simulated network: in `navigator.onLine` and by the window's "online" and "offline" events.
 */
export function followDeviceNetwork(page: Window, device: Device): void {
  const originalProperty = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(page.navigator), 'onLine');
  const isBrowserOnline = () => originalProperty?.get?.call(page.navigator) !== false;
  const isOnline = () => device.state.network !== 'offline' && isBrowserOnline();
  Object.defineProperty(page.navigator, 'onLine', { configurable: true, get: isOnline });

  let reportedOnline = isOnline();
  device.subscribe(() => {
    const isNowOnline = isOnline();
    if (isNowOnline === reportedOnline) return;
    reportedOnline = isNowOnline;
    page.dispatchEvent(new Event(isNowOnline ? 'online' : 'offline'));
  });
}
