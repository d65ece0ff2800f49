import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { type BarBackground, nativeApp, setSystemBarStyle } from './native-bridge';

/** Attributes of the root element that `findBarBackgrounds` reads. */
const ROOT_ATTRIBUTES = [
  'class',
  'data-home-page',
  'data-context-page',
  'data-flight-detail',
  'data-map-phase',
  'data-scene-lighting-phase',
  'data-scene-ready',
];

export type BarBackgrounds = { status: BarBackground; navigation: BarBackground };

/** Returns whether the page is dark or light behind each of the two system bars. */
export function findBarBackgrounds(page: Document): BarBackgrounds {
  const root = page.documentElement;
  const loading = page.getElementById('loading');
  if (loading && !loading.hidden && !loading.classList.contains('done')) return { status: 'dark', navigation: 'dark' };
  const pageBackground = root.classList.contains('night') ? 'dark' : 'light';
  const lightingPhase = lightingPhaseBehindStatusBar(page);
  if (!lightingPhase) return { status: pageBackground, navigation: pageBackground };
  return { status: lightingPhase === 'day' ? 'light' : 'dark', navigation: pageBackground };
}

/**
 * Returns the lighting phase, such as "day" or "night", of the map or scene behind the status bar. Undefined if neither
 * is visible.
 */
function lightingPhaseBehindStatusBar({ documentElement: { dataset }, body }: Document): string | undefined {
  const isMapCovered = dataset['contextPage'] !== undefined || dataset['flightDetail'] !== undefined;
  const isMapVisible = dataset['homePage'] === 'map' && !isMapCovered;
  if (isMapVisible) return dataset['mapPhase'];
  const isSceneVisible = body.hasAttribute('data-airport') && dataset['sceneReady'] !== 'error';
  return isSceneVisible ? dataset['sceneLightingPhase'] : undefined;
}

export type SystemBarsOptions = {
  page?: Document;
  events?: EventTarget;
  app?: Pick<typeof nativeApp, 'addListener'>;
  setStyle?: typeof setSystemBarStyle;
};

export function keepSystemBarsReadable({
  page = document,
  events = window,
  app = nativeApp,
  setStyle = setSystemBarStyle,
}: SystemBarsOptions = {}): void {
  let isStopped = false;
  let lastSent = '';
  let pendingUpdate = Promise.resolve();

  /**
   * Sends the backgrounds to the native app if they have changed, or always with `force`. Sends them one after the
   * other, so that the latest ones win.
   */
  function updateBars({ force = false } = {}): void {
    if (isStopped) return;
    const { status, navigation } = findBarBackgrounds(page);
    const key = `${status}:${navigation}`;
    if (!force && key === lastSent) return;
    lastSent = key;
    pendingUpdate = pendingUpdate.then(async () => {
      try {
        if (!isStopped) await setStyle('status', status);
        if (!isStopped) await setStyle('navigation', navigation);
      } catch {
        lastSent = ''; // browsers have no such bars; in the app, the next change tries again
      }
    });
  }
  // The system may reset the bars while the app is in the background.
  const resendBackgrounds = () => {
    if (isPageVisible(page)) updateBars({ force: true });
  };

  const attributeObserver = new MutationObserver(() => updateBars());
  const observers = [attributeObserver];
  attributeObserver.observe(page.documentElement, { attributeFilter: ROOT_ATTRIBUTES });
  const loading = page.getElementById('loading');
  if (loading) {
    attributeObserver.observe(loading, { attributeFilter: ['class', 'hidden'] });
    const removalObserver = new MutationObserver(() => {
      if (loading.isConnected) return;
      removalObserver.disconnect();
      updateBars();
    });
    removalObserver.observe(page.body, { childList: true });
    observers.push(removalObserver);
  }
  const listeners = new AbortController();
  const { signal } = listeners;
  events.addEventListener('airport-scene-ready', () => updateBars(), { signal });
  events.addEventListener('airport-app-launch-finished', resendBackgrounds, { signal });
  onVisibilityChange(resendBackgrounds, signal, page);
  const registration = app.addListener('appStateChange', ({ isActive }) => {
    if (isActive) updateBars({ force: true });
  });
  // Browsers do not have this event. There, the call of onVisibilityChange() above is enough.
  registration.catch(() => undefined);
  events.addEventListener(
    'pagehide',
    () => {
      isStopped = true;
      for (const observer of observers) observer.disconnect();
      listeners.abort();
      registration.then((handle) => handle.remove()).catch(() => undefined);
    },
    { signal },
  );
  updateBars();
}

let hasStarted = false;

/** Keeps the icons of the phone's status bar and navigation bar readable above the page. Further calls do nothing. */
export function syncSystemBars(): void {
  if (hasStarted) return;
  hasStarted = true;
  keepSystemBarsReadable();
}
