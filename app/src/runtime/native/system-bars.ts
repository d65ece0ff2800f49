import { isPageVisible, onVisibilityChange } from '../page/page-visibility';
import { nativeApp, type SystemBarStyle, setSystemBarStyle } from './native-bridge';

/** What the page says about itself on its root element and that decides about the bars. */
const ROOT_STATE = [
  'class',
  'data-home-page',
  'data-context-page',
  'data-flight-detail',
  'data-map-phase',
  'data-scene-lighting-phase',
  'data-scene-ready',
];

export type BarStyles = { status: SystemBarStyle; navigation: SystemBarStyle };

/** The bars' styles that go with what the page draws behind them. */
export function barStyles(page: Document): BarStyles {
  const root = page.documentElement;
  const loading = page.getElementById('loading');
  if (loading && !loading.hidden && !loading.classList.contains('done')) return { status: 'dark', navigation: 'dark' };
  const appearance = root.classList.contains('night') ? 'dark' : 'light';
  const phase = phaseBehindStatusBar(page);
  return { status: phase ? (phase === 'day' ? 'light' : 'dark') : appearance, navigation: appearance };
}

/** The island map and the scene reach up to the top edge; their light counts there. */
function phaseBehindStatusBar({ documentElement: { dataset }, body }: Document): string | undefined {
  const { homePage, contextPage, flightDetail, mapPhase, sceneReady, sceneLightingPhase } = dataset;
  if (homePage === 'map' && contextPage === undefined && flightDetail === undefined) return mapPhase;
  return body.hasAttribute('data-airport') && sceneReady !== 'error' ? sceneLightingPhase : undefined;
}

export type SystemBarsOptions = {
  page?: Document;
  events?: EventTarget;
  app?: Pick<typeof nativeApp, 'addListener'>;
  setStyle?: typeof setSystemBarStyle;
};

export function followPageWithSystemBars({
  page = document,
  events = window,
  app = nativeApp,
  setStyle = setSystemBarStyle,
}: SystemBarsOptions = {}): void {
  let stopped = false;
  let sent = '';
  let sending = Promise.resolve();

  /** Each sending waits for the one before, so that no older style lands after a newer one. */
  function evaluate({ forced = false } = {}): void {
    if (stopped) return;
    const { status, navigation } = barStyles(page);
    const key = `${status}:${navigation}`;
    if (!forced && key === sent) return;
    sent = key;
    sending = sending.then(async () => {
      try {
        if (!stopped) await setStyle('status', status);
        if (!stopped) await setStyle('navigation', navigation);
      } catch {
        sent = ''; // a browser has no such bars; in the app the next change tries again
      }
    });
  }
  // The native side may have reset the bars while the app was away.
  const sendAgain = () => {
    if (isPageVisible(page)) evaluate({ forced: true });
  };

  const observers = [new MutationObserver(() => evaluate())];
  const [onState] = observers as [MutationObserver];
  onState.observe(page.documentElement, { attributeFilter: ROOT_STATE });
  const loading = page.getElementById('loading');
  if (loading) {
    onState.observe(loading, { attributeFilter: ['class', 'hidden'] });
    const onRemoval = new MutationObserver(() => {
      if (loading.isConnected) return;
      onRemoval.disconnect();
      evaluate();
    });
    onRemoval.observe(page.body, { childList: true });
    observers.push(onRemoval);
  }
  const listeners = new AbortController();
  const { signal } = listeners;
  events.addEventListener('airport-scene-ready', () => evaluate(), { signal });
  events.addEventListener('airport-app-launch-finished', sendAgain, { signal });
  onVisibilityChange(sendAgain, signal, page);
  const registration = app.addListener('appStateChange', ({ isActive }) => {
    if (isActive) evaluate({ forced: true });
  });
  registration.catch(() => undefined); // a browser tells of its return by the page's visibility alone
  events.addEventListener(
    'pagehide',
    () => {
      stopped = true;
      for (const observer of observers) observer.disconnect();
      listeners.abort();
      registration.then((handle) => handle.remove()).catch(() => undefined);
    },
    { signal },
  );
  evaluate();
}

let following = false;

/** Keeps the phone's status bar and navigation bar readable on what the page draws behind them. */
export function syncSystemBars(): void {
  if (following) return;
  following = true;
  followPageWithSystemBars();
}
