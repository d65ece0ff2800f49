import { safeLink } from '../../core/text';
import type { AppConfig } from '../../runtime/app-config';
import { MapPackages } from '../../runtime/packages/map-packages';

/** Paths of the website. The page links to them without an origin, so they seem to belong to the app. */
const WEBSITE_PATHS = ['/contribute', '/privacy', '/login', '/account', '/feedback'];

/** Returns the document's click listener. It opens external links outside the app and ignores all others. */
export const routeExternalLinks =
  (
    { apiBaseUrl }: Pick<AppConfig, 'apiBaseUrl'>,
    maps: Pick<typeof MapPackages, 'openExternal' | 'openTransportLink'> = MapPackages,
  ) =>
  (event: MouseEvent): void => {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[href]');
    if (!link || event.defaultPrevented || !URL.canParse(link.href)) return;
    const target = new URL(link.href);
    const isSameOrigin = target.origin === location.origin;
    if (isSameOrigin && !WEBSITE_PATHS.includes(target.pathname)) return;
    event.preventDefault();
    const url = safeLink(isSameOrigin ? apiBaseUrl + target.pathname + target.search : target.href);
    if (!url) return; // neither http nor https
    const open = link.hasAttribute('data-app-transport-source') ? maps.openTransportLink : maps.openExternal;
    open({ url }).catch((cause) => console.error(`${url} could not be opened`, cause));
  };
