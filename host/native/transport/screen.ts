import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { escapeHtml } from '../../../app/src/core/text';
import { morphHTML } from '../../../app/src/runtime/page/morph-html';
import type {
  NativeTransportModal,
  NativeTransportPage,
  TransportAction,
} from '../../../app/src/transport/native/records';
import { drawPlainMap } from './plain-map';
import { renderRows } from './rows';
import css from './screen.css?inline';

export type ScreenAction = Omit<TransportAction, 'session'>;
export type TravellerPosition = { position: GeoPoint | null; heading: number | null; status: string };

type TransportScreenOptions = {
  document: Document;
  /** Receives what the user does on the screen. */
  report: (action: ScreenAction) => void;
  /** Called when the user asks how long the walk to the next target takes. */
  onMeasureWalk: () => void;
};

/** Events on the native screen that must not reach the web page below it. */
const OWN_EVENTS = ['click', 'input', 'change', 'keydown', 'pointerdown', 'pointerup', 'touchstart', 'touchend'];

function renderModal({ id, title, rows }: NativeTransportModal): string {
  const closeButton = `<button id="${escapeHtml(id)}" data-kind="close-dialog">關閉</button>`;
  const heading = `<div class="line"><h2>${escapeHtml(title)}</h2>${closeButton}</div>`;
  return `<section class="modal" role="dialog" aria-label="${escapeHtml(title)}"><div>${heading}${renderRows(rows)}</div></section>`;
}

function renderScreen(page: NativeTransportPage, traveller: TravellerPosition, mapSvg: string): string {
  const canMeasureWalk = page.map.target && traveller.position;
  const walkButton = canMeasureWalk ? '<button data-kind="measure-walk">步行時間</button>' : '';
  const locationButton = '<button data-kind="location">定位</button>';
  const status = `<small>${escapeHtml(traveller.status)}</small>`;
  const footerRows = page.rows.filter((row) => row.stickyFooter);
  const mainRows = page.rows.filter((row) => !row.stickyFooter);
  return `<header><button data-kind="back" aria-label="返回">‹</button><h1>${escapeHtml(page.headerTitle)}</h1></header>
<figure>${mapSvg}<figcaption>${status}${walkButton}${locationButton}</figcaption></figure>
<main>${renderRows(mainRows)}</main><footer>${renderRows(footerRows)}</footer>${page.modal ? renderModal(page.modal) : ''}`;
}

/** Creates a native screen that covers the web page. It shows what the page sends, and reports what the user does. */
export function createTransportScreen({ document, report, onMeasureWalk }: TransportScreenOptions) {
  const host = document.createElement('quillbay-transport');
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `<style>${css}</style><dialog></dialog>`;
  const screen = root.querySelector('dialog')!;
  let map: ReturnType<typeof drawPlainMap> | undefined;
  let shownPage: NativeTransportPage | undefined;

  function reportMapPoint(svg: SVGSVGElement, { clientX, clientY }: MouseEvent): void {
    const { x, y } = new DOMPoint(clientX, clientY).matrixTransform(svg.getScreenCTM()!.inverse());
    report({ kind: 'map-point', point: map!.positionAt(x, y) });
  }

  function onClick(event: MouseEvent): void {
    const pressed = (event.target as Element).closest<HTMLElement | SVGSVGElement>('[data-kind]');
    if (!pressed) return;
    const { kind } = pressed.dataset;
    if (pressed instanceof SVGSVGElement) reportMapPoint(pressed, event);
    else if (kind === 'measure-walk') onMeasureWalk();
    else report({ kind: kind as ScreenAction['kind'], id: pressed.id });
  }

  /** Reports the value of a field. While the user is still typing, only text fields are reported. */
  function onValue({ target, type: eventType }: Event): void {
    const { id, value, checked, type: fieldType } = target as HTMLInputElement;
    const isFinal = eventType === 'change';
    if (isFinal || fieldType === 'text') report({ kind: 'value', id, value, checked, commit: isFinal });
  }

  /** Reports the Enter key in a field as a click on the field's submit button. */
  function onEnterKey({ target }: KeyboardEvent): void {
    const submitButtonId = target instanceof HTMLInputElement ? target.dataset.submit : undefined;
    if (!submitButtonId) return;
    const reportSubmitClick = () => report({ kind: 'click', id: submitButtonId });
    // The browser sends the field's "change" event only after this "keydown" event. Wait for it before reporting the
    // click, because a change that is reported after the click would cancel the click's action.
    setTimeout(reportSubmitClick);
  }

  function onEscape(event: KeyboardEvent): void {
    event.preventDefault(); // the page decides whether the screen closes
    const modal = shownPage?.modal;
    report(modal ? { kind: 'close-dialog', id: modal.id } : { kind: 'back' });
  }

  screen.addEventListener('click', onClick);
  screen.addEventListener('input', onValue);
  screen.addEventListener('change', onValue);
  screen.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) onEnterKey(event);
    if (event.key === 'Escape') onEscape(event);
  });
  for (const name of OWN_EVENTS) host.addEventListener(name, (event) => event.stopPropagation());

  /** Sets the fields to the values that the page has sent, except for a text that the user is typing. */
  function updateFields(): void {
    for (const field of screen.querySelectorAll<HTMLInputElement>('[data-value]')) {
      const isBeingTyped = field === root.activeElement && field.type === 'text';
      if (!isBeingTyped) field.value = field.dataset.value!;
    }
  }

  function applyTheme({ theme, dark }: NativeTransportPage): void {
    for (const [name, colour] of Object.entries(theme)) screen.style.setProperty(`--${name}`, colour);
    screen.style.colorScheme = dark ? 'dark' : 'light';
  }

  return {
    show(page: NativeTransportPage, traveller: TravellerPosition): void {
      map = drawPlainMap({ map: page.map, ...traveller });
      morphHTML(screen, renderScreen(page, traveller, map.markup));
      updateFields();
      applyTheme(page);
      if (!host.isConnected) document.documentElement.append(host);

      // For each new modal, the web page below also opens a dialog element of its own, which covers this screen. Reopen
      // the screen to bring it to the top again.
      const hasNewModal = page.modal && page.modal.id !== shownPage?.modal?.id;
      if (hasNewModal) screen.close();
      if (!screen.open) screen.showModal();

      if (page.stage !== shownPage?.stage) screen.querySelector('main')!.scrollTop = 0;
      shownPage = page;
    },
    hide(): void {
      screen.close();
      host.remove();
      shownPage = undefined;
    },
  };
}
