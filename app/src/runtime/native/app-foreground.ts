import { currentRuntime } from '../runtime-object';
import { nativeApp } from './native-bridge';

let isTracking = false;

/** Keeps the runtime's `foreground` in step with the native app and tells the page of each change. */
export function trackAppForeground(): void {
  if (isTracking) return;
  isTracking = true;

  const registration = nativeApp.addListener('appStateChange', ({ isActive }) => {
    const runtime = currentRuntime();
    if (runtime) runtime.foreground = isActive;
    document.dispatchEvent(new Event('airport-app-visibility'));
    if (!isActive) document.querySelector<HTMLAudioElement>('audio#airport-loading-sound')?.pause();
  });
  // A page that leaves before the registration is through removes the listener as soon as it exists.
  const removeListener = () => registration.then((handle) => handle.remove()).catch(() => undefined);
  registration.catch((cause) => console.warn('App state is not available', cause));
  window.addEventListener('pagehide', removeListener, { once: true });
}
