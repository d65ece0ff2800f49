import { createDoubleTapCheck } from '../../runtime/page/double-tap';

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
 * The footer contains the main button of `content`. `placeholder` is a comment node in `content` that marks where to
 * put the button back.
 */
type Footer = { element: HTMLElement; content: Element; mainButton: Element; placeholder: Comment };

let footer: Footer | undefined;

const isSecondTap = createDoubleTapCheck();

/** After a tap, the button of the next step takes the place of the pressed one. A second tap must not press it. */
function ignoreSecondTap(event: MouseEvent): void {
  if (isSecondTap(event)) event.stopPropagation();
}

/** Whether this is the plan button while routes are shown. The main button is then the one that starts the guidance. */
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

  const placeholder = document.createComment('transport action');
  mainButton.replaceWith(placeholder);
  const element = document.createElement('div');
  element.className = 'app-transport-fixed-actions';
  element.append(mainButton);
  element.addEventListener('click', ignoreSecondTap, { capture: true });
  if (onClick) element.addEventListener('click', onClick);
  sheet.append(element);
  footer = { element, content, mainButton, placeholder };
}

/**
 * Returns the footer if its button was taken from content in `area`, or if the footer itself is in `area`. The second
 * check is needed after that content was removed from the page.
 */
function findFooter(area: Element): Footer | undefined {
  const isInArea = footer !== undefined && (area.contains(footer.content) || area.contains(footer.element));
  return isInArea ? footer : undefined;
}

/** Moves the main button from the footer back to its original place, and removes the footer. */
export function detachTransportFooter(area: Element): void {
  const attachedFooter = findFooter(area);
  if (!attachedFooter) return;
  const { placeholder, mainButton } = attachedFooter;
  const isPlaceholderStillInContent = placeholder.parentNode !== null;
  if (isPlaceholderStillInContent) placeholder.replaceWith(mainButton);
  attachedFooter.element.remove();
  footer = undefined;
}

/** Finds a control of `area`. Also searches the footer, because the main button of `area` may have been moved there. */
export const findTransportControl = (area: Element, selector: string): HTMLElement | null =>
  area.querySelector<HTMLElement>(selector) ?? findFooter(area)?.element.querySelector<HTMLElement>(selector) ?? null;
