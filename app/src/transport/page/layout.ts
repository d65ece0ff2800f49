import { cancellationNote } from '../../journeys/setting-out';
import { morphHTML } from '../../runtime/page/morph-html';
import { guideAirport, guideItem, transportAirports } from '../guide/access-guide';
import { createBottomSheet, PEEK_PX, type SheetSnap } from './bottom-sheet';
import { elementFromMarkup, type PageElements, setHidden } from './elements';
import { airportTabsMarkup, methodTabsMarkup, selectedFlightMarkup } from './layout-markup';
import { type PlanningTime, resolvePlanningTime, type TimeChange } from './planning-time';
import { awaitsFlight, type TransportState } from './state';
import { createTimeControls } from './time-controls';
import './page.css';

const HANDLE_PX = 28;
const BELOW_PINNED_PX = 24;
const OVER_MAP_TOP = '.app-transport-map-heading, .app-transport-map-source';

export type LayoutOptions = PageElements & {
  onAirport(icao: string): void;
  onAllAirports(): void;
  onTime(kind: TimeChange, value: string): void;
};

export type LayoutView = {
  allowedAirports?: readonly string[];
  guidanceVisible?: boolean;
  routePreviewVisible?: boolean;
  guidancePhase?: string;
  terminalSummary?: string;
};

export type TransportLayout = ReturnType<typeof createTransportLayout>;

