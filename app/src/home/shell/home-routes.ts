import { type HomePageName, normalizeNavigationState } from '../../runtime/page/navigation-memory';

/** A tab and its view: "main" or a child view. */
export type HomeRoute = { page: HomePageName; child: string };

const AIRPORT_MAP_PREFIX = 'airport-maps/';
const HOME_ROUTE: HomeRoute = { page: 'home', child: 'main' };

/** Child views of the More tab that are now tab pages of their own. */
const MOVED_ROUTES: Record<string, HomeRoute> = {
  'more/tracking': { page: 'trips', child: 'main' },
  'more/reminders': { page: 'reminders', child: 'main' },
};

const PAGE_TITLES = {
  home: '首頁',
  trips: '我的行程',
  map: '地圖',
  flights: '航班',
  reminders: '提醒',
  more: '更多',
} satisfies Record<HomePageName, string>;

const CHILD_TITLES: Record<string, string> = {
  all: '當日航班',
  'airport-maps': '下載管理',
  scene: '場景設定',
  appearance: '外觀',
  sources: '資料來源與說明',
  'notification-settings': '航班與提醒',
  runways: '跑道動態',
};

export const FLIGHT_DETAIL_TITLE = '航班詳情';
export const BOARD_TITLE = '航班動態';

/**
 * Returns the route if it exists. Otherwise an unknown child leads to the tab's main view, and an unknown tab to the
 * home tab.
 */
export function resolveRoute(page: string, child = 'main'): HomeRoute {
  const moved = MOVED_ROUTES[`${page}/${child}`];
  if (moved) return moved;
  const entry = normalizeNavigationState({ page, child }) ?? normalizeNavigationState({ page });
  return entry ? { page: entry.page, child: entry.child } : HOME_ROUTE;
}

/** Whether the route lies below the main page of a tab. The reminders belong to the home tab. */
export const isSubpage = ({ page, child }: HomeRoute): boolean => page === 'reminders' || child !== 'main';

export const isFullSchedule = ({ page, child }: HomeRoute): boolean => page === 'flights' && child === 'all';

/** Returns the airport whose map package the route shows, if any. */
export const airportOfMapRoute = ({ page, child }: HomeRoute): string | null =>
  page === 'more' && child.startsWith(AIRPORT_MAP_PREFIX) ? child.slice(AIRPORT_MAP_PREFIX.length) : null;

export const childViewOfAirport = (icao: string): string => AIRPORT_MAP_PREFIX + icao;

/** Name of the element in the More tab that shows a child view. All airports share one. */
export const settingsViewName = (child: string): string =>
  child.startsWith(AIRPORT_MAP_PREFIX) ? 'airport-map-detail' : child;

export function routeTitle(route: HomeRoute, airports: Record<string, { short_name?: string }>): string {
  const icao = airportOfMapRoute(route);
  if (icao) return airports[icao]?.short_name ?? '';
  return route.child === 'main' ? PAGE_TITLES[route.page] : (CHILD_TITLES[route.child] ?? '');
}

/** Returns the URL of a route: a fragment, or only the path for the home tab. */
export function routeUrl({ page, child }: HomeRoute, pathname: string): string {
  if (page === 'home') return pathname;
  return `#${page}${child === 'main' ? '' : `/${child}`}`;
}

export const FLIGHT_DETAIL_HASH = '#flights/detail';

/**
 * Returns the route in a URL fragment. `needsRewrite` means that the fragment must be replaced, because it contains an
 * old name, or because its page cannot be opened by a URL.
 */
export function parseFragment(hash: string): { route: HomeRoute; needsRewrite: boolean } {
  const [page = '', ...rest] = hash.replace(/^#/, '').split('/');
  const child = rest.join('/') || 'main';
  const currentPage = page === 'settings' ? 'more' : page;
  const currentChild = child === 'home-map' ? 'airport-maps' : child;
  const isOutdated = currentPage !== page || currentChild !== child;
  const cannotBeOpenedByUrl = page === 'flights' && (child === 'search' || child === 'detail');
  return { route: resolveRoute(currentPage, currentChild), needsRewrite: isOutdated || cannotBeOpenedByUrl };
}
