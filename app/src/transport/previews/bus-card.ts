import {
  type BusRoute,
  type BusRouteKey,
  type BusRouteList,
  readBusRouteList,
  validateBusRoute,
} from '../../journeys/routes/bus-responses';
import { setText } from '../../runtime/page/page-utilities';
import { isAbortError } from '../../runtime/requests/app-fetch';
import type { RouteMapPreview } from '../map/map-types';
import { elementFromMarkup, fillSelect, optionsMarkup, setHidden } from '../page/elements';
import type { BusCardOptions, PreviewCard } from '../page/parts';
import { skeleton } from '../planner/markup';
import './previews.css';

const MARKUP = `<section class="app-transport-card" aria-label="公車路線預覽"><h3>公車與客運路線</h3>
<p class="app-setting-note">選擇路線與方向，查看官方線形與站序；資料未涵蓋完整路線時不連線。</p>
<div class="app-transport-actions"><button type="button" data-bus-preview="load"></button></div>
<label class="app-transport-field" data-bus-preview-field><span>路線與方向</span><select aria-label="公車路線與方向"></select></label>
<p class="app-setting-note" role="status" data-bus-gap></p><p class="app-setting-note" role="status" data-bus-status></p></section>`;

const ASK = '請選擇路線與方向。';
const ONLY_AIRPORT = '此路線只有機場站點的位置資料。';

/** Lets the user choose one of the airport's bus routes, and shows its official line and stops on the map. */
export function createBusRoutePreview({ map, fetcher, airport, onShow }: BusCardOptions): PreviewCard {
  const element = elementFromMarkup(MARKUP);
  const loadButton = element.querySelector('button')!;
  const field = element.querySelector('label')!;
  const select = element.querySelector('select')!;
  const gapLine = element.querySelector('[data-bus-gap]');
  const statusLine = element.querySelector<HTMLElement>('[data-bus-status]')!;
  const waiting = elementFromMarkup(skeleton('正在取得公車路線', 1));
  let routes: BusRouteList = [];
  let chosen = '';
  /** The choice that the map shows. */
  let drawn = '';
  let status = '';
  let request: AbortController | undefined;

  function render(): void {
    const options = routes.map(({ label }, index) => [index, label] as const);
    setText(loadButton, routes.length ? '更新路線選單' : '選擇公車路線');
    if (request) field.before(waiting);
    else waiting.remove();
    setHidden(field, !routes.length);
    fillSelect(select, optionsMarkup([['', '請選擇路線與方向'], ...options]), chosen);
    setText(statusLine, status);
  }

  function cancel(): void {
    request?.abort();
    request = undefined;
  }

  function preview(route: RouteMapPreview | null, gap = ''): void {
    drawn = route ? chosen : '';
    setText(gapLine, gap);
    map.preview(route);
  }

  /** `show` is called unless another load has begun meanwhile, and gives the status. */
  async function load(path: string, query: Record<string, string>, show: (body: unknown) => string): Promise<void> {
    cancel();
    const own = new AbortController();
    request = own;
    status = '';
    render();
    try {
      const response = await fetcher(`/api/transit/${path}?${new URLSearchParams(query)}`, { signal: own.signal });
      if (!response.ok) throw new Error('公車路線資料尚未就緒。', { cause: response.status });
      const body: unknown = await response.json();
      if (request !== own) return;
      status = show(body);
    } catch (error) {
      if (request !== own) return;
      status = isAbortError(error) ? '查詢已停止。' : (error as Error).message;
      chosen = drawn; // so that the route which did not come can be chosen again
    }
    request = undefined;
    render();
    // The list stands below the button, and so below the sheet's edge. Its own sheet's button comes a moment later.
    queueMicrotask(() => statusLine.scrollIntoView({ block: 'nearest' }));
  }

  function showList(body: unknown): string {
    routes = readBusRouteList(body, airport());
    chosen = '';
    preview(null);
    return routes.length ? ASK : '目前沒有可選擇的機場公車路線，請查看官方資訊。';
  }

  function showRoute({ sections, stops, scope, fetched_at: fetchedAt }: BusRoute): string {
    const hasLine = sections.length > 0;
    const source = `交通部 TDX · ${hasLine ? '官方完整公車線形' : '僅顯示官方站點，未提供完整線形'}`;
    onShow(statusLine); // the list has opened the sheet over the whole map, which fits the route into what is free
    preview({ sections, stops, source }, scope === 'airport_stops' ? ONLY_AIRPORT : '');
    const shown = hasLine ? '已顯示官方公車路線。' : '目前未提供完整官方線形，僅顯示站點。';
    return `${shown} ${fetchedAt ? `更新時間：${fetchedAt}` : '更新時間未提供。'}`;
  }

  function loadRoute({ route_uid, subroute_uid, direction }: BusRouteKey): void {
    const asked = { airport: airport(), route_uid, subroute_uid, direction };
    void load('bus-route', { ...asked, direction: String(direction) }, (body) =>
      showRoute(validateBusRoute(body, asked)),
    );
  }

  /** Also for the empty choice: a route that is still on its way must not be drawn after it. */
  function pause(): void {
    cancel();
    if (chosen !== drawn) status = ASK;
    chosen = drawn;
    render();
  }

  function deselect(): void {
    if (chosen) status = ASK;
    chosen = '';
    preview(null);
    pause();
  }

  loadButton.addEventListener('click', () => void load('bus-routes', { airport: airport() }, showList));
  select.addEventListener('change', () => {
    chosen = select.value;
    status = ASK;
    preview(null);
    const route = chosen ? routes[Number(chosen)] : undefined;
    if (route) loadRoute(route);
    else pause();
  });
  render();

  return {
    element,
    pause,
    deselect,
    clear() {
      deselect();
      routes = [];
      status = '';
      render();
    },
    dispose() {
      cancel();
      element.remove();
    },
  };
}
