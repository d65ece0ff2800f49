import type { GeoPoint } from '../../core/geo-frame';
import { escapeHtml } from '../../core/text';
import type { RoadRouteSummary } from '../../journeys/guidance/summary';
import { createRoutePreviewClient, toGeoPoint } from '../../journeys/routes/road-clients';
import type { RoutePreview, RoutePreviewRequest } from '../../journeys/routes/road-responses';
import { morphHTML } from '../../runtime/page/morph-html';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { actionRow } from '../guidance/common';
import { elementFromMarkup } from '../page/elements';
import type { RoadCardOptions, RoadRoutePreview } from '../page/parts';
import { skeletonMarkup } from '../planner/markup';
import './previews.css';
import { pageNow } from '../../runtime/requests/page-clock';

const MODES = { walking: '步行', taxi: '計程車' };
const CONFIRM_POINTS_TEXT = '請確認起訖點，再按預覽路線。';
const ROUTE_POINT_NAMES = { origin: '起點', destination: '終點' };

type RoutePoint = keyof typeof ROUTE_POINT_NAMES;
type Card = Record<RoutePoint, GeoPoint | null> & {
  mode: RoutePreviewRequest['mode'];
  url: string | null;
  pendingRequest: RoutePreviewRequest | null;
  hasRoute: boolean;
  status: string;
};

const button = (action: string, text: string, attributes = ''): string =>
  `<button type="button" data-road-action="${action}"${attributes}>${text}</button>`;

function cardMarkup(card: Card): string {
  const modes = Object.entries(MODES).map(
    ([mode, name]) =>
      `<button type="button" data-road-mode="${mode}" aria-pressed="${mode === card.mode}">${name}</button>`,
  );
  const routePointButton = (routePoint: RoutePoint) => {
    const position = card[routePoint];
    const positionText = position ? `${position.latitude.toFixed(5)}, ${position.longitude.toFixed(5)}` : '尚未選擇';
    return button(routePoint, `${ROUTE_POINT_NAMES[routePoint]} · ${positionText}`);
  };
  const actions = actionRow(
    button('query', card.hasRoute ? '更新路線' : '預覽路線', card.pendingRequest ? ' aria-disabled="true"' : ''),
    button('clear', '清除預覽'),
    card.url && button('external', '在外部地圖開啟'),
  );
  return `<h3>道路路線預覽</h3><p class="app-setting-note">目前僅測試松山機場周邊道路；不含即時路況、車資或逐步導航。其他地區請使用外部地圖。</p>
<div class="app-transport-method-tabs" role="group" aria-label="道路交通方式">${modes.join('')}</div>
<div class="app-road-endpoints">${routePointButton('origin')}${routePointButton('destination')}</div>
${button('location', '以目前位置作為起點', ' class="app-location-text"')}
<p role="status" data-road-status>${escapeHtml(card.status)}</p><div class="app-road-waiting">${card.pendingRequest ? skeletonMarkup('正在取得道路路線') : ''}</div>${actions}`;
}

/**
 * Creates the card that shows a walk or taxi ride between two points. The user chooses the points on the map, or uses
 * their position.
 */
