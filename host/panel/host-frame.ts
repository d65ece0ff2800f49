import { createDevice } from '../native/device';
import { createPanel } from './panel';
import css from './panel.css?inline';

const ADDRESS_CHECK_MS = 500;

/** Shows the page that was asked for in a frame, with the host's strip beside it. */
export function openHostFrame(page: Window): void {
  const { document, location, history } = page;
  page.stop(); // the rest of this markup belongs to the page in the frame
  const style = document.createElement('style');
  style.textContent = css;
  const frame = document.createElement('iframe');
  frame.src = location.href;
  frame.title = 'Quillbay';
  const device = createDevice({ storage: page.localStorage, events: page });
  const body = document.createElement('body');
  body.append(
    frame,
    createPanel({ document, device, frame, storage: page.localStorage, fetcher: page.fetch.bind(page) }),
  );
  document.head.replaceChildren(style);
  document.body?.remove();
  document.documentElement.append(body);
  frame.focus();

  // reloading the window, or keeping its address, must lead back to the page that is shown
  page.setInterval(() => {
    const shown = frame.contentWindow?.location.href;
    if (shown?.startsWith(location.origin) && shown !== location.href) history.replaceState(null, '', shown);
    document.title = frame.contentDocument?.title || 'Quillbay';
  }, ADDRESS_CHECK_MS);
}
