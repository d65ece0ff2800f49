import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { escapeHtml } from '../../../app/src/core/text';
import { morphHTML } from '../../../app/src/runtime/page/morph-html';
import type { NativeTransportPage, TransportAction } from '../../../app/src/transport/native/records';
import { drawPlainMap } from './plain-map';
import { rowsMarkup } from './rows';
import css from './screen.css?inline';

export type ScreenAction = Omit<TransportAction, 'session'>;
export type TravellerPosition = { position: GeoPoint | null; heading: number | null; status: string };

/** Events on the native screen that must not reach the web page below it. */
const OWN_EVENTS = ['click', 'input', 'change', 'keydown', 'pointerdown', 'pointerup', 'touchstart', 'touchend'];

function screenMarkup(
  { headerTitle, rows, modal, map }: NativeTransportPage,
  where: TravellerPosition,
  drawing: string,
): string {
  const walk = map.target && where.position ? '<button data-kind="route-summary">步行時間</button>' : '';
  const sheet = modal
    ? `<section class="modal" role="dialog" aria-label="${escapeHtml(modal.title)}"><div><div class="line"><h2>${escapeHtml(modal.title)}</h2><button id="${escapeHtml(modal.id)}" data-kind="close-dialog">關閉</button></div>${rowsMarkup(modal.rows)}</div></section>`
    : '';
  return `<header><button data-kind="back" aria-label="返回">‹</button><h1>${escapeHtml(headerTitle)}</h1></header>
<figure>${drawing}<figcaption><small>${escapeHtml(where.status)}</small>${walk}<button data-kind="location">定位</button></figcaption></figure>
<main>${rowsMarkup(rows.filter((row) => !row.stickyFooter))}</main><footer>${rowsMarkup(rows.filter((row) => row.stickyFooter))}</footer>${sheet}`;
}

/**
 * Creates a native screen that covers the web page. The page sends what to show, and `report` receives what the user
 * does.
 */
export function createTransportScreen(document: Document, report: (action: ScreenAction) => void) {
  const host = document.createElement('quillbay-transport');
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `<style>${css}</style><dialog></dialog>`;
  const screen = root.querySelector('dialog')!;
  let map: ReturnType<typeof drawPlainMap> | undefined;
  let shown: NativeTransportPage | undefined;

  function onClick({ target, clientX, clientY }: MouseEvent): void {
    const pressed = (target as Element).closest<HTMLElement | SVGSVGElement>('[data-kind]');
    if (pressed instanceof SVGSVGElement) {
      const { x, y } = new DOMPoint(clientX, clientY).matrixTransform(pressed.getScreenCTM()!.inverse());
      report({ kind: 'map-point', point: map!.positionAt(x, y) });
    } else if (pressed) report({ kind: pressed.dataset.kind as ScreenAction['kind'], id: pressed.id });
  }

  function onValue({ target, type }: Event): void {
    const { id, value, checked, type: fieldType } = target as HTMLInputElement;
    const commit = type === 'change';
    if (commit || fieldType === 'text') report({ kind: 'value', id, value, checked, commit });
  }

  screen.addEventListener('click', onClick);
  screen.addEventListener('input', onValue);
  screen.addEventListener('change', onValue);
  screen.addEventListener('keydown', (event) => {
    const id = event.target instanceof HTMLInputElement && event.target.dataset.submit;
    // Wait, so that the field's "change" event is reported before the click. After the click, it would undo what the
    // click has started.
    if (event.key === 'Enter' && !event.isComposing && id) setTimeout(report, 0, { kind: 'click', id });
    if (event.key !== 'Escape') return;
    event.preventDefault();
    report(shown?.modal ? { kind: 'close-dialog', id: shown.modal.id } : { kind: 'back' });
  });
  for (const name of OWN_EVENTS) host.addEventListener(name, (event) => event.stopPropagation());

  return {
    show(page: NativeTransportPage, where: TravellerPosition): void {
      map = drawPlainMap({ map: page.map, ...where });
      morphHTML(screen, screenMarkup(page, where, map.markup));
      for (const field of screen.querySelectorAll<HTMLInputElement>('[data-value]'))
        if (field !== root.activeElement || field.type !== 'text') field.value = field.dataset.value!;
      for (const [name, colour] of Object.entries(page.theme)) screen.style.setProperty(`--${name}`, colour);
      screen.style.colorScheme = page.dark ? 'dark' : 'light';
      if (!host.isConnected) document.documentElement.append(host);
      // When the page opens a new dialog, reopen this screen, so that it is again above that dialog.
      if (page.modal && page.modal.id !== shown?.modal?.id) screen.close();
      if (!screen.open) screen.showModal();
      if (page.stage !== shown?.stage) screen.querySelector('main')!.scrollTop = 0;
      shown = page;
    },
    hide(): void {
      screen.close();
      host.remove();
      shown = undefined;
    },
  };
}
