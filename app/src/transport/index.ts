import { createNotice } from '../journeys/notice';
import { currentRuntime } from '../runtime/runtime-object';
import { hasKeptGuidance } from './guidance/kept-record';
import { takeEntryClick } from './page/entry-button';
import type { PageContext } from './page/session';

export type TransportOptions = {
  streetMapTiles?: string | undefined;
  loadPage?: () => Promise<Pick<typeof import('./page/whole-page'), 'bindWholeTransportPage'>>;
};

/**
 * Stands for the guide to and from the airports until somebody needs it, for its code is a quarter of the home page's.
 * Once loaded, the page puts its own operations in place of these. A guidance that a reload interrupted needs it at once.
 */
export async function bindTransport(
  navigation: PageContext['navigation'],
  { streetMapTiles, loadPage = () => import('./page/whole-page') }: TransportOptions = {},
): Promise<void> {
  const runtime = currentRuntime()!;
  const listeners = new AbortController();
  const { signal } = listeners;
  let loading: Promise<void> | null = null;
  let tapped: HTMLButtonElement | null = null; // and waits for the page

  async function load(): Promise<void> {
    const { bindWholeTransportPage } = await loadPage();
    signal.throwIfAborted();
    bindWholeTransportPage(navigation, { streetMapTiles });
    listeners.abort();
  }

  async function withPage(use?: () => void): Promise<void> {
    try {
      await (loading ??= load());
    } catch (cause) {
      if (signal.aborted) return; // the home page was left
      loading = null; // the next wish tries again
      console.error('The transport page was not loaded', cause);
      createNotice().show('交通資訊暫時無法開啟，請稍後再試。');
      return;
    }
    use?.();
  }

  runtime.openTransport = (item, options) => void withPage(() => runtime.openTransport!(item, options));
  runtime.restoreTransport = (captured) => void withPage(() => runtime.restoreTransport!(captured));
  runtime.transportGuidance = {
    summary: null,
    adoptNativeProgress: () => false,
    resume: () => void withPage(() => runtime.transportGuidance!.resume()),
    end() {},
  };

  /**
   * Of several taps only the first is repeated: after it, the page that was tapped is no longer there. Whoever has gone
   * elsewhere meanwhile stays there.
   */
  function onEntryClick(event: MouseEvent): void {
    const button = takeEntryClick(event);
    if (!button || tapped) return;
    tapped = button;
    void withPage(() => {
      if (tapped !== button) return;
      if (button.isConnected) button.click();
      else runtime.openTransport!(null);
    }).finally(forgetTap);
  }
  function forgetTap(): void {
    tapped = null;
  }
  document.addEventListener('airport-home-page-change', forgetTap, { signal });
  document.addEventListener('click', onEntryClick, { signal, capture: true });
  window.addEventListener('pagehide', () => listeners.abort(), { signal });

  if (hasKeptGuidance()) await withPage();
}
