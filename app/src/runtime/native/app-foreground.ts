import { currentRuntime } from '../runtime-object';
import { nativeApp } from './native-bridge';

let isTracking = false;

/** Updates the runtime's `foreground` and dispatches `airport-app-visibility` when the app is hidden or shown. */
export function trackAppForeground(): void {
  if (isTracking) return;
  isTracking = true;

  const registration = nativeApp.addListener('appStateChange', ({ isActive }) => {
    const runtime = currentRuntime();
    if (runtime) runtime.foreground = isActive;
    document.dispatchEvent(new Event('airport-app-visibility'));
    if (!isActive) document.querySelector<HTMLAudioElement>('audio#airport-loading-sound')?.pause();
  });
  // addListener() may still be pending at pagehide. Then the listener is removed as soon as it exists.
  const removeListener = () => registration.then((handle) => handle.remove()).catch(() => undefined);
  registration.catch((cause) => console.warn('Cannot listen for the native app state', cause));
  window.addEventListener('pagehide', removeListener, { once: true });
}
