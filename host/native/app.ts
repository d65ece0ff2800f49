import { type Device, isInBackground } from './device';
import { createPluginEvents, type NativePlugin } from './plugin';

/**
 * Options of the simulated "App" plugin. The plugin reports whether the app is active, its version, and presses of the
 * back button.
 */
type AppServiceOptions = {
  page: Window;
  device: Device;
  fetcher: typeof fetch;
  /** Whether a dialog of the simulated phone is open. The page's own dialogs do not count. */
  isDialogOpen: () => boolean;
};

export function createAppService({ page, device, fetcher, isDialogOpen }: AppServiceOptions) {
  const events = createPluginEvents();
  const isActive = () => !isInBackground(page, device);
  const reportState = () => events.emit('appStateChange', { isActive: isActive() });

  /**
   * Reports a press of the back button to the page. If the page does not listen for it, goes back in the browser
   * history, as phones do.
   */
  function pressBack(): void {
    if (events.has('backButton')) events.emit('backButton', { canGoBack: page.history.length > 1 });
    else page.history.back();
  }

  // the user has opened this page, so the app is in front
  if (device.state.background) device.set({ background: false });
  let wasInBackground = false;
  device.subscribe(({ background }) => {
    if (background === wasInBackground) return;
    wasInBackground = background;
    reportState();
  });
  page.document.addEventListener('visibilitychange', reportState);
  // Report the state again when the user returns to the window. There is no listener for "blur": a window without the
  // focus is still visible, so the app stays active.
  page.addEventListener('focus', reportState);
  page.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
    // Escape clears fields and closes dialogs. Only elsewhere does it count as the back button.
    const isInField = event.target instanceof Element && event.target.matches('input, textarea, select');
    const hasPageDialog = page.document.querySelector('dialog[open]') !== null;
    if (!isInField && !hasPageDialog && !isDialogOpen()) pressBack();
  });

  const plugin: NativePlugin = {
    name: 'App',
    events,
    methods: {
      async getInfo() {
        const response = await fetcher('/app-version.json');
        const { version, build }: { version: unknown; build: unknown } = await response.json();
        return { name: 'Quillbay', id: 'quillbay.desktop', version: String(version), build: String(build) };
      },
      getState: () => ({ isActive: isActive() }),
    },
  };

  return { plugin, pressBack, reportState };
}
