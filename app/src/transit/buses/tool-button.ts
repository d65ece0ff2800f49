/*
 * Creates the toolbar button for a bus panel and leaves the click handler to the caller.
 */
import { ctaIcon } from '../../runtime/page/page-utilities';

/** Adds the bus button to the toolbar, after the flights button. */
export function addBusButton(tools: HTMLElement | null, name: string, panelId: string): HTMLButtonElement {
  const button = document.createElement('button');
  const flights = tools?.querySelector('#flights-button');
  Object.assign(button, { id: 'bus-button', type: 'button', title: name, className: flights?.className ?? '' });
  button.setAttribute('aria-label', name);
  button.setAttribute('aria-controls', panelId);
  button.innerHTML = ctaIcon('bus');
  // Without a toolbar or flights button, the new button is still returned but is not part of the
  // page.
  flights?.after(button);
  return button;
}
