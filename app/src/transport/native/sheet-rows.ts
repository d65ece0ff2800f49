import { isInCooldown } from './control-rows';
import { type ControlRegistry, isDisabled } from './controls';
import { mustEnterFlight, shownViewOf } from './page-state';
import { type NativeRowReader, rowStyleOf, textIn, textOf } from './reading';
import type { NativeTransportModal, NativeTransportRow } from './records';
import {
  containerRowOf,
  EXCLUDED_SELECTOR,
  FIELD_SELECTOR,
  FLIGHT_SUBMIT,
  PLAN_OR_START_BUTTONS,
  ROW_RULES,
} from './row-rules';

const MIRRORED_DIALOGS = [
  'app-transport-choice-dialog',
  'app-transport-guidance-correction',
  'app-transport-mixed-station-dialog',
  'app-transport-route-info-dialog',
  'app-transport-road-info-dialog',
];
/**
 * Parts of the web page that the user can't see. The station card has no `hidden` attribute: a style sheet hides it
 * while the page shows routes.
 */
const HIDDEN_PARTS = '[hidden], .app-rail-planner[data-rail-view="routes"] .app-rail-station-card';
const CHOICE_GROUP_TYPES = ['tabs', 'chips', 'routes', 'parkingPills'];

/**
 * Creates a reader, which converts elements of the web page to rows of the native page. Create a new one for each
 * update, because a reader caches the styles that it has read.
 */
export function createNativeRowReader({ idOf }: Pick<ControlRegistry, 'idOf'>): NativeRowReader {
  const styles = new Map<Element, CSSStyleDeclaration>();

  function getCachedStyle(element: Element): CSSStyleDeclaration {
    if (!styles.has(element)) styles.set(element, getComputedStyle(element));
    return styles.get(element)!;
  }

  function needsNativeRow(element: Element): boolean {
    if (element.matches(EXCLUDED_SELECTOR)) return false;
    // The web page hides some fields by a style, and shows a button instead that opens the field's menu or calendar.
    // The native page shows the field itself.
    if (element.matches(FIELD_SELECTOR)) return true;
    return getCachedStyle(element).display !== 'none';
  }

  const reader: NativeRowReader = {
    idOf,
    rowsOf(element) {
      if (!element || !needsNativeRow(element)) return [];
      const rule = ROW_RULES.find(
        ({ selector, condition = () => true }) => element.matches(selector) && condition(element),
      );
      const toRows = rule?.toRows ?? containerRowOf;
      const rows = toRows(element, reader);
      if (!rows) return [];
      return Array.isArray(rows) ? rows : [rows];
    },
    childRows: (element) => [...(element?.children ?? [])].flatMap(reader.rowsOf),
    styleOf: (element, fallbacks) => rowStyleOf(element ? getCachedStyle(element) : {}, fallbacks),
  };
  return reader;
}

const footerRowOf = (button: Element, { idOf, styleOf }: NativeRowReader): NativeTransportRow => ({
  type: 'button',
  stickyFooter: true,
  primary: true,
  id: idOf(button),
  text: textOf(button),
  disabled: isDisabled(button),
  cooldown: isInCooldown(button),
  style: styleOf(button),
});

/** Makes the button in the footer the primary one. All other buttons become secondary, except choices and links. */
function applyButtonRoles(rows: NativeTransportRow[], parentType = ''): void {
  for (const row of rows) {
    if (row.children) applyButtonRoles(row.children, row.type);
    if (row.type !== 'button') continue;
    const isFooterButton = row.stickyFooter === true;
    const hasOwnLook = CHOICE_GROUP_TYPES.includes(parentType) || row.link || row.routeCard || row.roadCard;
    row.primary = isFooterButton;
    row.secondary = !isFooterButton && !hasOwnLook;
    if (row.secondary) row.centered = true;
  }
}

function nativeTabRows(page: HTMLElement, { rowsOf }: NativeRowReader): NativeTransportRow[] {
  if (shownViewOf(page) !== 'inputs') return [];
  const tabBars = ['.app-transport-input-tabs', '.app-transport-airport-tabs'];
  return tabBars.flatMap((selector) => rowsOf(page.querySelector(selector)));
}

/** Returns the button for the page's next step: it looks up the flight, plans the trip or starts it. */
function findMainButton(page: HTMLElement, isPageBodyShown: boolean): Element | null {
  if (mustEnterFlight(page)) return page.querySelector(FLIGHT_SUBMIT);
  if (!isPageBodyShown) return null;
  const findVisible = (selector: string): Element | undefined =>
    [...page.querySelectorAll(selector)].find((button) => !button.closest(HIDDEN_PARTS));
  return findVisible('.app-transport-fixed-actions > button') ?? findVisible(PLAN_OR_START_BUTTONS) ?? null;
}

/** `notice` is the latest message of the guidance to the user. */
export type SheetContext = { hasAirport: boolean; notice: string };

/** Converts the web page's bottom sheet, which is the panel over the map, to the rows that the native page displays. */
export function sheetRows(
  page: HTMLElement,
  reader: NativeRowReader,
  { hasAirport, notice }: SheetContext,
): NativeTransportRow[] {
  const body = page.querySelector<HTMLElement>('#app-transport-body');
  const isPageBodyShown = body?.hidden === false && hasAirport && !mustEnterFlight(page);
  const sections = [...(page.querySelector('.app-transport-sheet-scroll')?.children ?? [])];
  const shownSections = isPageBodyShown ? sections : sections.filter((section) => section !== body);
  const rows = [...nativeTabRows(page, reader), ...shownSections.flatMap(reader.rowsOf)];

  const mainButton = findMainButton(page, isPageBodyShown);
  if (mainButton) rows.push(footerRowOf(mainButton, reader));
  if (notice && shownViewOf(page) === 'guidance') rows.unshift({ type: 'note', text: notice, style: { fontSize: 16 } });
  applyButtonRoles(rows);
  return rows;
}

export function readOpenDialog({ idOf, childRows }: NativeRowReader): NativeTransportModal | null {
  const open = [...document.querySelectorAll<HTMLElement>('dialog[open]')];
  const dialog = open.find(({ id }) => MIRRORED_DIALOGS.includes(id));
  if (!dialog) return null;
  return {
    id: idOf(dialog),
    title: textIn(dialog, '.app-dropdown-heading h2'),
    placement: dialog.dataset.placement || 'bottom',
    rows: childRows(dialog.querySelector('.app-dropdown-options')),
  };
}
