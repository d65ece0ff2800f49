/*
 * Reads single controls of the web page into plain row records with their texts, icon paths, state
 * flags and styles, and leaves the page as it is. Callers pass a reader: its `idOf` names the
 * control, so that a later action can refer to it, and its `styleOf` takes fallback values for the
 * kind of row. Choices, buttons and departures always give a row, while a form field may give
 * null. For fields, the label, the visible trigger button and the submit button are looked up
 * around the control, because the control alone doesn't hold them.
 */
import { isDisabled, isSubmitButton } from './controls';
import { svgShapePaths } from './pictures';
import { ariaLabelOf, jsonIn, type NativeRowReader, type StyleFallbacks, textIn, textOf } from './reading';
import type { NativeRowStyle, NativeTransportRow } from './records';

/**
 * On Android, the native app draws the transport page as a list of rows. This file creates the rows for buttons,
 * selects and input fields.
 */

const NON_LABEL_SELECTOR =
  'select, option, optgroup, input, textarea, button, svg, [aria-hidden="true"], .app-select-control, .app-transport-time-field';
/**
 * Used if `maxLength` isn't positive, as the DOM reports -1 when the attribute is missing. An
 * input with a limit of 3 keeps 3. The default in `enterValue` is 200, so a text within this limit
 * isn't cut there.
 */
const DEFAULT_MAX_LENGTH = 160;
const TIME_FIELD_HEIGHT = 48;

/**
 * Applies to buttons outside all the groups below.
 */
const BUTTON_STYLE: StyleFallbacks = { height: 44 };
/**
 * The keys are selectors for a button's group. An entry replaces `BUTTON_STYLE` and isn't merged
 * with it, so each one needs its own height.
 */
const GROUP_STYLES: Readonly<Record<string, StyleFallbacks>> = {
  '.app-transport-input-tabs': { fontSize: 16, radius: 0, height: 52, borderWidth: 0 },
  '.app-transport-airport-tabs': { radius: 24, height: 40 },
  '.app-transport-method-tabs': { fontSize: 13, radius: 20, height: 44, borderWidth: 0 },
};

/**
 * In an HTML document, `nodeName` is lower case for SVG elements but upper case for HTML elements.
 * Text nodes may be passed too.
 */
const isIcon = (node: Node): boolean => node.nodeName.toLowerCase() === 'svg';

/** Returns the path of the icon at the end of a control. Empty if the control has only one icon, which is in front. */
function trailingIconOf(icons: Element[]): string {
  if (icons.length < 2) return '';
  // Only the first path of the last icon is read. An icon without a path counts as no trailing
  // icon.
  return icons.at(-1)!.querySelector('path')?.getAttribute('d') ?? '';
}

/** Whether the plan button is disabled and counts down the seconds until the server accepts the next request. */
export const isInCooldown = (button: Element): boolean => button.matches('[data-journey-waiting="true"]');

/**
 * Without a `strong` element, the title is the text of the whole element, which then includes the
 * subtitle. Only icons that are direct children count towards the trailing icon, whereas
 * `buttonRowOf` counts nested ones as well.
 */
export function choiceRowOf(element: Element, { idOf, styleOf }: NativeRowReader): NativeTransportRow {
  const titleElement = element.querySelector('strong');
  const subtitleElement = element.querySelector('small');
  return {
    type: 'choice',
    card: element.matches('.app-transport-flight-result'),
    id: idOf(element),
    text: textOf(titleElement) || textOf(element),
    subtitle: textOf(subtitleElement),
    disabled: isDisabled(element),
    icon: svgShapePaths(element),
    trailingIcon: trailingIconOf([...element.children].filter(isIcon)),
    style: styleOf(element, { height: 82, radius: 0 }),
    titleStyle: styleOf(titleElement ?? element, { fontSize: 15 }),
    subtitleStyle: styleOf(subtitleElement ?? element, { fontSize: 12 }),
  };
}

export function buttonRowOf(element: Element, { idOf, styleOf }: NativeRowReader): NativeTransportRow {
  // `closest` also tests the button itself. If several selectors match, the first key of
  // `GROUP_STYLES` wins, not the nearest group.
  const group = Object.keys(GROUP_STYLES).find((selector) => element.closest(selector));
  const styledParts = element.matches('.app-transport-map-route-option') ? [...element.children] : [];
  // `text` is never empty, while `lines` splits the same content by child node. Comment nodes are
  // left out there because they have text content of their own. A button with the text A, an icon
  // and a `small` with B gives the lines A and B.
  return {
    type: 'button',
    routeCard: jsonIn(element, 'data-route-card'),
    roadCard: jsonIn(element, 'data-road-card'),
    cooldown: isInCooldown(element),
    id: idOf(element),
    text: textOf(element) || ariaLabelOf(element) || '開啟',
    icon: svgShapePaths(element),
    centered: element.matches('.app-transport-actions > button, .app-guidance-access-card button'),
    trailingIcon: trailingIconOf([...element.querySelectorAll('svg')]),
    styledLines: styledParts
      .filter((part) => !isIcon(part))
      .map((part) => ({ text: textOf(part), style: styleOf(part, { fontSize: part.matches('strong') ? 17 : 12 }) })),
    lines: [...element.childNodes]
      .filter((node) => node.nodeType !== Node.COMMENT_NODE && !isIcon(node))
      .map(textOf)
      .filter(Boolean),
    selected: element.matches('[aria-selected="true"], [aria-pressed="true"]'),
    disabled: isDisabled(element),
    link: element.matches('.app-transport-location-link, .app-transport-map-routes-heading > button'),
    style: styleOf(element, group ? GROUP_STYLES[group] : BUTTON_STYLE),
    primary:
      element.matches('.primary, .app-transport-map-start, [data-rail-action="plan"], [data-rail-action="start"]') ||
      isSubmitButton(element),
  };
}

