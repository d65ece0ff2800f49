/*
 * Turns elements of the web page's sheet into native rows through an ordered table, in which a CSS
 * selector, sometimes with a condition, is paired with a function that builds the rows. Many of
 * these functions call back into the reader they receive, so the conversion descends the element
 * tree while ids and styles come from that one reader. Route rows take their data from JSON in
 * attributes, most others from visible text. Narrow selectors must stand before broad ones:
 * `.app-route-stops li` would lose its time if the rule for `li` came first. Elements that no rule
 * fits are left to the container fallback at the end.
 */
import { buttonRowOf, choiceRowOf, departureRowOf, fieldRowOf } from './control-rows';
import { isDisabled } from './controls';
import { encodeFlightImage } from './pictures';
import { ariaLabelOf, jsonIn, type NativeRowReader, textIn, textOf } from './reading';
import type { NativeTransportRow } from './records';

/**
 * Rules that convert the elements of the web page's bottom sheet, which is the panel in front of the map, to rows of
 * the native page.
 */

export const FIELD_SELECTOR = 'select, input, textarea';
/**
 * Part of the excluded selectors below; otherwise the rule for `button, a` would give this button
 * a row among the others.
 */
export const FLIGHT_SUBMIT = '#app-transport-flight-input [type="submit"]';
export const PLAN_OR_START_BUTTONS =
  '[data-rail-action="plan"], [data-rail-action="start"], [data-rail-action="start-journey"], [data-transport-action="road-navigate"]';

/**
 * Elements that get no row in the native page, because it does not show them or shows them elsewhere. The native page
 * is a list of rows, which are created from the elements of this web page.
 */
export const EXCLUDED_SELECTOR = [
  '[hidden], [aria-hidden="true"], svg, img, script, style, option, optgroup',
  '.app-select-trigger, .app-date-trigger, .app-dropdown-dismiss, .app-transport-basemap-credit',
  '[data-sheet-title], [data-sheet-hint]',
  '.app-origin-station-choice, .app-public-bus-guide, .app-road-footer',
  '.app-transport-selection-card:not(.app-transport-controls)',
  PLAN_OR_START_BUTTONS,
  FLIGHT_SUBMIT,
].join();

const INFO_CONTROL = '[data-rail-action="route-info"], [data-transport-action="road-info"]';
const EDIT_CONTROL = '[data-rail-action="edit-stations"], [data-transport-action="road-terminal"]';
/**
 * Anchored at the start, so only a status that begins with one of these phrases counts as a hint.
 * It is tested on the result of `textOf`, whose trimming keeps indentation in the markup from
 * defeating the anchor.
 */
const LOOKUP_HINT = /^(輸入班號與日期|已帶入航班|請搜尋您輸入的班號)/;

/** Creates one row, several rows or, with null, no row for the element. */
type CreateRow = (element: Element, reader: NativeRowReader) => NativeTransportRow | NativeTransportRow[] | null;

/** Converts the elements that match `selector` and, if there is one, meet the `condition`. */
type Rule = { selector: string; toRows: CreateRow; condition?: (element: Element) => boolean };

/**
 * Returning null still counts as a fitting rule: the element disappears with all its content,
 * instead of reaching a later rule or the container fallback.
 */
const skipElement: CreateRow = () => null;
/**
 * The row is created even if `children` is empty, unlike in `containerRowOf`.
 */
const createGroupRow =
  (type: string): CreateRow =>
  (element, { childRows }) => ({ type, children: childRows(element) });
/**
 * `text` and `time` are selectors, not the texts themselves. The first match inside the element is
 * read, and a missing one gives an empty string, so the row always has both fields.
 */
const createTimedRow =
  (type: string, text: string, time: string): CreateRow =>
  (element) => ({ type, text: textIn(element, text), time: textIn(element, time) });
/**
 * A missing attribute, invalid JSON and the JSON value `null` all give no row, so `make` can rely
 * on having a record.
 */
const createRowFromJson =
  (
    attribute: string,
    make: (record: object, element: Element, reader: NativeRowReader) => NativeTransportRow,
  ): CreateRow =>
  (element, reader) => {
    const record = jsonIn(element, attribute);
    return record ? make(record, element, reader) : null;
  };
/**
 * Whitespace is collapsed before the check, so an element that holds only line breaks and spaces
 * gets no row.
 */
const createRowFromText =
  (make: (text: string, element: Element, reader: NativeRowReader) => NativeTransportRow): CreateRow =>
  (element, reader) => {
    const text = textOf(element);
    return text ? make(text, element, reader) : null;
  };

/**
 * While the element is closed, only its summary is sent. Opening it changes the `open` attribute,
 * which the page's observer watches, so the next update reads the content too.
 */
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

