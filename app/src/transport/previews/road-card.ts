/*
 * Builds the card that previews a walk or taxi ride between two points and draws it on the map.
 * All state is in one object, from which the card's markup is generated again after each change
 * and merged into the existing elements. Clicks are handled by one listener that reads the
 * button's data attributes. A query stores its request in the state, and its answer counts only
 * while that same request is still stored. Whatever changes a point or the mode therefore first
 * discards the route and the request, then redraws.
 */
import type { GeoPoint } from '../../core/geo-frame';
import { escapeHtml } from '../../core/text';
import type { RoadRouteSummary } from '../../journeys/guidance/summary';
import { createRoutePreviewClient, toGeoPoint } from '../../journeys/routes/road-clients';
import type { RoutePreview, RoutePreviewRequest } from '../../journeys/routes/road-responses';
import { roundUpToMinutes } from '../../journeys/transit/clock';
import { morphHTML } from '../../runtime/page/morph-html';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import { actionRow } from '../guidance/common';
import { elementFromMarkup } from '../page/elements';
import type { RoadCardOptions, RoadRouteCard } from '../page/parts';
import { skeletonMarkup } from '../planner/markup';
import './previews.css';

/**
 * The keys are the modes sent with a request, and their order is the order of the tabs.
 */
const MODES = { walking: '步行', taxi: '計程車' };
const CONFIRM_POINTS_TEXT = '請確認起訖點，再按預覽路線。';
const ENDPOINT_NAMES = { origin: '起點', destination: '終點' };

type Endpoint = keyof typeof ENDPOINT_NAMES;
/**
 * Everything that the markup depends on. Change it through `changeCard`, or make sure that a
 * redraw follows.
 */
type Card = Record<Endpoint, GeoPoint | null> & {
  mode: RoutePreviewRequest['mode'];
  /** Link that opens the route in a map app. */
  url: string | null;
  /**
   * Also serves as the mark of the current query: answers are matched by object identity, not by
   * content.
   */
  pendingRequest: RoutePreviewRequest | null;
  hasRoute: boolean;
  status: string;
};

/**
 * Text and attributes are inserted unescaped, and `attributes` must begin with a space.
 */
const button = (action: string, text: string, attributes = ''): string =>
  `<button type="button" data-road-action="${action}"${attributes}>${text}</button>`;

function cardMarkup(card: Card): string {
  const modes = Object.entries(MODES).map(
    ([mode, name]) =>
      `<button type="button" data-road-mode="${mode}" aria-pressed="${mode === card.mode}">${name}</button>`,
  );
  const endpointButton = (endpoint: Endpoint) => {
    const point = card[endpoint];
    // Five decimals are for display only; the request uses the stored point. For example, 25.0633
    // is shown as 25.06330.
    const pointText = point ? `${point.latitude.toFixed(5)}, ${point.longitude.toFixed(5)}` : '尚未選擇';
    return button(endpoint, `${ENDPOINT_NAMES[endpoint]} · ${pointText}`);
  };
  const actions = actionRow(
    button('query', card.hasRoute ? '更新路線' : '預覽路線', card.pendingRequest ? ' aria-disabled="true"' : ''),
    button('clear', '清除預覽'),
    card.url ? button('external', '在外部地圖開啟') : '',
  );
  return `<h3>道路路線預覽</h3><p class="app-setting-note">目前僅測試松山機場周邊道路；不含即時路況、車資或逐步導航。其他地區請使用外部地圖。</p>
<div class="app-transport-method-tabs" role="group" aria-label="道路交通方式">${modes.join('')}</div>
<div class="app-road-endpoints">${endpointButton('origin')}${endpointButton('destination')}</div>
${button('location', '以目前位置作為起點', ' class="app-location-text"')}
<p role="status" data-road-status>${escapeHtml(card.status)}</p><div class="app-road-waiting">${card.pendingRequest ? skeletonMarkup('正在取得道路路線') : ''}</div>${actions}`;
}

