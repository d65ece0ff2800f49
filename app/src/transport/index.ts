import { createNotice } from '../journeys/notice';
import { currentRuntime } from '../runtime/runtime-object';
import { hasSavedGuidance } from './guidance/session-record';
import { interceptTransportClick } from './page/entry-button';
import type { PageContext } from './page/session';

export type TransportOptions = {
  streetMapTiles?: string | undefined;
  loadPage?: () => Promise<Pick<typeof import('./page/whole-page'), 'bindTransportPageWithAllParts'>>;
};

/**
 * Registers small placeholder functions for the transport page, whose code is large. The first call to one of them
 * loads the page and passes the call on to it. If the user was being guided along a trip when the app was last closed
 * or reloaded, the page is loaded at once.
 */
export async function bindTransport(
  navigation: PageContext['navigation'],
  { streetMapTiles, loadPage = () => import('./page/whole-page') }: TransportOptions = {},
): Promise<void> {
  const runtime = currentRuntime()!;
  const placeholderListeners = new AbortController();
  const { signal } = placeholderListeners;
  let pagePromise: Promise<void> | null = null;
  let waitingButton: HTMLButtonElement | null = null; // was clicked before the page was loaded

  async function loadAndBindPage(): Promise<void> {
    const { bindTransportPageWithAllParts } = await loadPage();
    signal.throwIfAborted();
    bindTransportPageWithAllParts(navigation, { streetMapTiles });
    placeholderListeners.abort();
  }

  async function loadPageAndRun(action?: () => void): Promise<void> {
    try {
      await (pagePromise ??= loadAndBindPage());
    } catch (cause) {
      if (signal.aborted) return; // the app's home page, which contains the transport page, was closed
      pagePromise = null; // so that the next call loads the page again
      console.error('The transport page was not loaded', cause);
      createNotice().show('交通資訊暫時無法開啟，請稍後再試。');
      return;
    }
    action?.();
  }

  runtime.openTransport = (item, options) => void loadPageAndRun(() => runtime.openTransport!(item, options));
  runtime.restoreTransport = (captured) => void loadPageAndRun(() => runtime.restoreTransport!(captured));
  runtime.transportGuidance = {
    summary: null,
    adoptNativeProgress: () => false,
    resume: () => void loadPageAndRun(() => runtime.transportGuidance!.resume()),
    end() {},
  };

  /** Clicks the button again, so that the loaded page handles the click. If the button is gone, opens the page. */
  function repeatClickAfterLoading(button: HTMLButtonElement): void {
    const noFlight = null;
    if (button.isConnected) button.click();
    else runtime.openTransport!(noFlight);
  }

  /**
   * Loads the page, which then handles the click. Further clicks are ignored while the page loads. If the user opens
   * another page during that time, the click is forgotten.
   */
  function onTransportButtonClick(event: MouseEvent): void {
    const button = interceptTransportClick(event);
    if (!button || waitingButton) return;
    waitingButton = button;
    void loadPageAndRun(() => {
      if (waitingButton === button) repeatClickAfterLoading(button);
    }).finally(forgetClick);
  }

  function forgetClick(): void {
    waitingButton = null;
  }

  document.addEventListener('airport-home-page-change', forgetClick, { signal });
  document.addEventListener('click', onTransportButtonClick, { signal, capture: true });
  window.addEventListener('pagehide', () => placeholderListeners.abort(), { signal });

  if (hasSavedGuidance()) await loadPageAndRun();
}
