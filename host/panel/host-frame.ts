import { createDevice } from '../native/device';
import { openStorage } from '../native/storage';
import { createPanel } from './panel';
import css from './panel.css?inline';

const FRAME_PATH = '/__host/frame';
const ADDRESS_CHECK_MS = 500;

export const isHostFrame = ({ location }: Window): boolean => location.pathname === FRAME_PATH;

/** Replaces the page with the host's own page, which shows the replaced one in a frame. */
export function enterHostFrame(page: Window): void {
  const { pathname, search, hash } = page.location;
  page.stop(); // nothing of this page needs to load
  page.location.replace(`${FRAME_PATH}?page=${encodeURIComponent(pathname + search + hash)}`);
}

/** Shows the page in a frame beside the host's panel, so that the panel does not change its layout. */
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
  device.set({ ownLoad: 0 }); // measured again, because the browser may use a graphics card by now
  document.head.append(style);
  document.body.append(frame, createPanel({ document, device, frame, storage, fetcher: page.fetch.bind(page) }));
  frame.focus();

  // The window's address follows that of the frame, so that it can be reloaded or copied.
  page.setInterval(() => {
    const shown = frame.contentWindow?.location.href;
    if (shown?.startsWith(location.origin) && shown !== location.href) history.replaceState(null, '', shown);
    document.title = frame.contentDocument?.title || 'Quillbay';
  }, ADDRESS_CHECK_MS);
}