/** Tells the guidance how long the walk takes. Its card then shows the duration. */
function announceWalk({ distance_m, duration_seconds }: RoutePreview, destination: GeoPoint): void {
  const detail: RoadRouteSummary = {
    mode: 'walking',
    distance: distance_m,
    duration: duration_seconds,
    target: toGeoPoint(destination),
    computedAt: pageNow(),
  };
  document.dispatchEvent(new CustomEvent('airport-transport-road-summary', { detail }));
}

const describeRoute = ({ distance_m, duration_seconds }: RoutePreview): string =>
  `約 ${Math.round(distance_m)} 公尺 · 約 ${roundUpToMinutes(duration_seconds)} 分鐘（道路參考）`;

/**
 * Creates the card that shows a walk or taxi ride between two points. The user chooses the points on the map, or uses
 * their position.
 */
export function createRoadRoutePreview({ map, fetcher, onShow, onExternal }: RoadCardOptions): RoadRouteCard {
  const element = elementFromMarkup(
    '<section class="app-transport-card app-road-preview" aria-label="道路路線預覽"></section>',
  );
  const client = createRoutePreviewClient(fetcher);
  // Aborting this controller removes the visibility listener, which is not bound to the element
  // and would outlive it.
  const listeners = new AbortController();
  const cardState: Card = {
    mode: 'walking',
    origin: null,
    destination: null,
    url: null,
    pendingRequest: null,
    hasRoute: false,
    status: '',
  };

  // Fields that are left out keep their value, so a field must be set to null explicitly to empty
  // it. The card scrolls to the status only if the change brings a text that is not empty.
  function changeCard(change: Partial<Card>): void {
    Object.assign(cardState, change);
    morphHTML(element, cardMarkup(cardState));
    if (change.status) element.querySelector('[data-road-status]')!.scrollIntoView({ block: 'nearest' });
  }

  // Does not redraw. Emptying `pendingRequest` is what makes a late answer count as cancelled, so
  // callers that stay visible must call `changeCard` afterwards.
  function cancelRequest(): void {
    client.cancel();
    cardState.pendingRequest = null;
  }

  function discardRoute(): void {
    cancelRequest();
    cardState.hasRoute = false;
    map.preview(null);
  }

  function removeRoute(): void {
    // Without a route or a request there is nothing to remove, and the map and the current status
    // stay untouched. The chosen points are kept in either case.
    const hasOrAwaitsRoute = cardState.hasRoute || cardState.pendingRequest !== null;
    if (!hasOrAwaitsRoute) return;
    discardRoute();
    changeCard({ status: CONFIRM_POINTS_TEXT });
  }

  const stopPickingPoint = () => map.pickPoint(null);

  // Leaves a route that is already drawn on the map, and does not redraw the card.
  function pause(): void {
    cancelRequest();
    stopPickingPoint();
  }

  function clearPoints(): void {
    discardRoute();
    stopPickingPoint();
    // `url` is not reset here, so the button for the map app remains.
    changeCard({ origin: null, destination: null, status: '' });
  }

  function setEndpoint(endpoint: Endpoint, point: GeoPoint): void {
    // The old route no longer fits the new point. Until a point is really chosen, `pickOnMap`
    // leaves the old route in place.
    discardRoute();
    stopPickingPoint();
    changeCard({ [endpoint]: toGeoPoint(point), status: `已選擇${ENDPOINT_NAMES[endpoint]}，請按預覽路線。` });
  }

  function pickOnMap(endpoint: Endpoint): void {
    map.pickPoint((point) => setEndpoint(endpoint, point));
    changeCard({ status: `請在地圖點選${ENDPOINT_NAMES[endpoint]}。` });
  }

  function setOriginToCurrentPosition(): void {
    const fix = map.currentPosition();
    if (fix) setEndpoint('origin', fix.coords);
    else changeCard({ status: '尚未取得可靠位置，請使用地圖定位按鈕或手動選點。' });
  }

  function showRoute(route: RoutePreview, { origin, destination }: RoutePreviewRequest): void {
    const stops = [
      { id: 'road-origin', name: ENDPOINT_NAMES.origin, ...origin },
      { id: 'road-destination', name: ENDPOINT_NAMES.destination, ...destination },
    ];
    map.preview({ sections: route.sections, stops, source: `${route.source} · 測試道路預覽 · 不含即時路況` });
    changeCard({ pendingRequest: null, hasRoute: true, status: describeRoute(route) });
  }

  async function requestRoute(): Promise<void> {
    const { mode, origin, destination } = cardState;
    // The button stays clickable during a query, so this check is what prevents a second request.
    if (cardState.pendingRequest) return;
    if (!origin || !destination) {
      changeCard({ status: '請點起點或終點，再於地圖上選擇位置。' });
      return;
    }
    // Must come before the new request is stored, because it empties `pendingRequest`.
    discardRoute();
    const request = { mode, origin, destination };
    // True after a cancellation and also when a newer request has taken the place, even one with
    // the same points and mode.
    const isCancelled = () => cardState.pendingRequest !== request;
    changeCard({ pendingRequest: request, status: '正在取得道路路線…' });
    try {
      const route = await client.get(request);
      if (isCancelled()) return;
      if (mode === 'walking') announceWalk(route, destination);
      showRoute(route, request);
    } catch (error) {
      // The status then belongs to whatever ended or replaced this request and must not be
      // overwritten.
      if (isCancelled()) return;
      // Cancellations by the card have been sorted out above, so an abort that gets here came from
      // the client's side.
      const hasTimedOut = isAbortError(error);
      const status = hasTimedOut ? '路線查詢已停止，請重試。' : (error as Error).message;
      changeCard({ pendingRequest: null, status });
    }
  }

  function changeMode(mode: Card['mode']): void {
    if (mode === cardState.mode) return;
    discardRoute();
    changeCard({ mode, status: '交通方式已變更，請重新預覽路線。' });
  }

  function openInMapApp(): void {
    if (cardState.url) onExternal(cardState.url);
  }

  // The keys must match the `data-road-action` values in the markup, since `onClick` calls the
  // entry without checking that it exists.
  const ACTIONS: Readonly<Record<string, () => unknown>> = {
    origin: () => pickOnMap('origin'),
    destination: () => pickOnMap('destination'),
    location: setOriginToCurrentPosition,
    query: requestRoute,
    external: openInMapApp,
    clear: clearPoints,
  };

  function onClick(event: MouseEvent): void {
    // A click beside the buttons finds no button, and the empty object then makes both values
    // undefined.
    const { roadMode, roadAction } = (event.target as Element).closest('button')?.dataset ?? {};
    if (roadMode) changeMode(roadMode as Card['mode']);
    if (roadAction) ACTIONS[roadAction]!();
  }

  function onVisibility(): void {
    if (isPageVisible()) return;
    // Has to be read before `pause`, which empties the field.
    const wasLoading = cardState.pendingRequest !== null;
    pause();
    if (wasLoading) changeCard({ status: '已暫停查詢，請回到畫面後重新預覽。' });
  }

  element.addEventListener('click', onClick);
  onVisibilityChange(onVisibility, listeners.signal);

  return {
    element,
    pause,
    removeRoute,
    // A call without `url` removes the link of an earlier trip. Travel modes other than 'driving'
    // count as walking, and without a known position the origin stays empty for the user to
    // choose.
    open({ station = null, travelMode = 'walking', url = null }) {
      const fix = map.currentPosition();
      discardRoute();
      changeCard({
        url,
        mode: travelMode === 'driving' ? 'taxi' : 'walking',
        origin: fix ? toGeoPoint(fix.coords) : null,
        destination: station ? toGeoPoint(station) : null,
        status: CONFIRM_POINTS_TEXT,
      });
      onShow(element);
    },
    clear() {
      // Set first, because the redraw in `clearPoints` then also drops the link's button.
      cardState.url = null;
      clearPoints();
    },
    dispose() {
      listeners.abort();
      pause();
      element.remove();
    },
  };
}
