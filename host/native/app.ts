import { type Device, isInBackground } from './device';
import { createPluginEvents, type StandIn } from './stand-in';

/** The app's state, the back button, and the app's version. */
type AppServiceOptions = {
  page: Window;
  device: Device;
  fetcher: typeof fetch;
  /** Whether one of the host's own dialogs is open. */
  isCovered: () => boolean;
};

export function createAppService({ page, device, fetcher, isCovered }: AppServiceOptions) {
  const events = createPluginEvents();
  const isActive = () => !isInBackground(page, device);
  const reportState = () => events.emit('appStateChange', { isActive: isActive() });

  /** Reports the back button to the page. If the page has no listener, goes back in the history, like the system. */
  function pressBack(): void {
    if (events.has('backButton')) events.emit('backButton', { canGoBack: page.history.length > 1 });
    else page.history.back();
  }

  if (device.state.background) device.set({ background: false }); // a page that loads was opened by the user
  let wasSentAway = false;
  device.subscribe(({ background }) => {
    if (background === wasSentAway) return;
    wasSentAway = background;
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
    if (!isField && !isCovered() && !page.document.querySelector('dialog[open]')) pressBack();
  });

  const plugin: StandIn = {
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
