import {
  type BusRoute,
  type BusRouteKey,
  type BusRouteList,
  readBusRouteList,
  validateBusRoute,
} from '../../journeys/routes/bus-responses';
import { setText } from '../../runtime/page/page-utilities';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { elementFromMarkup, fillSelect, optionsMarkup, setHidden } from '../page/elements';
import type { BusCardOptions, RouteCard } from '../page/parts';
import { skeletonMarkup } from '../planner/markup';
import './previews.css';

const MARKUP = `<section class="app-transport-card" aria-label="公車路線預覽"><h3>公車與客運路線</h3>
<p class="app-setting-note">選擇路線與方向，查看官方線形與站序；資料未涵蓋完整路線時不連線。</p>
<div class="app-transport-actions"><button type="button" data-bus-preview="load"></button></div>
<label class="app-transport-field" data-bus-preview-field><span>路線與方向</span><select aria-label="公車路線與方向"></select></label>
<p class="app-setting-note" role="status" data-bus-gap></p><p class="app-setting-note" role="status" data-bus-status></p></section>`;

const CHOOSE_ROUTE_TEXT = '請選擇路線與方向。';
const NO_ROUTES_TEXT = '目前沒有可選擇的機場公車路線，請查看官方資訊。';
const ONLY_AIRPORT_STOP_TEXT = '此路線只有機場站點的位置資料。';

function describeRoute({ sections, fetched_at: fetchedAt }: BusRoute): string {
  const hasLine = sections.length > 0;
  const shownParts = hasLine ? '已顯示官方公車路線。' : '目前未提供完整官方線形，僅顯示站點。';
  return `${shownParts} ${fetchedAt ? `更新時間：${fetchedAt}` : '更新時間未提供。'}`;
}

/**
 * Creates the card in which the user chooses a bus route of the airport. The map then shows the route and its stops.
 */
export function createBusRoutePreview({ map, fetcher, airport, revealMap }: BusCardOptions): RouteCard {
  const element = elementFromMarkup(MARKUP);
  const loadButton = element.querySelector('button')!;
  const field = element.querySelector('label')!;
  const select = element.querySelector('select')!;
  const missingDataLine = element.querySelector('[data-bus-gap]');
  const statusLine = element.querySelector<HTMLElement>('[data-bus-status]')!;
  const loadingSkeleton = elementFromMarkup(skeletonMarkup('正在取得公車路線', 1));
  let routes: BusRouteList = [];
  /** The value of the select: the index of the chosen route. Empty if there is none. */
  let chosenIndex = '';
  let isRouteOnMap = false;
  let status = '';
  let requestController: AbortController | undefined;

  function render(): void {
    const options = routes.map(({ label }, index) => [index, label] as const);
    setText(loadButton, routes.length ? '更新路線選單' : '選擇公車路線');
    if (requestController) field.before(loadingSkeleton);
    else loadingSkeleton.remove();
    setHidden(field, !routes.length);
    fillSelect(select, optionsMarkup([['', '請選擇路線與方向'], ...options]), chosenIndex);
    setText(statusLine, status);
  }

  function cancelRequest(): void {
    requestController?.abort();
    requestController = undefined;
  }

  function showRoute({ sections, stops, scope }: BusRoute): void {
    const hasLine = sections.length > 0;
    const source = `交通部 TDX · ${hasLine ? '官方完整公車線形' : '僅顯示官方站點，未提供完整線形'}`;
    // Reveal the map before drawing the route, because the map fits the route into the area that the sheet leaves free.
    revealMap({ scrollSheetTo: statusLine });
    isRouteOnMap = true;
    const hasOnlyAirportStop = scope === 'airport_stops';
    setText(missingDataLine, hasOnlyAirportStop ? ONLY_AIRPORT_STOP_TEXT : '');
    map.preview({ sections, stops, source });
  }

  function clearMap(): void {
    isRouteOnMap = false;
    setText(missingDataLine, '');
    map.preview(null);
  }

  /**
   * Requests data. `showAndReturnStatus` shows the response and returns the text for the status line. A new request
   * cancels the previous one.
   */
  async function loadAndShow(
    path: string,
    query: Record<string, string>,
    showAndReturnStatus: (body: unknown) => string,
  ): Promise<void> {
    cancelRequest();
    const thisController = new AbortController();
    const isCancelled = () => requestController !== thisController;
    requestController = thisController;
    status = '';
    render();
    try {
      const response = await fetcher(`/api/transit/${path}?${new URLSearchParams(query)}`, {
        signal: thisController.signal,
      });
      if (!response.ok) throw new Error('公車路線資料尚未就緒。', { cause: response.status });
      const body: unknown = await response.json();
      if (isCancelled()) return;
      status = showAndReturnStatus(body);
    } catch (error) {
      if (isCancelled()) return;
      status = isAbortError(error) ? '查詢已停止。' : (error as Error).message;
      // Unselect the failed route, so that the user can choose it again. A select only reports changes.
      if (!isRouteOnMap) chosenIndex = '';
    }
    requestController = undefined;
    render();
    // Scroll to the status line, which may be out of sight. Wait until the select above it has got its menu button,
    // because the button changes the layout.
    queueMicrotask(() => statusLine.scrollIntoView({ block: 'nearest' }));
  }

  function loadRouteList(): void {
    void loadAndShow('bus-routes', { airport: airport() }, (body) => {
      routes = readBusRouteList(body, airport());
      chosenIndex = '';
      clearMap();
      return routes.length ? CHOOSE_ROUTE_TEXT : NO_ROUTES_TEXT;
    });
  }

  function loadRoute({ route_uid, subroute_uid, direction }: BusRouteKey): void {
    const requestedRoute = { airport: airport(), route_uid, subroute_uid, direction };
    void loadAndShow('bus-route', { ...requestedRoute, direction: String(direction) }, (body) => {
      const route = validateBusRoute(body, requestedRoute);
      showRoute(route);
      return describeRoute(route);
    });
  }

  function onRouteChosen(): void {
    cancelRequest();
    clearMap();
    chosenIndex = select.value;
    status = CHOOSE_ROUTE_TEXT;
    if (chosenIndex) loadRoute(routes[Number(chosenIndex)]!);
    else render();
  }

  function unselectRoute(): void {
    if (chosenIndex) status = CHOOSE_ROUTE_TEXT;
    chosenIndex = '';
  }

  function cancelLoading(): void {
    cancelRequest();
    const wasRouteLoading = chosenIndex !== '' && !isRouteOnMap;
    if (wasRouteLoading) unselectRoute(); // so that the user can choose it again
    render();
  }

  function removeRoute(): void {
    cancelRequest();
    clearMap();
    unselectRoute();
    render();
  }

  loadButton.addEventListener('click', loadRouteList);
  select.addEventListener('change', onRouteChosen);
  render();

  return {
    element,
    pause: cancelLoading,
    removeRoute,
    clear() {
      removeRoute();
      routes = [];
      status = '';
      render();
    },
    dispose() {
      cancelRequest();
      element.remove();
    },
  };
}
