import { createDevice } from '../native/device';
import { openStorage } from '../native/storage';
import { createPanel } from './panel';
import css from './panel.css?inline';

const HOST_PAGE_PATH = '/__host/frame';
const ADDRESS_CHECK_MS = 500;

/** Whether a window shows the host's own page, which contains the app in a frame, and the host's panel beside it. */
export const isHostPage = ({ location }: Window): boolean => location.pathname === HOST_PAGE_PATH;

/** Leaves the app's page and opens the host's page, which loads the app's page again in its frame. */
export function openHostPage(page: Window): void {
  const { pathname, search, hash } = page.location;
  page.stop(); // do not load the rest of the app's page
  page.location.replace(`${HOST_PAGE_PATH}?page=${encodeURIComponent(pathname + search + hash)}`);
}

/**
 * Adds the app's frame and the panel to the host's page. Because of the frame, the panel does not change the layout of
 * the app's page.
 */
export function fillHostPage(page: Window): void {
  const { document } = page;
  const style = document.createElement('style');
  style.textContent = css;
  document.head.append(style);

  const appFrame = document.createElement('iframe');
  appFrame.src = readRequestedUrl(page.location);
  appFrame.title = 'Quillbay';
  const storage = openStorage(() => page.localStorage);
  const device = createDevice({ storage, events: page });
  // Forget an earlier overload of this computer: the user may have switched on the browser's hardware acceleration
  // since then.
  device.set({ ownLoad: 0 });
  const fetcher = page.fetch.bind(page);
  document.body.append(appFrame, createPanel({ document, device, frame: appFrame, storage, fetcher }));
  appFrame.focus();
  page.setInterval(() => copyAddressAndTitle(appFrame, page), ADDRESS_CHECK_MS);
}

/** Returns the URL of the app's page that the frame has to show. For URLs of other web sites, returns the home page. */
function readRequestedUrl({ search, origin }: Location): string {
  const requestedPage = new URLSearchParams(search).get('page') ?? '/';
  if (!URL.canParse(requestedPage, origin)) return '/';
  const url = new URL(requestedPage, origin);
  return url.origin === origin ? url.href : '/';
}

/** Makes the host's page show the address and the title of the app's page, so that the user can reload or copy them. */
function copyAddressAndTitle(appFrame: HTMLIFrameElement, { document, location, history }: Window): void {
  const appUrl = appFrame.contentWindow?.location.href;
  if (appUrl?.startsWith(location.origin) && appUrl !== location.href) history.replaceState(null, '', appUrl);
  document.title = appFrame.contentDocument?.title || 'Quillbay';
}
