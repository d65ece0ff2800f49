import { type Device, isInBackground } from './device';
import { createPluginEvents, type NativePlugin } from './plugin';

/** The app's state, the back button, and the app's version. */
type AppServiceOptions = {
  page: Window;
  device: Device;
  fetcher: typeof fetch;
  /** Whether one of the host's own dialogs is open. */
  isDialogOpen: () => boolean;
};

export function createAppService({ page, device, fetcher, isDialogOpen }: AppServiceOptions) {
  const events = createPluginEvents();
  const isActive = () => !isInBackground(page, device);
  const reportState = () => events.emit('appStateChange', { isActive: isActive() });

  /** Reports the back button to the page. If the page has no listener, goes back in the history, like the system. */
  function pressBack(): void {
    if (events.has('backButton')) events.emit('backButton', { canGoBack: page.history.length > 1 });
    else page.history.back();
  }

  if (device.state.background) device.set({ background: false }); // a page that loads was opened by the user
  let wasInBackground = false;
  device.subscribe(({ background }) => {
    if (background === wasInBackground) return;
    wasInBackground = background;
    reportState();
  });
  page.document.addEventListener('visibilitychange', reportState);
  // A click into the window counts as a return to the app. When the window loses the focus, the app stays active,
  // because it is still visible.
  page.addEventListener('focus', reportState);
  page.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
    // browsers pass Escape to open dialogs, and text fields use it to undo the input
    const isField = event.target instanceof Element && event.target.matches('input, textarea, select');
    if (!isField && !isDialogOpen() && !page.document.querySelector('dialog[open]')) pressBack();
  });

  const plugin: NativePlugin = {
    name: 'App',
    events,
    methods: {
      async getInfo() {
        const response = await fetcher('/app-version.json');
        const { version, build } = (await response.json()) as { version: unknown; build: unknown };
        return { name: 'Quillbay', id: 'quillbay.desktop', version: String(version), build: String(build) };
      },
      getState: () => ({ isActive: isActive() }),
    },
  };

  return { plugin, pressBack, reportState };
}
