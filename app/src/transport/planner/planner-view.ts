import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { elementFromMarkup, writeMarkupIfChanged } from '../page/elements';
import { attachTransportFooter, detachTransportFooter } from '../page/footer';
import { arrange, type StationCard } from './station-card';
import './planner.css';

/** The planner's element: the station card, the departures and the routes. Only what has changed is written. */
export function createPlannerView(card: StationCard, onClick: (event: MouseEvent) => void) {
  const element = elementFromMarkup('<div class="app-rail-planner" data-rail-planner data-rail-view="input"></div>');
  const next = elementFromMarkup(
    '<section class="app-transport-card app-rail-next"><h3>下一班車</h3><p class="app-setting-note"></p><div data-rail-departures></div></section>',
  );
  const results = elementFromMarkup('<div class="app-rail-routes" data-rail-results></div>');
  const board = next.lastElementChild!;
  let resultsShown = ''; // not read back from the page: the footer has taken the start button out
  element.addEventListener('click', onClick);

  function drawResults(markup: string): void {
    if (markup === resultsShown) return;
    resultsShown = markup;
    const focused = document.activeElement as HTMLElement | null;
    const routeOf = () => results.querySelector('.app-route-overview')?.getAttribute('data-route-overview');
    const [route, unfolded] = [routeOf(), [...results.querySelectorAll('details')].map(({ open }) => open)];
    detachTransportFooter(element);
    morphHTML(results, markup);
    if (route === routeOf())
      for (const [index, stops] of results.querySelectorAll('details').entries()) stops.open = unfolded[index] === true;
    attachTransportFooter(element, onClick);
    if (focused?.isConnected && focused !== document.activeElement) focused.focus({ preventScroll: true });
  }

  return {
    element,
    drawResults,
    drawBoard: (markup: string) => writeMarkupIfChanged(board, markup),
    /** Without a caption there is no card of departures. */
    draw(caption: string): void {
      element.classList.add('is-map-first');
      setText(next.querySelector('p'), caption);
      arrange(element, [card.element, caption !== '' && next, results]);
    },
    attachFooter: () => attachTransportFooter(element, onClick),
    detachFooter: () => detachTransportFooter(element),
  };
}