export function createRoadRoutePreview({ map, fetcher, onShow, onExternal }: RoadCardOptions): RoadRoutePreview {
  const element = elementFromMarkup(
    '<section class="app-transport-card app-road-preview" aria-label="道路路線預覽"></section>',
  );
  const client = createRoutePreviewClient(fetcher);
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

  function changeCard(change: Partial<Card>): void {
    morphHTML(element, cardMarkup(Object.assign(cardState, change)));
    if (change.status) element.querySelector('[data-road-status]')!.scrollIntoView({ block: 'nearest' });
  }

  function cancel(): void {
    client.cancel();
    cardState.pendingRequest = null;
  }

  function discardRoute(): void {
    cancel();
    cardState.hasRoute = false;
    map.preview(null);
  }

  function removeRoute(): void {
    if (!cardState.hasRoute && !cardState.pendingRequest) return;
    discardRoute();
    changeCard({ status: CONFIRM_POINTS_TEXT });
  }

  function pause(): void {
    cancel();
    map.pickPoint(null);
  }

  function clearPoints(): void {
    discardRoute();
    map.pickPoint(null);
    changeCard({ origin: null, destination: null, status: '' });
  }

  function setPoint(end: RoutePoint, point: GeoPoint): void {
    discardRoute();
    map.pickPoint(null);
    changeCard({ [end]: toGeoPoint(point), status: `已選擇${ROUTE_POINT_NAMES[end]}，請按預覽路線。` });
  }

  function pickPointOnMap(end: RoutePoint): void {
    map.pickPoint((point) => setPoint(end, point));
    changeCard({ status: `請在地圖點選${ROUTE_POINT_NAMES[end]}。` });
  }

  function showRoute(route: RoutePreview, { mode, origin, destination }: RoutePreviewRequest): void {
    const { sections, source, distance_m: distance, duration_seconds: duration } = route;
    if (mode === 'walking') {
      const detail: RoadRouteSummary = {
        mode,
        distance,
        duration,
        target: toGeoPoint(destination),
        computedAt: pageNow(),
      };
      document.dispatchEvent(new CustomEvent('airport-transport-road-summary', { detail }));
    }
    const stops = [
      { id: 'road-origin', name: ROUTE_POINT_NAMES.origin, ...origin },
      { id: 'road-destination', name: ROUTE_POINT_NAMES.destination, ...destination },
    ];
    map.preview({ sections, stops, source: `${source} · 測試道路預覽 · 不含即時路況` });
    const status = `約 ${Math.round(distance)} 公尺 · 約 ${Math.ceil(duration / 60)} 分鐘（道路參考）`;
    changeCard({ pendingRequest: null, hasRoute: true, status });
  }

  async function requestRoute(): Promise<void> {
    const { mode, origin, destination } = cardState;
    if (cardState.pendingRequest) return;
    if (!origin || !destination) return changeCard({ status: '請點起點或終點，再於地圖上選擇位置。' });
    discardRoute();
    const pendingRequest = { mode, origin, destination };
    changeCard({ pendingRequest, status: '正在取得道路路線…' });
    try {
      const route = await client.get(pendingRequest);
      if (cardState.pendingRequest === pendingRequest) showRoute(route, pendingRequest);
    } catch (error) {
      if (cardState.pendingRequest !== pendingRequest) return;
      changeCard({
        pendingRequest: null,
        status: isAbortError(error) ? '路線查詢已停止，請重試。' : (error as Error).message,
      });
    }
  }

  const ACTIONS: Readonly<Record<string, () => unknown>> = {
    origin: () => pickPointOnMap('origin'),
    destination: () => pickPointOnMap('destination'),
    location() {
      const fix = map.currentPosition();
      if (fix) setPoint('origin', fix.coords);
      else changeCard({ status: '尚未取得可靠位置，請使用地圖定位按鈕或手動選點。' });
    },
    query: requestRoute,
    external: () => cardState.url && onExternal(cardState.url),
    clear: clearPoints,
  };

  function onClick(event: MouseEvent): void {
    const { roadMode, roadAction } = (event.target as Element).closest('button')?.dataset ?? {};
    if (roadAction) ACTIONS[roadAction]?.();
    if (!roadMode || roadMode === cardState.mode) return;
    discardRoute();
    changeCard({ mode: roadMode as Card['mode'], status: '交通方式已變更，請重新預覽路線。' });
  }

  function onVisibility(): void {
    if (isPageVisible()) return;
    const { pendingRequest } = cardState;
    pause();
    if (pendingRequest) changeCard({ status: '已暫停查詢，請回到畫面後重新預覽。' });
  }

  element.addEventListener('click', onClick);
  onVisibilityChange(onVisibility, listeners.signal);

  return {
    element,
    pause,
    removeRoute,
    open({ station = null, travelMode = 'walking', url = null }) {
      discardRoute();
      const fix = map.currentPosition();
      changeCard({
        url,
        mode: travelMode === 'driving' ? 'taxi' : 'walking',
        origin: fix && toGeoPoint(fix.coords),
        destination: station && toGeoPoint(station),
        status: CONFIRM_POINTS_TEXT,
      });
      onShow(element);
    },
    clear() {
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