/** Lays the page out as a map with a sheet over it, and shows those parts of the sheet that a state needs. */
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
  const pinned = elementFromMarkup('<div class="app-transport-sheet-pinned"></div>');
  const scroll = elementFromMarkup('<div class="app-transport-sheet-scroll"></div>');
  const airportTabs = elementFromMarkup(
    '<div class="app-transport-airport-tabs" role="tablist" aria-label="選擇機場"></div>',
  );
  const methodTabs = elementFromMarkup(
    '<div class="app-transport-method-tabs" role="group" aria-label="交通方式"></div>',
  );
  const time = createTimeControls(onTime);
  let last: { state: TransportState; terminalSummary: string } | undefined;
  let resetKey = '';

  page.classList.add('app-transport-map-first', 'app-transport-drawer-page');
  body.classList.add('app-transport-map-sheet-body');
  selectionCard.prepend(airportTabs);
  if (inputTabs) pinned.append(inputTabs);
  const { terminalStatus, placeLabel, error, status } = options;
  const parts = [
    selectionCard,
    summary,
    terminalStatus,
    flightPanel,
    controls,
    time.element,
    methodTabs,
    placeLabel,
    error,
    status,
    body,
  ];
  scroll.append(...parts.filter((part) => part !== null));
  sheet.append(handle, pinned, scroll);
  content.append(map, sheet);

  function onSnap(snap: SheetSnap): void {
    page.dataset.transportSheet = snap;
    map.inert = snap === 'expanded';
    map.setAttribute('aria-hidden', String(map.inert));
    const bottoms = [...map.querySelectorAll<HTMLElement>(OVER_MAP_TOP)].map((one) => one.offsetTop + one.offsetHeight);
    content.style.setProperty('--transport-top-height', `${Math.max(0, ...bottoms)}px`);
    document.dispatchEvent(new Event('airport-transport-sheet-change'));
  }

  const getPeekHeight = () => Math.max(PEEK_PX, HANDLE_PX + pinned.offsetHeight + BELOW_PINNED_PX);
  const bottomSheet = createBottomSheet({ sheet, handle, scroll, onSnap, getPeekHeight });

  function measurePinned(): void {
    sheet.style.setProperty('--transport-pinned-height', `${pinned.offsetHeight}px`);
    bottomSheet.refresh();
  }

  function drawFlight(): void {
    const flight = guideAirport(last?.state.airport) && last?.state.item?.flight;
    morphHTML(summary, last && flight ? selectedFlightMarkup(last.state, flight, last.terminalSummary) : '');
  }

  function sync(state: TransportState, view: LayoutView = {}): PlanningTime {
    const {
      allowedAirports = Object.keys(transportAirports),
      guidanceVisible = false,
      routePreviewVisible = false,
    } = view;
    last = { state, terminalSummary: view.terminalSummary ?? '' };
    const planning = resolvePlanningTime(state);
    const awaiting = awaitsFlight(state);
    const immersive = guidanceVisible || routePreviewVisible;
    const hasAirport = Boolean(guideAirport(state.airport)) && !awaiting;
    Object.assign(page.dataset, {
      transportImmersive: immersive,
      transportGuidance: guidanceVisible,
      transportGuidancePhase: guidanceVisible ? (view.guidancePhase ?? '') : '',
      transportAwaitingFlight: awaiting,
    });
    Object.assign(sheet.dataset, { planning: routePreviewVisible, guidance: guidanceVisible });

    setHidden(pinned, immersive || !inputTabs || Boolean(inputTabs.hidden));
    setHidden(body, awaiting);
    for (const part of [airportTabs, selectionCard])
      setHidden(part, immersive || !state.homeEntry || state.inputMode !== 'manual');
    for (const part of [controls, time.element]) setHidden(part, immersive || !hasAirport);
    // Without a metro no plan need ever come, and car and taxi would be out of reach.
    const offersMethods = routePreviewVisible || !guideItem(state.airport, 'rail');
    setHidden(methodTabs, !hasAirport || !offersMethods || guidanceVisible);
    const isCalledOff = Boolean(state.item && cancellationNote(state.item.flight)); // then it is seen on the way, too
    setHidden(summary, (immersive && !isCalledOff) || !hasAirport || !state.item);
    morphHTML(airportTabs, airportTabsMarkup(allowedAirports, state.airport));
    morphHTML(methodTabs, methodTabsMarkup(state));
    time.sync(planning, Boolean(state.item));
    drawFlight();

    const key = [state.airport, state.inputMode, guidanceVisible, routePreviewVisible].join('|');
    if (key !== resetKey) {
      resetKey = key;
      bottomSheet.set('half');
      scroll.scrollTop = 0;
    }
    measurePinned();
    document.dispatchEvent(new Event('airport-transport-context-change'));
    return planning;
  }

  function onTabClick(event: MouseEvent): void {
    const button = (event.target as Element).closest('button');
    if (button?.dataset.mapAirport) onAirport(button.dataset.mapAirport);
    else if (button) onAllAirports();
  }

  function onTabKey(event: KeyboardEvent): void {
    const tabs = [...airportTabs.querySelectorAll<HTMLElement>('[role="tab"]')];
    const index = tabs.indexOf(event.target as HTMLElement);
    const place = { ArrowRight: (index + 1) % tabs.length, ArrowLeft: index - 1, Home: 0, End: -1 }[event.key];
    if (index < 0 || place === undefined) return;
    event.preventDefault();
    const tab = tabs.at(place)!;
    tab.click();
    tab.focus({ preventScroll: true });
    tab.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  airportTabs.addEventListener('click', onTabClick, { signal });
  airportTabs.addEventListener('keydown', onTabKey, { signal });
  window.addEventListener('airport-brands-updated', drawFlight, { signal });
  const observer = globalThis.ResizeObserver && new ResizeObserver(measurePinned);
  observer?.observe(pinned);

  return {
    map,
    /** The one part of the page that scrolls. */
    scroll,
    sync,
    /** The sheet leaves half of the page to the map. Once it rests there, the given part of its content is in view. */
    async showMap(part: Element): Promise<void> {
      bottomSheet.set('half');
      await Promise.allSettled((sheet.getAnimations?.() ?? []).map(({ finished }) => finished));
      part.scrollIntoView({ block: 'nearest' });
    },
    dispose(): void {
      listeners.abort();
      observer?.disconnect();
      time.dispose();
      bottomSheet.dispose();
    },
  };
}