/**
 * The row has no id, so no action can refer to it. Until the time is filled in, a loading text
 * takes its place.
 */
export function departureRowOf(element: Element, { styleOf }: NativeRowReader): NativeTransportRow {
  const service = element.querySelector('.app-rail-service');
  return {
    type: 'departure',
    service: textOf(service),
    destination: textIn(element, '.app-rail-train-destination'),
    main: textIn(element, '.app-rail-train-time strong') || '讀取中',
    note: textIn(element, '.app-rail-train-time small'),
    serviceStyle: styleOf(service, { fontSize: 12, radius: 6 }),
    style: styleOf(element),
  };
}

function labelTextOf(control: Element): string {
  // Works on a copy, since the nested controls are removed next and the page must keep them.
  // Otherwise the label of a select would contain the text of all its options.
  const copy = control.closest('label')?.cloneNode(true) as Element | undefined;
  for (const part of copy?.querySelectorAll(NON_LABEL_SELECTOR) ?? []) part.remove();
  return textOf(copy) || ariaLabelOf(control);
}

/**
 * Goes by selectors and not by `type`, because pickers store their values in hidden inputs.
 */
function pickerTypeOf(control: Element): 'date' | 'time' | undefined {
  if (control.matches('#app-transport-flight-date, [data-trip-date]')) return 'date';
  if (control.matches('[data-trip-time]')) return 'time';
  return undefined;
}

/** Returns the button that the web page shows in place of the control. It opens the control's menu or calendar. */
function findTriggerButton(control: Element): Element | null {
  const menuButton = control.closest('.app-select-control')?.querySelector('.app-select-trigger');
  if (menuButton) return menuButton;
  // The calendar button must directly follow its input. A trigger elsewhere is ignored, and the
  // control's own style is used.
  const nextElement = control.nextElementSibling;
  const hasPickerButton = pickerTypeOf(control) !== undefined && nextElement?.matches('.app-date-trigger');
  return hasPickerButton ? nextElement : null;
}

/** Returns the style of the control or, if the web page shows a button in its place, the style of that button. */
function controlStyleOf(control: Element, { styleOf }: NativeRowReader): NativeRowStyle {
  const visibleControl = findTriggerButton(control) ?? control;
  const style = styleOf(visibleControl, { fontSize: control.matches('input[type="search"]') ? 16 : 14 });
  const timeField = control.closest('.app-transport-time-field');
  if (!timeField) return style;
  // the border and the background belong to the frame around the time field
  const { radius, borderWidth, borderColor, background } = styleOf(timeField);
  // The frame's values come last so that they replace those of the control, even where they are
  // undefined.
  return { ...style, radius, borderWidth, borderColor, background, height: TIME_FIELD_HEIGHT };
}

/**
 * `option.disabled` tells only about the option itself, so a disabled group must be checked
 * separately.
 */
function describeOption(option: HTMLOptionElement) {
  const group = option.closest('optgroup');
  return {
    value: option.value,
    text: textOf(option),
    group: group?.getAttribute('label') ?? '',
    disabled: option.disabled || group?.disabled === true,
  };
}

export function fieldRowOf(element: Element | null, reader: NativeRowReader): NativeTransportRow | null {
  if (!element) return null;
  const control = element as HTMLInputElement;
  const pickerType = pickerTypeOf(control);
  // Hidden inputs give no row unless they belong to a date or time picker, which the user can
  // change.
  if (control.type === 'hidden' && !pickerType) return null;
  // The search button of the origin field takes precedence over the submit button of the form.
  const submit =
    control.closest('.app-transport-origin-search')?.querySelector('[data-rail-action="search-origin"]') ??
    control.form?.querySelector('[type="submit"]');
  const common = {
    id: reader.idOf(control),
    submitId: submit ? reader.idOf(submit) : '',
    text: labelTextOf(control),
    value: control.value ?? '',
    disabled: isDisabled(control),
    style: controlStyleOf(control, reader),
    captionStyle: reader.styleOf(control.closest('label') ?? control, { fontSize: 12 }),
  };
  // Selects return here, so their rows have no `checked`, `placeholder` or `maxLength`.
  if (element instanceof HTMLSelectElement) {
    const searchable = element.hasAttribute('data-station-search');
    return { ...common, type: 'select', searchable, options: [...element.options].map(describeOption) };
  }
  // The picker type comes first, since the `type` of such an input is only `hidden`.
  return {
    ...common,
    type: pickerType ?? (control.type === 'checkbox' ? 'switch' : 'field'),
    checked: control.checked === true,
    placeholder: control.placeholder ?? '',
    keyboard: control.type === 'search' ? 'search' : 'text',
    maxLength: control.maxLength > 0 ? control.maxLength : DEFAULT_MAX_LENGTH,
  };
}
