import { isCoolingDown } from './control-rows';
import { type ControlRegistry, isDisabled } from './controls';
import { type RowReader, rowStyleOf, textIn, textOf } from './reading';
import type { NativeTransportModal, NativeTransportRow } from './records';
import {
  containerRowOf,
  EXCLUDED_SELECTOR,
  FIELD_SELECTOR,
  FLIGHT_SUBMIT,
  ROW_RULES,
  START_CONTROLS,
} from './row-rules';

const MIRRORED_DIALOGS = [
  'app-transport-choice-dialog',
  'app-transport-guidance-correction',
  'app-transport-mixed-station-dialog',
  'app-transport-route-info-dialog',
  'app-transport-road-info-dialog',
];
const HIDDEN_STATION_CARD = '.app-rail-planner[data-rail-view="routes"] .app-rail-station-card';
const CHOICE_GROUP_TYPES = ['tabs', 'chips', 'routes', 'parkingPills'];

/**
 * Creates a reader, which converts elements of the page to rows. It stores the styles of the elements, so create a new
 * one each time.
 */
export function createRowReader({ idOf }: Pick<ControlRegistry, 'idOf'>): RowReader {
  const styles = new Map<Element, CSSStyleDeclaration>();

  function getCachedStyle(element: Element): CSSStyleDeclaration {
    if (!styles.has(element)) styles.set(element, getComputedStyle(element));
    return styles.get(element)!;
  }

  function rowsOf(element: Element | null | undefined): NativeTransportRow[] {
    if (!element || element.matches(EXCLUDED_SELECTOR)) return [];
    if (!element.matches(FIELD_SELECTOR) && getCachedStyle(element).display === 'none') return [];
    const rule = ROW_RULES.find(({ selector, applies }) => element.matches(selector) && (applies?.(element) ?? true));
    const toRows = rule?.toRows ?? containerRowOf;
    return [toRows(element, reader) ?? []].flat();
  }

  const reader: RowReader = {
    rowsOf,
    idOf,
    childRows: (element) => [...(element?.children ?? [])].flatMap(rowsOf),
    styleOf: (element, fallbacks) => rowStyleOf(element ? getCachedStyle(element) : {}, fallbacks),
  };
  return reader;
}

export const isGuidanceShown = (page: HTMLElement): boolean => page.dataset.transportGuidance === 'true';
const areInputsShown = (page: HTMLElement): boolean =>
  !isGuidanceShown(page) && page.dataset.transportImmersive !== 'true';

export const isAwaitingFlight = (page: HTMLElement): boolean =>
  page.dataset.transportAwaitingFlight === 'true' ||
  (areInputsShown(page) && page.querySelector('#app-transport-flight-input:not([hidden])') !== null);

function findMainButton(page: HTMLElement): Element | undefined {
  const findShown = (selector: string) =>
    [...page.querySelectorAll(selector)].filter((one) => !one.closest('[hidden]'));
  return (
    findShown('.app-transport-fixed-actions > button')[0] ??
    findShown(START_CONTROLS).find((control) => !control.closest(HIDDEN_STATION_CARD))
  );
}

const footerRowOf = (button: Element, { idOf, styleOf }: RowReader): NativeTransportRow => ({
  type: 'button',
  stickyFooter: true,
  primary: true,
  id: idOf(button),
  text: textOf(button),
  disabled: isDisabled(button),
  cooldown: isCoolingDown(button),
  style: styleOf(button),
});

/** Makes the button in the footer the primary one. All other buttons become secondary, except choices and links. */
function applyButtonRoles(rows: NativeTransportRow[], parentType = ''): void {
  for (const row of rows) {
    if (row.children) applyButtonRoles(row.children, row.type);
    if (row.type !== 'button') continue;
    const isFooterButton = row.stickyFooter === true;
    row.primary = isFooterButton;
    const hasOwnLook = CHOICE_GROUP_TYPES.includes(parentType) || row.link || row.routeCard || row.roadCard;
    row.secondary = !row.primary && !hasOwnLook;
    if (row.secondary) row.centered = true;
  }
}

/** `notice` is the latest message of the guidance to the user. */
export type SheetContext = { hasAirport: boolean; notice: string };

function tabRows(page: HTMLElement, { rowsOf }: RowReader): NativeTransportRow[] {
  if (!areInputsShown(page)) return [];
  const tabBars = ['.app-transport-input-tabs', '.app-transport-airport-tabs'];
  return tabBars.flatMap((selector) => rowsOf(page.querySelector(selector)));
}

export function sheetRows(
  page: HTMLElement,
  reader: RowReader,
  { hasAirport, notice }: SheetContext,
): NativeTransportRow[] {
  const isWaitingForFlight = isAwaitingFlight(page);
  const body = page.querySelector<HTMLElement>('#app-transport-body');
  const isBodyShown = body !== null && !body.hidden && !isWaitingForFlight && hasAirport;
  const sections = [...(page.querySelector('.app-transport-sheet-scroll')?.children ?? [])];
  const shownSections = sections.filter((section) => section !== body || isBodyShown);
  const rows = [...tabRows(page, reader), ...shownSections.flatMap(reader.rowsOf)];

  const mainButton = isWaitingForFlight ? page.querySelector(FLIGHT_SUBMIT) : isBodyShown && findMainButton(page);
  if (mainButton) rows.push(footerRowOf(mainButton, reader));
  if (notice && isGuidanceShown(page)) rows.unshift({ type: 'note', text: notice, style: { fontSize: 16 } });
  applyButtonRoles(rows);
  return rows;
}

export function readOpenDialog({ idOf, childRows }: RowReader): NativeTransportModal | null {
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
