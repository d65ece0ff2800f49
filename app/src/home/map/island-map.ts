import { bindEntrySound } from '../../audio/entry-sounds';
import { takeHomeReturn, type ViewBox } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { enlargeBox, readViewBox, zoomBox } from './boxes';
import { findIslandView, rememberIslandView } from './island-view';
import { isPlainClick } from './taps';
import { createMapTransition, type TransitionPhase } from './transition';

export { bindHomeLayout } from './labels';
export { bindMapAirportTaps } from './taps';

/** Size of the box around an opened airport, relative to the visible part of the map. */
const AIRPORT_ZOOM = 0.18;
/** Size of the first box of the start animation, relative to the map at rest. */
const START_ZOOM = 1.22;
const AIRPORT_LINKS = '[data-map-airport], [data-home-airport], #enter-airport';
/** Parts of the page that are inert while the map moves, except in the app. */
const INERT_PARTS = '.home-header, .flight-board, .map-hud, .home-footer, .map-clock, .map-airport, .airport-carousel';

export type RegionalMapOptions = {
  document?: Document;
  events?: EventTarget;
  navigate?: (address: string) => void;
  /** Overrides for tests. */
  transition?: Partial<Parameters<typeof createMapTransition>[0]>;
};

const pageNavigationType = () =>
  (performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined)?.type;

/**
 * Fits the map to the screen, zooms out from the airport that the user has left, and zooms into an airport whose link
 * is clicked.
 */
export function bindRegionalMap({
  document = globalThis.document,
  events = window,
  navigate = (address) => location.assign(address),
  transition: motion,
}: RegionalMapOptions = {}): void {
  const root = document.documentElement;
  const view = findIslandView(document);
  clearTimeout(globalThis.homeTransitionFallback);
  if (!view) {
    root.dataset['homeTransition'] = 'ready';
    return;
  }
  const { island, picture, extent, dots, mapSize, overview } = view;
  const airports = JSON.parse(document.getElementById('home-airports')!.textContent!) as string[];
  let isEntering = false;

  const airportBox = (icao: string, box: ViewBox) => zoomBox(box, AIRPORT_ZOOM, dots.get(icao), extent);

  function applyPhase(phase: TransitionPhase): void {
    root.dataset['homeTransition'] = phase;
    if (currentRuntime()?.native) return;
    for (const part of document.querySelectorAll(INERT_PARTS)) part.toggleAttribute('inert', phase !== 'ready');
  }

  const transition = createMapTransition({ picture, overview, onPhase: applyPhase, ...motion });

  /**
   * Moves the map to its position at rest, either from the airport that the user has left or from slightly farther
   * away.
   */
  function playEntrance(): void {
    const homeReturn = takeHomeReturn(() => sessionStorage, pageNavigationType(), Date.now(), airports);
    const map = mapSize();
    const isSameSize = homeReturn?.width === map.width && homeReturn.height === map.height;
    const restBox = (isSameSize && homeReturn.box) || overview() || readViewBox(picture);
    transition.playEntrance(
      homeReturn ? airportBox(homeReturn.airport, restBox) : enlargeBox(restBox, START_ZOOM, extent),
      restBox,
    );
  }

  function onClick(event: MouseEvent): void {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>(AIRPORT_LINKS);
    if (!link || !isPlainClick(event)) return;
    const address = link.getAttribute('href');
    const target = link.getAttribute('target');
    if (!address || (target && target !== '_self')) return;
    const url = new URL(address, location.href);
    const icao = url.searchParams.get('airport') ?? '';
    if (url.origin !== location.origin || !airports.includes(icao)) return;
    event.preventDefault();
    if (!isEntering && !transition.isRunning) void enterAirport(icao, url.href);
  }

  async function enterAirport(icao: string, address: string): Promise<void> {
    isEntering = true;
    const runtime = currentRuntime();
    try {
      if (runtime?.prepareAirport && !(await runtime.prepareAirport(icao))) {
        isEntering = false;
        return;
      }
    } catch (cause) {
      console.error('The airport could not be opened', cause);
      isEntering = false;
      return;
    }
    rememberIslandView(document, icao);
    const box = readViewBox(picture);
    transition.playExit(box, airportBox(icao, box), () => navigate(runtime?.airportDestination?.(icao) ?? address));
  }

  const entrySound = bindEntrySound();
  const sizeObserver = new ResizeObserver(transition.resize);
  playEntrance();
  sizeObserver.observe(island);
  document.addEventListener('click', onClick);
  events.addEventListener(
    'pagehide',
    () => {
      transition.stop();
      sizeObserver.disconnect();
      entrySound.dispose();
      document.removeEventListener('click', onClick);
    },
    { once: true },
  );
}
