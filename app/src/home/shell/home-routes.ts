import { type HomePageName, normalizeNavigationState } from '../../runtime/page/navigation-memory';

/** A tab, and in `child` the name of its subpage, or "main". */
export type HomeRoute = { page: HomePageName; child: string };

const AIRPORT_MAP_PREFIX = 'airport-maps/';
const HOME_ROUTE: HomeRoute = { page: 'home', child: 'main' };

/** Former subpages of the More tab that are now pages of their own. */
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

const SUBPAGE_TITLES: Record<string, string> = {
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
 * Returns the route if it exists. An unknown subpage leads to the tab's main page, and an unknown tab to the home tab.
 */
export function resolveRoute(page: string, subpage = 'main'): HomeRoute {
  const moved = MOVED_ROUTES[`${page}/${subpage}`];
  if (moved) return moved;
  const entry = normalizeNavigationState({ page, child: subpage }) ?? normalizeNavigationState({ page });
  return entry ? { page: entry.page, child: entry.child } : HOME_ROUTE;
}

/** Whether the route lies below the main page of a tab. The reminders belong to the home tab. */
export const isSubpage = ({ page, child: subpage }: HomeRoute): boolean => page === 'reminders' || subpage !== 'main';

export const isFullSchedule = ({ page, child: subpage }: HomeRoute): boolean => page === 'flights' && subpage === 'all';

/** Returns the airport if the route is the subpage of its map package. The inverse of `mapSubpageOfAirport`. */
export const airportOfMapSubpage = ({ page, child: subpage }: HomeRoute): string | null =>
  page === 'more' && subpage.startsWith(AIRPORT_MAP_PREFIX) ? subpage.slice(AIRPORT_MAP_PREFIX.length) : null;

export const mapSubpageOfAirport = (icao: string): string => AIRPORT_MAP_PREFIX + icao;

/** Name of the element in the More tab that shows a subpage. All airports' map packages share one. */
export const settingsViewName = (subpage: string): string =>
  subpage.startsWith(AIRPORT_MAP_PREFIX) ? 'airport-map-detail' : subpage;

export function routeTitle(route: HomeRoute, airports: Record<string, { short_name?: string }>): string {
  const icao = airportOfMapSubpage(route);
  if (icao) return airports[icao]?.short_name ?? '';
  return route.child === 'main' ? PAGE_TITLES[route.page] : (SUBPAGE_TITLES[route.child] ?? '');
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
  const subpage = rest.join('/') || 'main';
  const renamedPage = page === 'settings' ? 'more' : page;
  const renamedSubpage = subpage === 'home-map' ? 'airport-maps' : subpage;
  const isOutdated = renamedPage !== page || renamedSubpage !== subpage;
  const cannotBeOpenedByUrl = page === 'flights' && (subpage === 'search' || subpage === 'detail');
  return { route: resolveRoute(renamedPage, renamedSubpage), needsRewrite: isOutdated || cannotBeOpenedByUrl };
}