/**
 * The `!` relies on the condition of the rule that uses this function, which requires an info
 * control. The edit control may be missing, because `rowsOf` accepts null.
 */
const createRouteHeadingRow: CreateRow = (element, { idOf, rowsOf }) => {
  const info = element.querySelector(INFO_CONTROL)!;
  const infoRow = { type: 'button', id: idOf(info), text: ariaLabelOf(info) || '說明' };
  const children = [infoRow, ...rowsOf(element.querySelector(EDIT_CONTROL))];
  return { type: 'routeHeading', text: textIn(element, 'h3'), children };
};

/** The first rule that fits an element is used. */
export const ROW_RULES: readonly Rule[] = [
  { selector: '.app-skeleton', toRows: (element) => ({ type: 'skeleton', text: ariaLabelOf(element) || '讀取中' }) },
  {
    selector: '.app-road-route-step',
    // Without valid JSON the spread adds nothing, and a row with only its type remains. The JSON
    // is spread last, so a `type` key in it would replace `roadStep`.
    toRows: (element) => ({ type: 'roadStep', ...jsonIn(element, 'data-road-step') }),
  },
  {
    selector: '.app-transit-identity',
    toRows: (element) => ({ type: 'transitIdentity', ...jsonIn(element, 'data-transit-identity') }),
  },
  { selector: '.app-guidance-station', toRows: createTimedRow('guidanceStation', 'h3', 'span') },
  { selector: '.app-guidance-trip-footer', toRows: createTimedRow('guidanceLine', 'span', 'strong') },
  { selector: '.app-guidance-eta-row', toRows: createTimedRow('etaLine', 'strong', 'small') },
  {
    selector: '.app-route-overview',
    toRows: createRowFromJson('data-route-overview', (segments) => ({ type: 'routeOverview', segments })),
  },
  { selector: '.app-route-timeline', toRows: createGroupRow('routeTimeline') },
  {
    selector: '.app-route-point',
    toRows: createRowFromJson('data-route-point', (point) => ({ type: 'routePoint', ...point })),
  },
  {
    selector: '.app-route-step',
    toRows: createRowFromJson('data-route-segment', (step, element, { rowsOf }) => ({
      type: 'routeStep',
      ...step,
      stops: rowsOf(element.querySelector('details'))[0] ?? null,
    })),
  },
  { selector: '.app-route-stops li', toRows: createTimedRow('routeStop', 'span', 'time') },
  {
    selector: '#app-transport-lookup-status',
    toRows: skipElement,
    // Any other status, such as a failed search, goes on to the later rules and stays visible.
    condition: (element) => LOOKUP_HINT.test(textOf(element)),
  },
  { selector: '.app-rail-direction > h4', toRows: skipElement },
  {
    selector: '.app-transport-flight-identity',
    // The image is an empty string until it has loaded. The page listens for `load` events in the
    // capture phase, since they don't bubble, and then reads the rows again with the image.
    toRows: (element) => ({
      type: 'flightIdentity',
      text: textIn(element, 'strong'),
      airline: textIn(element, 'small'),
      image: encodeFlightImage(element),
    }),
  },
  { selector: '.app-select-control', toRows: (element, reader) => fieldRowOf(element.querySelector('select'), reader) },
  { selector: '.app-rail-train-row', toRows: departureRowOf },
  {
    selector: '.app-transport-list > button, .app-transport-airports > button, .app-transport-flight-result',
    toRows: choiceRowOf,
  },
  {
    selector: 'label',
    // Label and field become a single row, built from the first field in the label. A label
    // without a field goes on to the later rules.
    toRows: (label, reader) => fieldRowOf(label.querySelector(FIELD_SELECTOR), reader),
    condition: (label) => label.querySelector(FIELD_SELECTOR) !== null,
  },
  { selector: FIELD_SELECTOR, toRows: fieldRowOf },
  {
    selector: '.app-dropdown-option[data-guidance-action], .app-dropdown-option[data-mixed-action]',
    // Must stay above the rule for `button, a`, which would also fit options that are buttons or
    // links.
    toRows: (element, { idOf }) => ({
      type: 'modalOption',
      id: idOf(element),
      text: textOf(element),
      disabled: isDisabled(element),
    }),
  },
  { selector: 'button, a', toRows: buttonRowOf },
  { selector: 'details', toRows: createDetailsRow },
  {
    selector: 'h1, h2, h3, h4, h5, h6',
    toRows: createRowFromText((text, element, { styleOf }) => ({
      type: 'title',
      text,
      style: styleOf(element, { fontSize: 17, fontWeight: 600 }),
      level: Number(element.tagName[1]),
    })),
  },
  {
    selector: '.app-transport-map-routes-heading',
    toRows: createRouteHeadingRow,
    // The next rule has the same class in its selector, so a heading without an info control
    // becomes a plain `heading` group.
    condition: (element) => element.querySelector(INFO_CONTROL) !== null,
  },
  {
    selector: '.app-transport-map-routes-heading, .app-transport-map-context-heading, .app-transport-flight-route',
    toRows: createGroupRow('heading'),
  },
  {
    selector: '.app-transport-item-title',
    // The icon is collected here because `svg` is among the excluded selectors and gets no row of
    // its own. Only `path` shapes with a `d` attribute are included.
    toRows: (element, { childRows }) => ({
      type: 'iconTitle',
      icon: [...element.querySelectorAll('svg path')].map((path) => path.getAttribute('d')).filter(Boolean),
      children: childRows(element),
    }),
  },
  {
    selector: '.app-transport-controls, .app-transport-time-controls, .app-transport-flight-form',
    toRows: createGroupRow('grid'),
  },
  { selector: '.app-transport-origin-heading', toRows: createGroupRow('heading') },
  {
    selector: '.app-transport-origin-search',
    // Marks copies of the direct child rows; rows nested deeper are not marked.
    toRows: (element, { childRows }) => ({
      type: 'originSearch',
      children: childRows(element).map((row) => ({ ...row, compact: true })),
    }),
  },
  {
    selector: '.app-guidance-access-card > .app-transport-actions',
    // The first two rows share one `actions` row and the others follow it as separate rows. Four
    // buttons give `actions` with two children, then two single rows.
    toRows: (element, { childRows }) => {
      const rows = childRows(element);
      return [{ type: 'actions', children: rows.slice(0, 2) }, ...rows.slice(2)];
    },
  },
  { selector: '.app-transport-origin > .app-transport-actions', toRows: createGroupRow('actions') },
  { selector: '.app-transport-input-tabs', toRows: createGroupRow('tabs') },
  { selector: '.app-road-parking-options', toRows: createGroupRow('parkingPills') },
  {
    selector: '[data-road-options]',
    toRows: (element, { childRows }) => ({
      type: 'roadOptions',
      layout: element.getAttribute('data-road-options'),
      children: childRows(element),
    }),
  },
  { selector: '.app-transport-map-route-options', toRows: createGroupRow('routes') },
  { selector: '.app-transport-plan-method-host', toRows: (element, { childRows }) => childRows(element) },
  {
    selector: '.app-transport-airport-tabs, .app-transport-method-tabs',
    // Both kinds of tabs share the type `chips`, so this flag is what tells them apart.
    toRows: (element, { childRows }) => ({
      type: 'chips',
      methodPicker: element.matches('.app-transport-method-tabs'),
      children: childRows(element),
    }),
  },
  { selector: '[role="alert"]', toRows: createRowFromText((text) => ({ type: 'error', text })) },
  {
    selector: 'p, small, strong, span, time, dt, dd, li, summary',
    toRows: createRowFromText((text, element, { styleOf }) =>
      element.matches('strong')
        ? { type: 'emphasis', text, style: styleOf(element, { fontSize: 16 }) }
        : { type: 'note', text, style: styleOf(element) },
    ),
    // These rows hold plain text, so a control inside would be reduced to its label and could not
    // be pressed. A list item with a button therefore goes to `containerRowOf`, which converts its
    // children.
    condition: (element) => !element.querySelector(`button, a, ${FIELD_SELECTOR}`),
  },
];

const CARDS = '.app-transport-card, .app-guidance-trip-card, .app-transport-map-context, .app-transport-summary';
const LISTS = '.app-transport-list, .app-transport-airports';

/**
 * Cards are tested first, so an element that matches both selectors is a card.
 */
function containerTypeOf(element: Element): 'card' | 'list' | 'stack' {
  if (element.matches(CARDS)) return 'card';
  return element.matches(LISTS) ? 'list' : 'stack';
}

/**
 * Creates the row for an element that matches none of the `ROW_RULES`: a card, list or stack with the rows of its
 * children or, without children, a note with its text.
 */
export const containerRowOf: CreateRow = (element, { childRows, styleOf }) => {
  const children = childRows(element);
  // The radius of 16 applies only if the computed value is not a number: `0px` stays 0, while an
  // empty value gives 16 instead of the general default of 12.
  if (children.length) return { style: styleOf(element, { radius: 16 }), type: containerTypeOf(element), children };
  // The text content of a select joins the labels of all its options, so an element whose field
  // gave no row must not fall back to a note.
  const hasField = element.querySelector(`${FIELD_SELECTOR}, option, .app-select-control`) !== null;
  const text = textOf(element);
  return text && !hasField ? { type: 'note', text } : null;
};
