import { rememberAirportReturn, returnToHome } from '../page/navigation-memory';
import { sceneToolPanelIds } from '../page/panel-registry';
import { nativeApp } from './native-bridge';

const BACK_LINKS = '.airport-back, .app-airport-entry-back, .app-error a';
const PANEL_CLOSE_BUTTONS = '.panel-heading button[aria-label^="關閉"], button[id^="close-"]';

/** Closes the topmost open dialog, panel or card. Returns false if none is open. */
function closeTopLayer(page: Document = document): boolean {
  const dialog = [...page.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);
  if (dialog) {
    requestClose(dialog);
    return true;
  }
  for (const id of sceneToolPanelIds) {
    const panel = page.getElementById(id);
    if (!panel || panel.hidden) continue;
    const closeButton = panel.querySelector<HTMLElement>(PANEL_CLOSE_BUTTONS);
    if (closeButton) closeButton.click();
    else panel.hidden = true;
    return true;
  }
  const card = page.getElementById('detail');
  if (card && !card.hidden) {
    const closeButton = card.querySelector<HTMLElement>('#close-detail');
    if (closeButton) closeButton.click();
    else card.hidden = true;
    return true;
  }
  // Comes last, because on phones the detail card covers this panel.
  const operations = page.getElementById('operations-toggle');
  if (operations?.getAttribute('aria-expanded') !== 'true') return false;
  operations.click();
  return true;
}

/** Closes the dialog unless a listener prevents its `cancel` event. */
export function requestClose(dialog: HTMLDialogElement & { requestClose?: () => void }): void {
  if (dialog.requestClose) dialog.requestClose();
  else if (dialog.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close();
}

export type BackNavigationOptions = {
  document?: Document;
  events?: EventTarget;
  app?: Pick<typeof nativeApp, 'addListener'>;
  leave?: () => void;
};

/**
 * Makes each press of a back button close the topmost dialog, panel or card, or open the home page if there is none.
 * Resolves when the phone's back button is connected.
 */
export async function installBackNavigation({
  document = globalThis.document,
  events = window,
  app = nativeApp,
  leave = returnToHome,
}: BackNavigationOptions = {}): Promise<void> {
  const goBack = () => {
    if (!closeTopLayer(document)) leave();
  };
  const onClick = (event: Event) => {
    if (!(event.target as Element | null)?.closest?.(BACK_LINKS)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    goBack();
  };
  document.addEventListener('click', onClick, true);
  const registration = app.addListener('backButton', goBack);
  events.addEventListener(
    'pagehide',
    () => {
      document.removeEventListener('click', onClick, true);
      // If the listener could not be added, there is nothing to remove.
      registration.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );
  await registration;
}

/**
 * Makes an airport page's back link remember the airport for the home page's map. Needed until `installBackNavigation`
 * has run.
 */
export function bindAirportBackLink(): void {
  document.querySelector<HTMLElement>('.airport-back')?.addEventListener('click', (event) => {
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
    if (event.defaultPrevented) return;
    rememberAirportReturn(() => window.sessionStorage, document.body.dataset['airport'] ?? '');
  });
}
