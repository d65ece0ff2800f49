import type { Device } from './device';

/**
 * Makes the page see the simulated network: in `navigator.onLine` and by the window's "online" and "offline" events.
 */
export function followDeviceNetwork(page: Window, device: Device): void {
  const real = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(page.navigator), 'onLine');
  const isOnline = () => device.state.network !== 'offline' && real?.get?.call(page.navigator) !== false;
  Object.defineProperty(page.navigator, 'onLine', { configurable: true, get: isOnline });
  let wasOnline = isOnline();
  device.subscribe(() => {
    if (isOnline() === wasOnline) return;
    wasOnline = !wasOnline;
    page.dispatchEvent(new Event(wasOnline ? 'online' : 'offline'));
  });
}
