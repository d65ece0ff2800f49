import { buttonRowOf, choiceRowOf, departureRowOf, fieldRowOf } from './control-rows';
import { isDisabled } from './controls';
import { encodeFlightImage } from './pictures';
import { ariaLabelOf, jsonIn, type RowReader, textIn, textOf } from './reading';
import type { NativeTransportRow } from './records';

/** Rules that convert the sheet's elements to native rows. */

export const FIELD_SELECTOR = 'select, input, textarea';
export const FLIGHT_SUBMIT = '#app-transport-flight-input [type="submit"]';
export const START_CONTROLS =
  '[data-rail-action="plan"], [data-rail-action="start"], [data-rail-action="start-journey"], [data-transport-action="road-navigate"]';

/** Elements that the native page doesn't need or shows elsewhere. */
export const EXCLUDED_SELECTOR = [
  '[hidden], [aria-hidden="true"], svg, img, script, style, option, optgroup',
  '.app-select-trigger, .app-date-trigger, .app-dropdown-dismiss, .app-transport-basemap-credit',
  '[data-sheet-title], [data-sheet-hint]',
  '.app-origin-station-choice, .app-public-bus-guide, .app-road-footer',
  '.app-transport-selection-card:not(.app-transport-controls)',
  START_CONTROLS,
  FLIGHT_SUBMIT,
].join();

const INFO_CONTROL = '[data-rail-action="route-info"], [data-transport-action="road-info"]';
const EDIT_CONTROL = '[data-rail-action="edit-stations"], [data-transport-action="road-terminal"]';
const LOOKUP_HINT = /^(輸入班號與日期|已帶入航班|請搜尋您輸入的班號)/;

type CreateRow = (element: Element, reader: RowReader) => NativeTransportRow | NativeTransportRow[] | null;

/** Applies to elements that match the selector and, if given, pass the test `applies`. */
type Rule = readonly [selector: string, make: CreateRow, applies?: (element: Element) => unknown];

const skipElement: CreateRow = () => null;
const createGroupRow =
  (type: string): CreateRow =>
  (element, { childRows }) => ({ type, children: childRows(element) });
const createTimedRow =
  (type: string, text: string, time: string): CreateRow =>
  (element) => ({ type, text: textIn(element, text), time: textIn(element, time) });
const createRowFromJson =
  (attribute: string, make: (record: object, element: Element, reader: RowReader) => NativeTransportRow): CreateRow =>
  (element, reader) => {
    const record = jsonIn(element, attribute);
    return record && make(record, element, reader);
  };
const createRowFromText =
  (make: (text: string, element: Element, reader: RowReader) => NativeTransportRow): CreateRow =>
  (element, reader) => {
    const text = textOf(element);
    return text ? make(text, element, reader) : null;
  };

const createDetailsRow: CreateRow = (element, { idOf, rowsOf }) => {
  const open = element.hasAttribute('open');
  const content = open ? [...element.children].filter((child) => !child.matches('summary')) : [];
  return {
    type: 'details',
    id: idOf(element),
    text: textIn(element, 'summary'),
    open,
    children: content.flatMap(rowsOf),
  };
};

const createRouteHeadingRow: CreateRow = (element, { idOf, rowsOf }) => {
  const info = element.querySelector(INFO_CONTROL)!;
  const infoRow = { type: 'button', id: idOf(info), text: ariaLabelOf(info) || '說明' };
  const children = [infoRow, ...rowsOf(element.querySelector(EDIT_CONTROL))];
  return { type: 'routeHeading', text: textIn(element, 'h3'), children };
};

