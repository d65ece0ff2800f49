import { createDevice } from '../native/device';
import { openStorage } from '../native/storage';
import { createPanel } from './panel';
import css from './panel.css?inline';

const FRAME_PATH = '/__host/frame';
const ADDRESS_CHECK_MS = 500;

export const isHostFrame = ({ location }: Window): boolean => location.pathname === FRAME_PATH;

/** Leaves the app's page and opens the host's own page, which shows the app's page in a frame. */
export function enterHostFrame(page: Window): void {
  const { pathname, search, hash } = page.location;
  page.stop(); // the page will be loaded again in the frame
  page.location.replace(`${FRAME_PATH}?page=${encodeURIComponent(pathname + search + hash)}`);
}

/**
 * Shows the app's page in a frame, with the host's panel beside it. Because of the frame, the panel does not change the
 * page's layout.
 */
export function fillHostFrame(page: Window): void {
  const { document, location, history } = page;
  const requestedPage = new URLSearchParams(location.search).get('page') ?? '/';
  const requestedUrl = URL.canParse(requestedPage, location.origin)
    ? new URL(requestedPage, location.origin)
    : undefined;
  const style = document.createElement('style');
  style.textContent = css;
  const frame = document.createElement('iframe');
  frame.src = requestedUrl?.origin === location.origin ? requestedUrl.href : '/';
  frame.title = 'Quillbay';
  const storage = openStorage(() => page.localStorage);
  const device = createDevice({ storage, events: page });
  // forget an earlier overload: the user may have switched on the browser's hardware acceleration since then
  device.set({ ownLoad: 0 });
  document.head.append(style);
  document.body.append(frame, createPanel({ document, device, frame, storage, fetcher: page.fetch.bind(page) }));
  frame.focus();

  // Keep the window's address equal to that of the frame, so that the user can reload or copy it.
  page.setInterval(() => {
    const shown = frame.contentWindow?.location.href;
    if (shown?.startsWith(location.origin) && shown !== location.href) history.replaceState(null, '', shown);
    document.title = frame.contentDocument?.title || 'Quillbay';
  }, ADDRESS_CHECK_MS);
}
