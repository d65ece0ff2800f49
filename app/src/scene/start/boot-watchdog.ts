import { showErrorPanel } from './error-panel';

const DEADLINE_MS = { online: 45_000, offline: 20_000 };
const NOT_DOWNLOADED = '此機場的必要程式尚未下載，請連線後重試。';

export type WatchdogOptions = {
  document?: Document;
  events?: EventTarget;
  isOffline?: () => boolean;
  reload?: () => void;
};

/**
 * Shows an error message if the page's modules do not start in time. Runs as a script of its own, so that it works even
 * if no module can be loaded.
 */
export function installBootWatchdog({
  document = globalThis.document,
  events = window,
  isOffline = () => navigator.onLine === false,
  reload = () => location.reload(),
}: WatchdogOptions = {}): void {
  const screen = document.getElementById('loading');
  if (!screen) return;
  const state = document.body.dataset;
  state['sceneLoadState'] = 'loading';
  state['sceneLoadPhase'] = 'data';

  const isBooted = () => 'booted' in screen.dataset;

  function fail(onlineMessage: string): void {
    if (state['sceneLoadState'] === 'ready') return;
    const offline = isOffline();
    const message = offline ? NOT_DOWNLOADED : onlineMessage;
    showErrorPanel(message, document);
    const detail = { state: 'error', phase: 'data', message, offline };
    events.dispatchEvent(new CustomEvent('airport-scene-load', { detail }));
  }

  const deadline = setTimeout(
    () => {
      if (!isBooted()) fail('場景程式載入逾時，請檢查連線後重試。');
    },
    isOffline() ? DEADLINE_MS.offline : DEADLINE_MS.online,
  );

  // Listens in the capture phase, because the load errors of scripts do not bubble.
  events.addEventListener(
    'error',
    ({ target }) => {
      if ((target as Partial<Element> | null)?.id !== 'scene-entry') return;
      clearTimeout(deadline);
      fail('場景程式無法載入，請重新載入。');
    },
    true,
  );
  events.addEventListener('airport-scene-load', (event) => {
    const { state: reported } = (event as CustomEvent<{ state?: string }>).detail ?? {};
    if (isBooted() || reported === 'error' || reported === 'ready') clearTimeout(deadline);
  });
  document.getElementById('scene-error-retry')?.addEventListener('click', reload);
}
