import { bindEntrySound } from '../../audio/entry-sounds';
import { takeHomeReturn, type ViewBox } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { enlargeBox, readViewBox, zoomBox } from './boxes';
import { findIslandView, rememberIslandView } from './island-view';
import { isPlainClick } from './taps';
import { createMapTransition, type MapPhaseName } from './transition';

export { bindHomeLayout } from './labels';
export { bindMapAirportTaps } from './taps';

/** How near the map comes to an airport that is entered, and how far away it settles from at a plain start. */
const AIRPORT_ZOOM = 0.18;
const SETTLE_ZOOM = 1.22;
const ENTRANCES = '[data-map-airport], [data-home-airport], #enter-airport';
/** Out of reach while the map moves; in the app everything stays operable. */
const HELD_PARTS = '.home-header, .flight-board, .map-hud, .home-footer, .map-clock, .map-airport, .airport-carousel';

export type RegionalMapOptions = {
  document?: Document;
  events?: EventTarget;
  navigate?: (address: string) => void;
  /** For tests: what moves the map. */
  transition?: Partial<Parameters<typeof createMapTransition>[0]>;
};

const pageNavigationType = () =>
  (performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined)?.type;

/** Fits the map to the screen, moves it in from the airport that was left, and follows the links into an airport. */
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
  const { island, picture, extent, dots, size, overview } = view;
  const airports = JSON.parse(document.getElementById('home-airports')!.textContent!) as string[];
  let leaving = false;

  const airportBox = (icao: string, box: ViewBox) => zoomBox(box, AIRPORT_ZOOM, dots.get(icao), extent);

  function onPhase(phase: MapPhaseName): void {
    root.dataset['homeTransition'] = phase;
    if (currentRuntime()?.native) return;
    for (const part of document.querySelectorAll(HELD_PARTS)) part.toggleAttribute('inert', phase !== 'ready');
  }

  const transition = createMapTransition({ picture, overview, onPhase, ...motion });

  /** Where the map stands at rest, and from where it moves there. */
  function moveIn(): void {
    const back = takeHomeReturn(() => sessionStorage, pageNavigationType(), Date.now(), airports);
    const map = size();
    const sameSize = back?.width === map.width && back.height === map.height;
    const rest = (sameSize && back.box) || overview() || readViewBox(picture);
    transition.enter(back ? airportBox(back.airport, rest) : enlargeBox(rest, SETTLE_ZOOM, extent), rest);
  }

  function onClick(event: MouseEvent): void {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>(ENTRANCES);
    if (!link || !isPlainClick(event)) return;
    const address = link.getAttribute('href');
    const target = link.getAttribute('target');
    if (!address || (target && target !== '_self')) return;
    const url = new URL(address, location.href);
    const icao = url.searchParams.get('airport') ?? '';
    if (url.origin !== location.origin || !airports.includes(icao)) return;
    event.preventDefault();
    if (!leaving && !transition.busy) void enter(icao, url.href);
  }

  async function enter(icao: string, address: string): Promise<void> {
    leaving = true;
    const runtime = currentRuntime();
    try {
      if (runtime?.prepareAirport && !(await runtime.prepareAirport(icao))) {
        leaving = false;
        return;
      }
    } catch (cause) {
      console.error('The airport did not open', cause);
      leaving = false;
      return;
    }
    rememberIslandView(document, icao);
    const box = readViewBox(picture);
    transition.leave(box, airportBox(icao, box), () => navigate(runtime?.airportDestination?.(icao) ?? address));
  }

  const sound = bindEntrySound();
  const resized = new ResizeObserver(transition.resize);
  moveIn();
  resized.observe(island);
  document.addEventListener('click', onClick);
  events.addEventListener(
    'pagehide',
    () => {
      transition.stop();
      resized.disconnect();
      sound.dispose();
      document.removeEventListener('click', onClick);
    },
    { once: true },
  );
}
