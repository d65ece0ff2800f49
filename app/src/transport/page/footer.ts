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

/**
 * While the footer is shown, it contains the main button of `content`. `originalPlace` is a comment node in `content`
 * that marks where to put the button back.
 */
type Footer = { element: HTMLElement; content: Element; mainButton: Element; originalPlace: Comment };

let footer: Footer | undefined;

/** While planned routes are shown, the main button is the one that starts the guidance, not the one that plans. */
const isPlanButtonAboveRoutes = (button: Element): boolean =>
  button.matches('[data-rail-action="plan"]') &&
  button.closest('.app-rail-planner')?.getAttribute('data-rail-view') === 'routes';

const findMainButton = (content: Element): Element | undefined =>
  [...content.querySelectorAll(MAIN_ACTIONS)].find((button) => !isPlanButtonAboveRoutes(button));

/**
 * Moves the main button of `content` to the footer. The button is then outside `content`, so listeners on `content`
 * miss its clicks. `onClick` receives them instead.
 */
export function attachTransportFooter(
  content: Element | null | undefined,
  onClick?: (event: MouseEvent) => void,
): void {
  const sheet = content?.closest('.app-transport-map-sheet');
  if (!content || !sheet) return;
  const hasFooter = footer !== undefined && sheet.contains(footer.element);
  const mainButton = findMainButton(content);
  if (hasFooter || !mainButton) return;

  const originalPlace = document.createComment('transport action');
  mainButton.replaceWith(originalPlace);
  const element = document.createElement('div');
  element.className = 'app-transport-fixed-actions';
  element.append(mainButton);
  if (onClick) element.addEventListener('click', onClick);
  sheet.append(element);
  footer = { element, content, mainButton, originalPlace };
}

/**
 * Returns the footer if `area` contains the content from which its button was taken or, because that content may have
 * been removed from the page, the footer itself.
 */
function findFooter(area: Element): Footer | undefined {
  const isInArea = footer !== undefined && (area.contains(footer.content) || area.contains(footer.element));
  return isInArea ? footer : undefined;
}

/** Moves the main button from the footer back to its original place, and removes the footer. */
export function detachTransportFooter(area: Element): void {
  const attachedFooter = findFooter(area);
  if (!attachedFooter) return;
  const { originalPlace, mainButton } = attachedFooter;
  const isContentUnchanged = originalPlace.parentNode !== null;
  if (isContentUnchanged) originalPlace.replaceWith(mainButton);
  attachedFooter.element.remove();
  footer = undefined;
}

/** Finds a control of `area`, also while it is in the footer. */
export const findTransportControl = (area: Element, selector: string): HTMLElement | null =>
  area.querySelector<HTMLElement>(selector) ?? findFooter(area)?.element.querySelector<HTMLElement>(selector) ?? null;
