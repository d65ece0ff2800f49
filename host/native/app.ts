import { type Device, isInBackground } from './device';
import { createPluginEvents, type StandIn } from './stand-in';

/** App state, the back button and the app's own version. */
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

  /** Without a listener the button does what the system does by itself: it goes back in the history. */
  function pressBack(): void {
    if (events.has('backButton')) events.emit('backButton', { canGoBack: page.history.length > 1 });
    else page.history.back();
  }

  if (device.state.background) device.set({ background: false }); // a page that loads has been opened
  let wasSentAway = false;
  device.subscribe(({ background }) => {
    if (background === wasSentAway) return;
    wasSentAway = background;
    reportState();
  });
  page.document.addEventListener('visibilitychange', reportState);
  // Coming back to the window counts as coming back to the app. Leaving it does not pause the app: on a desktop
  // a window stays in view while another one has the focus.
  page.addEventListener('focus', reportState);
  page.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
    // the browser itself sends Escape to an open dialog, and a field uses it to drop what was typed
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
