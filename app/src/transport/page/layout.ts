import { disruptionNote } from '../../journeys/setting-out';
import { morphHTML } from '../../runtime/page/morph-html';
import { findGuideAirport, findGuideMethod } from '../guide/access-guide';
import { createBottomSheet, PEEK_PX, type SheetSnap } from './bottom-sheet';
import { elementFromMarkup, type PageElements, setHidden } from './elements';
import { airportTabsMarkup, methodTabsMarkup, selectedFlightMarkup } from './layout-markup';
import { resolvePlanningTime, type TimeChange } from './planning-time';
import { hasAirportTabs, mustChooseFlight, type TransportState } from './state';
import { createTimeControls } from './time-controls';
import './page.css';

const HANDLE_PX = 28;
const PINNED_MARGIN_PX = 24;
const MAP_HEADING_SELECTOR = '.app-transport-map-heading, .app-transport-map-source';

export type LayoutOptions = PageElements & {
  onAirport(icao: string): void;
  onAllAirports(): void;
  onTime(kind: TimeChange, value: string): void;
};

export type LayoutView = {
  allowedAirports: readonly string[];
  guidanceVisible: boolean;
  routePreviewVisible: boolean;
  guidancePhase: string | undefined;
  terminalSummary: string;
};

/** What the sheet shows: the fields for the trip, the planned routes, or the guidance on the way. */
export type SheetContent = 'inputs' | 'routes' | 'guidance';

function sheetContentOf({ guidanceVisible, routePreviewVisible }: LayoutView): SheetContent {
  if (guidanceVisible) return 'guidance';
  return routePreviewVisible ? 'routes' : 'inputs';
}

const setVisible = (element: HTMLElement, visible: boolean): void => setHidden(element, !visible);

export type TransportLayout = ReturnType<typeof createTransportLayout>;

/**
 * Arranges the page: a map, and a sheet in front of it. Shows only those parts of the sheet that are needed at the
 * moment.
 */
