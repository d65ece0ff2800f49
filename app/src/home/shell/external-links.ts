import { safeLink } from '../../core/text';
import type { AppConfig } from '../../runtime/app-config';
import { MapPackages } from '../../runtime/packages/map-packages';

/** Pages of the maker's web site that stand under the app's own origin in links. */
const WEB_PAGES = ['/contribute', '/privacy', '/login', '/account', '/feedback'];

/** The click listener of the document: links that leave the app open outside it, all others stay as they are. */
export const routeExternalLinks =
  (
    { apiBaseUrl }: Pick<AppConfig, 'apiBaseUrl'>,
    maps: Pick<typeof MapPackages, 'openExternal' | 'openTransportLink'> = MapPackages,
  ) =>
  (event: MouseEvent): void => {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[href]');
    if (!link || event.defaultPrevented || !URL.canParse(link.href)) return;
    const target = new URL(link.href);
    const isOwn = target.origin === location.origin;
    if (isOwn && !WEB_PAGES.includes(target.pathname)) return;
    event.preventDefault();
    const url = safeLink(isOwn ? apiBaseUrl + target.pathname + target.search : target.href);
    if (!url) return; // neither http nor https
    const open = link.hasAttribute('data-app-transport-source') ? maps.openTransportLink : maps.openExternal;
    open({ url }).catch((cause) => console.error(`${url} did not open`, cause));
  };
