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

/** Create a new reader each time the page is converted, because a reader caches the elements' styles. */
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
  const shown = (selector: string) => [...page.querySelectorAll(selector)].filter((one) => !one.closest('[hidden]'));
  return (
    shown('.app-transport-fixed-actions > button')[0] ??
    shown(START_CONTROLS).find((control) => !control.closest(HIDDEN_STATION_CARD))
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

/** Marks the footer's button as primary, and all other buttons as secondary, except choices and links. */
function applyButtonRoles(rows: NativeTransportRow[], parentType = ''): void {
  for (const row of rows) {
    if (row.children) applyButtonRoles(row.children, row.type);
    if (row.type !== 'button') continue;
    row.primary = row.stickyFooter === true;
    row.secondary = !(
      row.primary ||
      CHOICE_GROUP_TYPES.includes(parentType) ||
      row.link ||
      row.routeCard ||
      row.roadCard
    );
    if (row.secondary) row.centered = true;
  }
}

/** `notice` is the last notice of the guidance. */
export type SheetContext = { hasAirport: boolean; notice: string };

export function sheetRows(
  page: HTMLElement,
  reader: RowReader,
  { hasAirport, notice }: SheetContext,
): NativeTransportRow[] {
  const isWaiting = isAwaitingFlight(page);
  const body = page.querySelector<HTMLElement>('#app-transport-body');
  const includesBody = body !== null && !body.hidden && !isWaiting && hasAirport;
  const tabs = areInputsShown(page) ? ['.app-transport-input-tabs', '.app-transport-airport-tabs'] : [];
  const sources = [
    ...tabs.map((selector) => page.querySelector(selector)),
    ...(page.querySelector('.app-transport-sheet-scroll')?.children ?? []),
  ];
  const rows = sources.flatMap((source) => (source === body && !includesBody ? [] : reader.rowsOf(source)));

  const main = isWaiting ? page.querySelector(FLIGHT_SUBMIT) : includesBody && findMainButton(page);
  if (main) rows.push(footerRowOf(main, reader));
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
