import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { elementFromMarkup, writeMarkupIfChanged } from '../page/elements';
import { attachTransportFooter, detachTransportFooter } from '../page/footer';
import { type StationCard, setChildren } from './station-card';
import './planner.css';

/**
 * Creates the planner's element. It contains the fields for the stations, the next departures and the planned routes.
 */
export function createPlannerView(card: StationCard, onClick: (event: MouseEvent) => void) {
  const element = elementFromMarkup('<div class="app-rail-planner" data-rail-planner data-rail-view="input"></div>');
  const departuresCard = elementFromMarkup(
    '<section class="app-transport-card app-rail-next"><h3>下一班車</h3><p class="app-setting-note"></p><div data-rail-departures></div></section>',
  );
  const results = elementFromMarkup('<div class="app-rail-routes" data-rail-results></div>');
  const departuresElement = departuresCard.lastElementChild!;
  // The last markup that was drawn. It can't be read from the page, because the start button was moved to the footer.
  let lastResultsMarkup = '';
  element.addEventListener('click', onClick);

  /** Draws the planned routes. The lists that the user has opened stay open, as long as the same route is shown. */
  function redrawResults(markup: string): void {
    const getShownRoute = () => results.querySelector('.app-route-overview')?.getAttribute('data-route-overview');
    const previousRoute = getShownRoute();
    const wereDetailsOpen = [...results.querySelectorAll('details')].map(({ open }) => open);
    morphHTML(results, markup);
    if (getShownRoute() !== previousRoute) return;
    for (const [index, details] of results.querySelectorAll('details').entries())
      details.open = wereDetailsOpen[index] === true;
  }

  function drawResultsIfChanged(markup: string): void {
    if (markup === lastResultsMarkup) return;
    lastResultsMarkup = markup;
    const focused = document.activeElement as HTMLElement | null;
    detachTransportFooter(element); // moves the start button back to the results, so that it is redrawn with them
    redrawResults(markup);
    attachTransportFooter(element, onClick);
    const hasLostFocus = focused?.isConnected && focused !== document.activeElement;
    if (hasLostFocus) focused.focus({ preventScroll: true });
  }

  return {
    element,
    drawResults: drawResultsIfChanged,
    drawBoard: (markup: string) => writeMarkupIfChanged(departuresElement, markup),
    /** Draws the planner. `departuresCaption` is the text above the departures. If it is null, they are hidden. */
    draw(departuresCaption: string | null): void {
      element.classList.add('is-map-first');
      setText(departuresCard.querySelector('p'), departuresCaption ?? '');
      setChildren(element, [card.element, departuresCaption !== null && departuresCard, results]);
    },
    moveMainButtonToFooter: () => attachTransportFooter(element, onClick),
    moveMainButtonBack: () => detachTransportFooter(element),
  };
}