/** The first matching rule is used. */
export const ROW_RULES: readonly Rule[] = [
  ['.app-skeleton', (element) => ({ type: 'skeleton', text: ariaLabelOf(element) || '讀取中' })],
  ['.app-road-route-step', (element) => ({ type: 'roadStep', ...jsonIn(element, 'data-road-step') })],
  ['.app-transit-identity', (element) => ({ type: 'transitIdentity', ...jsonIn(element, 'data-transit-identity') })],
  ['.app-guidance-station', createTimedRow('guidanceStation', 'h3', 'span')],
  ['.app-guidance-trip-footer', createTimedRow('guidanceLine', 'span', 'strong')],
  ['.app-guidance-eta-row', createTimedRow('etaLine', 'strong', 'small')],
  [
    '.app-route-overview',
    createRowFromJson('data-route-overview', (segments) => ({ type: 'routeOverview', segments })),
  ],
  ['.app-route-timeline', createGroupRow('routeTimeline')],
  ['.app-route-point', createRowFromJson('data-route-point', (point) => ({ type: 'routePoint', ...point }))],
  [
    '.app-route-step',
    createRowFromJson('data-route-segment', (step, element, { rowsOf }) => ({
      type: 'routeStep',
      ...step,
      stops: rowsOf(element.querySelector('details'))[0] ?? null,
    })),
  ],
  ['.app-route-stops li', createTimedRow('routeStop', 'span', 'time')],
  ['#app-transport-lookup-status', skipElement, (element) => LOOKUP_HINT.test(textOf(element))],
  ['.app-rail-direction > h4', skipElement],
  [
    '.app-transport-flight-identity',
    (element) => ({
      type: 'flightIdentity',
      text: textIn(element, 'strong'),
      airline: textIn(element, 'small'),
      image: encodeFlightImage(element),
    }),
  ],
  ['.app-select-control', (element, reader) => fieldRowOf(element.querySelector('select'), reader)],
  ['.app-rail-train-row', departureRowOf],
  ['.app-transport-list > button, .app-transport-airports > button, .app-transport-flight-result', choiceRowOf],
  [
    'label',
    (label, reader) => fieldRowOf(label.querySelector(FIELD_SELECTOR), reader),
    (label) => label.querySelector(FIELD_SELECTOR),
  ],
  [FIELD_SELECTOR, fieldRowOf],
  [
    '.app-dropdown-option[data-guidance-action], .app-dropdown-option[data-mixed-action]',
    (element, { idOf }) => ({
      type: 'modalOption',
      id: idOf(element),
      text: textOf(element),
      disabled: isDisabled(element),
    }),
  ],
  ['button, a', buttonRowOf],
  ['details', createDetailsRow],
  [
    'h1, h2, h3, h4, h5, h6',
    createRowFromText((text, element, { styleOf }) => ({
      type: 'title',
      text,
      style: styleOf(element, { fontSize: 17, fontWeight: 600 }),
      level: Number(element.tagName[1]),
    })),
  ],
  ['.app-transport-map-routes-heading', createRouteHeadingRow, (element) => element.querySelector(INFO_CONTROL)],
  [
    '.app-transport-map-routes-heading, .app-transport-map-context-heading, .app-transport-flight-route',
    createGroupRow('heading'),
  ],
  [
    '.app-transport-item-title',
    (element, { childRows }) => ({
      type: 'iconTitle',
      icon: [...element.querySelectorAll('svg path')].map((path) => path.getAttribute('d')).filter(Boolean),
      children: childRows(element),
    }),
  ],
  ['.app-transport-controls, .app-transport-time-controls, .app-transport-flight-form', createGroupRow('grid')],
  ['.app-transport-origin-heading', createGroupRow('heading')],
  [
    '.app-transport-origin-search',
    (element, { childRows }) => ({
      type: 'originSearch',
      children: childRows(element).map((row) => ({ ...row, compact: true })),
    }),
  ],
  [
    '.app-guidance-access-card > .app-transport-actions',
    (element, { childRows }) => {
      const rows = childRows(element);
      return [{ type: 'actions', children: rows.slice(0, 2) }, ...rows.slice(2)];
    },
  ],
  ['.app-transport-origin > .app-transport-actions', createGroupRow('actions')],
  ['.app-transport-input-tabs', createGroupRow('tabs')],
  ['.app-road-parking-options', createGroupRow('parkingPills')],
  [
    '[data-road-options]',
    (element, { childRows }) => ({
      type: 'roadOptions',
      layout: element.getAttribute('data-road-options'),
      children: childRows(element),
    }),
  ],
  ['.app-transport-map-route-options', createGroupRow('routes')],
  ['.app-transport-plan-method-host', (element, { childRows }) => childRows(element)],
  [
    '.app-transport-airport-tabs, .app-transport-method-tabs',
    (element, { childRows }) => ({
      type: 'chips',
      methodPicker: element.matches('.app-transport-method-tabs'),
      children: childRows(element),
    }),
  ],
  ['[role="alert"]', createRowFromText((text) => ({ type: 'error', text }))],
  [
    'p, small, strong, span, time, dt, dd, li, summary',
    createRowFromText((text, element, { styleOf }) =>
      element.matches('strong')
        ? { type: 'emphasis', text, style: styleOf(element, { fontSize: 16 }) }
        : { type: 'note', text, style: styleOf(element) },
    ),
    (element) => !element.querySelector(`button, a, ${FIELD_SELECTOR}`),
  ],
];

const CARDS = '.app-transport-card, .app-guidance-trip-card, .app-transport-map-context, .app-transport-summary';
const LISTS = '.app-transport-list, .app-transport-airports';

/** Creates the row for an element that matches no rule. */
export const containerRowOf: CreateRow = (element, { childRows, styleOf }) => {
  const children = childRows(element);
  if (children.length) {
    const type = element.matches(CARDS) ? 'card' : element.matches(LISTS) ? 'list' : 'stack';
    return { style: styleOf(element, { radius: 16 }), type, children };
  }
  const text = element.querySelector(`${FIELD_SELECTOR}, option, .app-select-control`) ? '' : textOf(element);
  return text ? { type: 'note', text } : null;
};
