/*
 * Shows a modal dialog with notes about the data behind routes and times, and with links to
 * sources. `createRouteInfoDialog` builds the frame and its listeners once, and `open` fills in
 * the title and text before showing it. The variable `opener` lasts from `open` to the `close`
 * event, so that focus can return to the element that led here. A click on a source link closes
 * the dialog and is handed to `onExternal`.
 */
import { escapeHtml, safeLink } from '../../core/text';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';

export const ROUTE_INFO_DIALOG_ID = 'app-transport-route-info-dialog';
const TITLE = '路線與資料說明';

const railDataNotes = {
  source: '班次來源：交通部 TDX。表定時間、班距與推估抵達時間僅供參考，請以車站公告為準。',
  accuracy: '即時資料過期或離線時停止倒數；定位推估不代表列車實際身份。',
};
const REFERENCE_NOTE = '此日期／時間目前僅提供路線與車程參考，不使用現在班次推估指定時段的抵達時間。';
const SEVERAL_TRANSPORT_MODES_NOTE =
  '班次與路線來源：交通部 TDX。表定時間、班距與推估抵達時間僅供參考；搭乘與轉乘請依現場資訊確認。';

/**
 * Without `notes`, standard texts are shown. `mixed` selects those for journeys with several means of transport, and
 * `referenceOnly` adds that the times are not for the chosen day.
 */
export type RouteInfo = {
  title?: string;
  notes?: readonly string[];
  sources?: readonly { label: string; url: string }[];
  referenceOnly?: boolean;
  mixed?: boolean;
};

const routeInfoNotes = ({ referenceOnly, mixed: usesSeveralTransportModes }: RouteInfo = {}): string[] => [
  ...(referenceOnly ? [REFERENCE_NOTE] : []),
  usesSeveralTransportModes ? SEVERAL_TRANSPORT_MODES_NOTE : railDataNotes.source,
  railDataNotes.accuracy,
];

export type RouteInfoDialog = ReturnType<typeof createRouteInfoDialog>;

/** The dialog that explains where routes and times come from. */
export function createRouteInfoDialog({
  id = ROUTE_INFO_DIALOG_ID,
  onExternal,
}: {
  id?: string;
  onExternal?: (url: string) => void;
} = {}) {
  const { dialog, panel, signal, close, dispose } = createPanelDialog({
    id,
    className: 'app-explanation-dialog',
    placement: 'center',
  });
  dialog.setAttribute('aria-describedby', `${id}-copy`);
  panel.innerHTML = `${sheetHeadingMarkup(`${id}-title`, TITLE, 'aria-label="關閉"')}<div id="${id}-copy" class="app-dropdown-options app-transport-route-info-copy"></div>`;
  let opener: HTMLElement | null = null;

  function open(info: RouteInfo = {}, from: HTMLElement | null = null): void {
    // While the dialog is open, a further call changes neither its text nor `opener`. Once the
    // signal is aborted the listeners below are gone, so the dialog must not open again.
    if (signal.aborted || dialog.open) return;
    opener = from;
    // An empty `notes` list counts as given and shows no paragraphs, whereas an empty `title`
    // falls back to `TITLE`.
    const notes = (info.notes ?? routeInfoNotes(info)).map((note) => `<p>${escapeHtml(note)}</p>`);
    const links = (info.sources ?? [])
      .filter(({ url }) => safeLink(url).startsWith('https:'))
      .map(({ label, url }) => `<a href="${escapeHtml(url)}" data-info-source>${escapeHtml(label)} ↗</a>`);
    panel.querySelector('h2')!.textContent = info.title || TITLE;
    // The copy container must remain the last child of the panel, because it is found by position
    // and not by its id.
    panel.lastElementChild!.innerHTML = [...notes, ...links].join('');
    dialog.showModal();
  }

  // One listener on the dialog serves all links, since `open` replaces them and listeners on the
  // links themselves would be lost.
  function onClick(event: MouseEvent): void {
    const target = event.target as Element;
    const link = target.closest<HTMLAnchorElement>('a[data-info-source]');
    if (link) {
      // Keeps the browser from following the link itself. Without an `onExternal` callback, the
      // click just closes the dialog.
      event.preventDefault();
      close();
      onExternal?.(link.href);
    } else if (target.closest('.app-dropdown-dismiss')) {
      close();
    }
  }

  function onClose(): void {
    // The opener may have been removed from the page by a new rendering in the meantime; then
    // focus is left alone.
    if (opener?.isConnected) opener.focus({ preventScroll: true });
    opener = null;
  }

  dialog.addEventListener('click', onClick, { signal });
  dialog.addEventListener('close', onClose, { signal });
  return { open, close, dispose };
}
