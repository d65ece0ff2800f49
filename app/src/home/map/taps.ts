import { openAirportScene } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { rememberIslandView } from './island-view';
import { openUpcomingAirportsDialog } from './upcoming-dialog';

const MAP_AIRPORTS = '[data-map-airport], [data-upcoming-airport]';
const DOTS = '.airport-dot, .upcoming-dot';
/** Names of airports. A tap on a name selects its airport, even if the dot of another one is nearer. */
const AIRPORT_NAMES = '.airport-label, .airport-label-bg, .upcoming-label';
/** The tag of the marker that `createCardMarker` places at the current card's airport. It shows the airport's name. */
const CURRENT_AIRPORT_TAG = '#airport-map-tag';
const TAP_TARGET_PX = 44;

export type MapAirportTaps = {
  /** Codes of the airports with a 3D page. */
  airports: readonly string[];
  /** Resolves with true if the airport's page may be opened. */
  prepare: (icao: string) => Promise<boolean>;
  document?: Document;
  events?: EventTarget;
  openScene?: (icao: string) => void;
};

/** Whether an event is a left click or a tap, without modifier keys, that no other listener has handled. */
export const isPlainClick = (event: MouseEvent): boolean =>
  !event.defaultPrevented && event.button === 0 && !(event.ctrlKey || event.metaKey || event.shiftKey || event.altKey);

/** Handles taps on the map's airports and on their cards: opens the airport, or the list of upcoming airports. */
export function bindMapAirportTaps({
  airports,
  prepare,
  document = globalThis.document,
  events = window,
  openScene = openAirportScene,
}: MapAirportTaps): void {
  const root = document.documentElement;
  const mapAirports = [...document.querySelectorAll<SVGElement>(`#island-picture :is(${MAP_AIRPORTS})`)];
  let isEntering = false;

  for (const mapAirport of mapAirports) {
    addTapTarget(mapAirport);
    if (mapAirport.dataset['upcomingAirport'] === undefined) continue;
    mapAirport.setAttribute('role', 'button');
    mapAirport.setAttribute('tabindex', '0');
    mapAirport.setAttribute('aria-haspopup', 'dialog');
  }

  function onClick(event: MouseEvent): void {
    if (!isPlainClick(event) || root.dataset['homePage'] !== 'map' || !(event.target instanceof Element)) return;
    if (root.dataset['contextPage']) return; // the page that covers the map handles the taps on its links to airports
    const airport = findTappedAirport(event, event.target);
    if (!airport) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (isEntering) return;
    const { upcomingAirport, mapAirport, homeAirport } = airport.dataset;
    const icao = mapAirport ?? homeAirport ?? '';
    if (upcomingAirport !== undefined) openUpcomingAirportsDialog(document);
    else if (airports.includes(icao)) void enterAirport(icao);
  }

  /** Returns the airport on the map, or the link to an airport, that the user has tapped or activated by keyboard. */
  function findTappedAirport(event: MouseEvent, target: Element): HTMLElement | SVGElement | null {
    if (target.closest(CURRENT_AIRPORT_TAG))
      return mapAirports.find((mapAirport) => mapAirport.classList.contains('is-card-current')) ?? null;
    const isByPointer = event.detail > 0;
    if (isByPointer && target.closest(MAP_AIRPORTS)) return findAirportAt(event);
    return target.closest<HTMLElement | SVGElement>(`${MAP_AIRPORTS}, [data-home-airport]`);
  }

  /**
   * Returns the airport whose name is at the point, even below another airport's tap target, or else the nearest one.
   */
  function findAirportAt({ clientX, clientY }: MouseEvent): SVGElement {
    for (const element of document.elementsFromPoint(clientX, clientY)) {
      const labelledAirport = element.closest(AIRPORT_NAMES)?.closest<SVGElement>(MAP_AIRPORTS);
      if (labelledAirport) return labelledAirport;
    }
    const distance = (mapAirport: SVGElement) => {
      const dot = mapAirport.querySelector(DOTS)!.getBoundingClientRect();
      return Math.hypot(dot.x + dot.width / 2 - clientX, dot.y + dot.height / 2 - clientY);
    };
    return mapAirports.reduce((nearest, mapAirport) =>
      distance(mapAirport) < distance(nearest) ? mapAirport : nearest,
    );
  }

  async function enterAirport(icao: string): Promise<void> {
    isEntering = true;
    try {
      const isReady = await prepare(icao);
      const isMapStillOpen = root.dataset['homePage'] === 'map';
      if (!isReady || !isMapStillOpen) return;
      rememberIslandView(document, icao);
      currentRuntime()
        ?.recordRecentAirport?.(icao)
        .catch((cause) => console.warn('The recent airport could not be stored', cause));
      root.dataset['homeTransition'] = 'leaving';
      openScene(icao);
    } catch (cause) {
      console.error('The airport could not be opened', cause);
    } finally {
      isEntering = false;
    }
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    if (!(event.target instanceof Element) || !event.target.closest('[data-upcoming-airport]')) return;
    event.preventDefault();
    openUpcomingAirportsDialog(document);
  }

  document.addEventListener('click', onClick);
  document.addEventListener('keydown', onKeyDown);
  events.addEventListener(
    'pagehide',
    () => {
      document.removeEventListener('click', onClick);
      document.removeEventListener('keydown', onKeyDown);
    },
    { once: true },
  );
}

/**
 * Adds a transparent circle around the dot, because the dot is smaller than a fingertip. The circle keeps its size on
 * the screen.
 */
function addTapTarget(mapAirport: SVGElement): void {
  const dot = mapAirport.querySelector(DOTS);
  if (!dot) return;
  const target = mapAirport.ownerDocument.createElementNS('http://www.w3.org/2000/svg', 'circle');
  const attributes = {
    class: 'airport-tap-target',
    cx: dot.getAttribute('cx')!,
    cy: dot.getAttribute('cy')!,
    r: '1',
    fill: 'transparent',
    stroke: 'transparent',
    'stroke-width': String(TAP_TARGET_PX),
    'vector-effect': 'non-scaling-stroke',
    'pointer-events': 'all',
    'aria-hidden': 'true',
  };
  for (const [name, value] of Object.entries(attributes)) target.setAttribute(name, value);
  mapAirport.prepend(target);
}