export function createTransportLayout(options: LayoutOptions) {
  const { page, controls, selectionCard, body, summary, onAirport, onAllAirports, onTime } = options;
  const content = body.parentElement!;
  const inputTabs = page.querySelector<HTMLElement>('.app-transport-input-tabs');
  const flightPanel = page.querySelector('#app-transport-flight-input');
  const map = elementFromMarkup('<section aria-label="交通路線地圖"></section>');
  const sheet = elementFromMarkup('<section class="app-transport-map-sheet" aria-label="路線規劃與引導"></section>');
  const handle = elementFromMarkup(
    '<button type="button" class="app-transport-sheet-handle"><span class="app-transport-sheet-grabber" aria-hidden="true"></span></button>',
  );
  const pinnedHeader = elementFromMarkup('<div class="app-transport-sheet-pinned"></div>');
  const scroll = elementFromMarkup('<div class="app-transport-sheet-scroll"></div>');
  const airportTabs = elementFromMarkup(
    '<div class="app-transport-airport-tabs" role="tablist" aria-label="選擇機場"></div>',
  );
  const methodTabs = elementFromMarkup(
    '<div class="app-transport-method-tabs" role="group" aria-label="交通方式"></div>',
  );
  const timeControls = createTimeControls(onTime);
  let lastDrawn: { state: TransportState; terminalSummary: string } | undefined;
  let lastViewKey = '';

  page.classList.add('app-transport-map-first', 'app-transport-drawer-page');
  body.classList.add('app-transport-map-sheet-body');
  selectionCard.prepend(airportTabs);
  if (inputTabs) pinnedHeader.append(inputTabs);
  const { terminalStatus, carParkLabel, error, status } = options;
  const sheetParts = [
    selectionCard,
    summary,
    terminalStatus,
    flightPanel,
    controls,
    timeControls.element,
    methodTabs,
    carParkLabel,
    error,
    status,
    body,
  ];
  scroll.append(...sheetParts.filter((part) => part !== null));
  sheet.append(handle, pinnedHeader, scroll);
  content.append(map, sheet);

  /** Returns how many pixels at the top of the map are covered by texts. The map shows its route below them. */
  function measureMapHeading(): number {
    const headings = [...map.querySelectorAll<HTMLElement>(MAP_HEADING_SELECTOR)];
    return Math.max(0, ...headings.map(({ offsetTop, offsetHeight }) => offsetTop + offsetHeight));
  }

  function onSnap(snap: SheetSnap): void {
    const isMapCovered = snap === 'expanded';
    page.dataset.transportSheet = snap;
    map.inert = isMapCovered;
    map.setAttribute('aria-hidden', String(isMapCovered));
    content.style.setProperty('--transport-top-height', `${measureMapHeading()}px`);
    document.dispatchEvent(new Event('airport-transport-sheet-change'));
  }

  const getPeekHeight = () => Math.max(PEEK_PX, HANDLE_PX + pinnedHeader.offsetHeight + PINNED_MARGIN_PX);
  const bottomSheet = createBottomSheet({ sheet, handle, scroll, onSnap, getPeekHeight });

  function updatePinnedHeaderHeight(): void {
    sheet.style.setProperty('--transport-pinned-height', `${pinnedHeader.offsetHeight}px`);
    bottomSheet.refresh();
  }

  /** Draws the summary of the chosen flight. Called again when the logos of the airlines have been loaded. */
  function drawFlightSummary(): void {
    if (!lastDrawn) return;
    const { state, terminalSummary } = lastDrawn;
    const flight = findGuideAirport(state.airport) ? state.item?.flight : undefined;
    morphHTML(summary, flight ? selectedFlightMarkup(state, flight, terminalSummary) : '');
  }

  /**
   * Whether the tabs for public transport, car and taxi are shown. At airports with a metro, the user first sees the
   * fields for the metro, and the tabs only next to the planned routes. Other airports have no such fields, so the tabs
   * are there from the beginning.
   */
  function showsMethodTabs({ airport }: TransportState, sheetContent: SheetContent): boolean {
    if (sheetContent === 'guidance') return false;
    const hasMetro = findGuideMethod(airport, 'rail') !== undefined;
    const areMetroFieldsShown = hasMetro && sheetContent === 'inputs';
    return !areMetroFieldsShown;
  }

  /** The summary of a cancelled flight is always shown, because it contains the warning. */
  function showsFlightSummary({ item }: TransportState, sheetContent: SheetContent): boolean {
    if (!item) return false;
    return sheetContent === 'inputs' || disruptionNote(item.flight) !== '';
  }

  /** Shows the parts of the sheet that are needed at the moment, and hides the others. */
  function updateVisibleParts(state: TransportState, sheetContent: SheetContent): void {
    const showsInputs = sheetContent === 'inputs';
    const hasVisibleInputTabs = inputTabs !== null && !inputTabs.hidden;
    setVisible(pinnedHeader, showsInputs && hasVisibleInputTabs);
    setVisible(airportTabs, showsInputs && hasAirportTabs(state));
    setVisible(selectionCard, showsInputs && hasAirportTabs(state));

    const isReadyToPlan = findGuideAirport(state.airport) !== undefined && !mustChooseFlight(state);
    setVisible(controls, isReadyToPlan && showsInputs);
    setVisible(timeControls.element, isReadyToPlan && showsInputs);
    setVisible(methodTabs, isReadyToPlan && showsMethodTabs(state, sheetContent));
    setVisible(summary, isReadyToPlan && showsFlightSummary(state, sheetContent));
    setVisible(body, !mustChooseFlight(state));
  }

  /** Moves the sheet to half its height when the page shows something else than before. */
  function resetSheetAfterChange(state: TransportState, { guidanceVisible, routePreviewVisible }: LayoutView): void {
    const viewKey = [state.airport, state.inputMode, guidanceVisible, routePreviewVisible].join('|');
    if (viewKey === lastViewKey) return;
    lastViewKey = viewKey;
    bottomSheet.set('half');
    scroll.scrollTop = 0;
  }

  /** Writes what the page shows to data attributes, which the style sheets and the native map read. */
  function updateDataAttributes(state: TransportState, view: LayoutView): void {
    const { guidanceVisible, routePreviewVisible, guidancePhase = '' } = view;
    Object.assign(page.dataset, {
      // The page is called immersive while the guidance or the routes are shown instead of the input fields.
      transportImmersive: guidanceVisible || routePreviewVisible,
      transportGuidance: guidanceVisible,
      transportGuidancePhase: guidanceVisible ? guidancePhase : '',
      transportAwaitingFlight: mustChooseFlight(state),
    });
    Object.assign(sheet.dataset, { planning: routePreviewVisible, guidance: guidanceVisible });
  }

  function drawParts(state: TransportState, { allowedAirports, terminalSummary }: LayoutView): void {
    morphHTML(airportTabs, airportTabsMarkup(allowedAirports, state.airport));
    morphHTML(methodTabs, methodTabsMarkup(state));
    timeControls.showTime(resolvePlanningTime(state), { hasFlight: state.item !== null });
    lastDrawn = { state, terminalSummary };
    drawFlightSummary();
  }

  function showState(state: TransportState, view: LayoutView): void {
    updateDataAttributes(state, view);
    updateVisibleParts(state, sheetContentOf(view));
    drawParts(state, view);
    resetSheetAfterChange(state, view);
    updatePinnedHeaderHeight();
    document.dispatchEvent(new Event('airport-transport-context-change'));
  }

  function onTabClick(event: MouseEvent): void {
    const button = (event.target as Element).closest('button');
    if (button?.dataset.mapAirport) onAirport(button.dataset.mapAirport);
    else if (button) onAllAirports();
  }

  function onTabKey(event: KeyboardEvent): void {
    const tabs = [...airportTabs.querySelectorAll<HTMLElement>('[role="tab"]')];
    const index = tabs.indexOf(event.target as HTMLElement);
    const indexesByKey: Readonly<Record<string, number>> = {
      ArrowRight: (index + 1) % tabs.length,
      ArrowLeft: index - 1, // a negative index counts from the end
      Home: 0,
      End: -1,
    };
    const nextIndex = indexesByKey[event.key];
    if (index < 0 || nextIndex === undefined) return;
    event.preventDefault();
    const tab = tabs.at(nextIndex)!;
    tab.click();
    tab.focus({ preventScroll: true });
    tab.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  airportTabs.addEventListener('click', onTabClick, { signal });
  airportTabs.addEventListener('keydown', onTabKey, { signal });
  window.addEventListener('airport-brands-updated', drawFlightSummary, { signal });
  const observer = globalThis.ResizeObserver && new ResizeObserver(updatePinnedHeaderHeight);
  observer?.observe(pinnedHeader);

  return {
    map,
    /** The only scrolling part of the page. */
    scroll,
    showState,
    /** Lowers the sheet to half its height, so that the map is visible. Then scrolls the sheet to `part`. */
    async showMap(part: Element): Promise<void> {
      bottomSheet.set('half');
      await Promise.allSettled((sheet.getAnimations?.() ?? []).map(({ finished }) => finished));
      part.scrollIntoView({ block: 'nearest' });
    },
    dispose(): void {
      listeners.abort();
      observer?.disconnect();
      timeControls.dispose();
      bottomSheet.dispose();
    },
  };
}
