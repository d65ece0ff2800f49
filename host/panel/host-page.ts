import { createDevice } from '../native/device';
import { openStorage } from '../native/storage';
import { createPanel } from './panel';
import css from './panel.css?inline';

const HOST_PAGE_PATH = '/__host/frame';
const ADDRESS_CHECK_MS = 500;
const NORMAL_DEVICE_LOAD = 0;

/** Whether a window shows the host's own page, which contains the app in a frame, and the host's panel beside it. */
export const isHostPage = ({ location }: Window): boolean => location.pathname === HOST_PAGE_PATH;

/** Leaves the app's page and opens the host's page, which loads the app's page again in its frame. */
export function openHostPage(appWindow: Window): void {
  const { pathname, search, hash } = appWindow.location;
  const appPath = pathname + search + hash;
  appWindow.stop(); // do not load the rest of the app's page
  appWindow.location.replace(`${HOST_PAGE_PATH}?page=${encodeURIComponent(appPath)}`);
}

/**
 * Adds the app's frame and the panel to the host's page. Because of the frame, the panel does not change the layout of
 * the app's page.
 */
export function fillHostPage(hostWindow: Window): void {
  const { document } = hostWindow;
  const style = document.createElement('style');
  style.textContent = css;
  document.head.append(style);

  const appFrame = document.createElement('iframe');
  appFrame.src = readAppUrl(hostWindow.location);
  appFrame.title = 'Quillbay';
  const storage = openStorage(() => hostWindow.localStorage);
  const device = createDevice({ storage, events: hostWindow });
  // The stored state also tells if this computer was too slow for the app. Forget that, because the user may have
  // switched on the browser's hardware acceleration since then.
  device.set({ ownLoad: NORMAL_DEVICE_LOAD });
  const fetcher = hostWindow.fetch.bind(hostWindow);
  document.body.append(appFrame, createPanel({ document, device, frame: appFrame, storage, fetcher }));
  appFrame.focus();
  hostWindow.setInterval(() => copyAddressAndTitle(appFrame, hostWindow), ADDRESS_CHECK_MS);
}

/** Returns the URL of the app's page that the frame has to show. For URLs of other web sites, returns the home page. */
function readAppUrl({ search, origin }: Location): string {
  const appPath = new URLSearchParams(search).get('page') ?? '/';
  if (!URL.canParse(appPath, origin)) return '/';
  const url = new URL(appPath, origin);
  return url.origin === origin ? url.href : '/';
}

/** Makes the host's page show the address and the title of the app's page, so that the user can reload or copy them. */
function copyAddressAndTitle(appFrame: HTMLIFrameElement, { document, location, history }: Window): void {
  const appUrl = appFrame.contentWindow?.location.href;
  if (appUrl?.startsWith(location.origin) && appUrl !== location.href) history.replaceState(null, '', appUrl);
  document.title = appFrame.contentDocument?.title || 'Quillbay';
}
