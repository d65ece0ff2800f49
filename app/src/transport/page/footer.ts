/**
 * A footer that keeps the sheet's main button visible while the content scrolls. The button is moved from the content
 * to the footer. Call `detachTransportFooter` before the content is redrawn.
 */

const MAIN_ACTIONS = [
  '[data-rail-action="plan"]',
  '[data-rail-action="start"]',
  '[data-rail-action="start-journey"]',
  '[data-transport-action="road-navigate"]',
  '.app-guidance > .app-transport-actions > [data-guidance-action]',
  '.app-guidance > .app-transport-actions > [data-mixed-action="next"]',
].join();

/** `placeholder` marks the place in the content to which the button returns. */
type Footer = { element: HTMLElement; mainButton: Element; placeholder: Comment; owner: Element };

/** The footer of each document. There is at most one. */
const footers = new WeakMap<Document, Footer>();

const isPlanButtonBesideRoutes = (action: Element): boolean =>
  action.matches('[data-rail-action="plan"]') &&
  action.closest('.app-rail-planner')?.getAttribute('data-rail-view') === 'routes';

/**
 * Moves the main button of `body` to the footer. The button is then outside `body`, so listeners on `body` miss its
 * clicks. `onClick` receives them instead.
 */
export function attachTransportFooter(body: Element | null | undefined, onClick?: (event: MouseEvent) => void): void {
  const sheet = body?.closest('.app-transport-map-sheet');
  if (!body || !sheet) return;
  const currentFooter = footers.get(body.ownerDocument);
  const isAlreadyAttached = currentFooter !== undefined && sheet.contains(currentFooter.element);
  if (isAlreadyAttached) return;
  const mainButton = [...body.querySelectorAll(MAIN_ACTIONS)].find((one) => !isPlanButtonBesideRoutes(one));
  if (!mainButton) return;
  const element = document.createElement('div');
  element.className = 'app-transport-fixed-actions';
  const placeholder = document.createComment('transport action');
  mainButton.replaceWith(placeholder);
  element.append(mainButton);
  if (onClick) element.addEventListener('click', onClick);
  sheet.append(element);
  footers.set(body.ownerDocument, { element, mainButton, placeholder, owner: body });
}

function findFooterFor(element: Element): Footer | undefined {
  const footer = footers.get(element.ownerDocument);
  return footer && (element.contains(footer.owner) || element.contains(footer.element)) ? footer : undefined;
}

export function detachTransportFooter(element: Element): void {
  const footer = findFooterFor(element);
  if (!footer) return;
  if (footer.placeholder.parentNode) footer.placeholder.replaceWith(footer.mainButton);
  footer.element.remove();
  footers.delete(element.ownerDocument);
}

/** Finds a control that belongs to the element. Also finds it if it was moved to the footer. */
export const findTransportControl = (element: Element, selector: string): HTMLElement | null =>
  element.querySelector<HTMLElement>(selector) ??
  findFooterFor(element)?.element.querySelector<HTMLElement>(selector) ??
  null;
