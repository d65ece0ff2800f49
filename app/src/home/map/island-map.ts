import { bindEntrySound } from '../../audio/entry-sounds';
import { takeHomeReturn, type ViewBox } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { enlargeBox, readViewBox, zoomBox } from './boxes';
import { createIslandView, rememberIslandView } from './island-view';
import { isPlainClick } from './taps';
import { createMapTransition, type TransitionPhase } from './transition';

export { bindHomeLayout } from './labels';
export { bindMapAirportTaps } from './taps';

/** When the user opens an airport, the map zooms in until it shows this share of its former width and height. */
const AIRPORT_ZOOM = 0.18;
/** The start animation begins with a view that is larger than the overview by this factor, and zooms in to it. */
const START_ZOOM = 1.22;
const AIRPORT_LINKS = '[data-map-airport], [data-home-airport], #enter-airport';
/** Parts of the page that are inert during the map's zoom animation. In the native app they stay usable. */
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
  const view = createIslandView(document);
  clearTimeout(globalThis.homeTransitionFallback);
  if (!view) {
    root.dataset['homeTransition'] = 'ready';
    return;
  }
  const { island, picture, extent, dots, mapSize, calculateOverviewBox } = view;
  const airports = JSON.parse(document.getElementById('home-airports')!.textContent!) as string[];
  let isEntering = false;

  const airportBox = (icao: string, box: ViewBox) => zoomBox(box, AIRPORT_ZOOM, dots.get(icao), extent);

  function applyPhase(phase: TransitionPhase): void {
    root.dataset['homeTransition'] = phase;
    if (currentRuntime()?.native) return;
    for (const part of document.querySelectorAll(INERT_PARTS)) part.toggleAttribute('inert', phase !== 'ready');
  }

  const transition = createMapTransition({ picture, calculateOverviewBox, onPhase: applyPhase, ...motion });

  /** Zooms out to the overview from the airport that the user has left, or else zooms in slightly. */
  function playEntrance(): void {
    // What rememberIslandView() has stored, if the user comes back from an airport.
    const previousView = takeHomeReturn(() => sessionStorage, pageNavigationType(), Date.now(), airports);
    const map = mapSize();
    const isSameMapSize = previousView?.width === map.width && previousView.height === map.height;
    const previousBox = isSameMapSize ? previousView.box : null;
    const finalBox = previousBox ?? calculateOverviewBox() ?? readViewBox(picture);
    const startBox = previousView
      ? airportBox(previousView.airport, finalBox)
      : enlargeBox(finalBox, START_ZOOM, extent);
    transition.playEntrance(startBox, finalBox);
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

  /** Installs the airport's package if necessary. Resolves with false if the airport cannot be opened. */
  async function prepareAirport(icao: string): Promise<boolean> {
    const runtime = currentRuntime();
    if (!runtime?.prepareAirport) return true; // outside the app, no package is needed
    try {
      return await runtime.prepareAirport(icao);
    } catch (cause) {
      console.error('The airport could not be opened', cause);
      return false;
    }
  }

  async function enterAirport(icao: string, linkUrl: string): Promise<void> {
    isEntering = true;
    if (!(await prepareAirport(icao))) {
      isEntering = false;
      return;
    }
    rememberIslandView(document, icao);
    const box = readViewBox(picture);
    transition.playExit(box, airportBox(icao, box), () =>
      navigate(currentRuntime()?.airportDestination?.(icao) ?? linkUrl),
    );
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
