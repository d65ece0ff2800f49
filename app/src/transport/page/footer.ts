/** The sheet's main button is moved into a footer that stays in sight, and put back before its place is redrawn. */

const MAIN_ACTIONS = [
  '[data-rail-action="plan"]',
  '[data-rail-action="start"]',
  '[data-rail-action="start-journey"]',
  '[data-transport-action="road-navigate"]',
  '.app-guidance > .app-transport-actions > [data-guidance-action]',
  '.app-guidance > .app-transport-actions > [data-mixed-action="next"]',
].join();

type Footer = { element: HTMLElement; action: Element; marker: Comment; owner: Element };

/** A page has one sheet, and the sheet one footer. */
const footers = new WeakMap<Document, Footer>();

const isPlanBesideRoutes = (action: Element): boolean =>
  action.matches('[data-rail-action="plan"]') &&
  action.closest('.app-rail-planner')?.getAttribute('data-rail-view') === 'routes';

/** `onClick` is for an owner that listens on its own element, which the button leaves. */
export function attachTransportFooter(body: Element | null | undefined, onClick?: (event: MouseEvent) => void): void {
  const sheet = body?.closest('.app-transport-map-sheet');
  if (!body || !sheet || sheet.contains(footers.get(body.ownerDocument)?.element ?? null)) return;
  const action = [...body.querySelectorAll(MAIN_ACTIONS)].find((one) => !isPlanBesideRoutes(one));
  if (!action) return;
  const element = document.createElement('div');
  element.className = 'app-transport-fixed-actions';
  const marker = document.createComment('transport action');
  action.replaceWith(marker);
  element.append(action);
  if (onClick) element.addEventListener('click', onClick);
  sheet.append(element);
  footers.set(body.ownerDocument, { element, action, marker, owner: body });
}

function footerOf(element: Element): Footer | undefined {
  const footer = footers.get(element.ownerDocument);
  return footer && (element.contains(footer.owner) || element.contains(footer.element)) ? footer : undefined;
}

export function detachTransportFooter(element: Element): void {
  const footer = footerOf(element);
  if (!footer) return;
  if (footer.marker.parentNode) footer.marker.replaceWith(footer.action);
  footer.element.remove();
  footers.delete(element.ownerDocument);
}

/** A control of the element, also while it stands in the footer. */
export const findTransportControl = (element: Element, selector: string): HTMLElement | null =>
  element.querySelector<HTMLElement>(selector) ??
  footerOf(element)?.element.querySelector<HTMLElement>(selector) ??
  null;
