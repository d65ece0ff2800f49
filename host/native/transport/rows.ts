// Converts the rows of a native transport page to markup. `data-kind` is the action that a press on an element reports.

import { asRecord } from '../../../app/src/core/readers';
import { escapeHtml } from '../../../app/src/core/text';
import type { NativeTransportRow as Row } from '../../../app/src/transport/native/records';

type RenderRow = (row: Row) => string;

const toArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Renders a text in an element. Renders nothing if there is no text. */
const renderText = (tagName: 'strong' | 'small' | 'span', text: unknown): string =>
  text ? `<${tagName}>${escapeHtml(text)}</${tagName}>` : '';

/** Returns those of the names that are true in the row. They are used as classes, or as attributes without a value. */
const trueFields = (row: Row, names: readonly string[]): string => names.filter((name) => row[name]).join(' ');

const renderContainer = (row: Row, content: string, className = ''): string =>
  `<div class="${escapeHtml(row.type)} ${className}">${content}</div>`;

/** Renders a main text with a small one beside it. */
const renderLine = (row: Row, mainText: unknown, sideText: unknown): string =>
  renderContainer(row, renderText('strong', mainText) + renderText('small', sideText), 'line');

/**
 * Put between the paths of an icon when they are joined into one. A path can begin with a relative move, which would
 * otherwise start where the previous path ended.
 */
const MOVE_TO_ORIGIN = 'M0 0';

/** Renders an icon. `paths` is one outline or several, or missing if the row has no icon. */
function renderIcon(paths: unknown): string {
  const outline = Array.isArray(paths) ? paths.join(MOVE_TO_ORIGIN) : paths;
  return outline ? `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${escapeHtml(outline)}"/></svg>` : '';
}

function renderButton(row: Row, content: string, kind: 'click' | 'toggle' = 'click'): string {
  const className = `${row.type} ${trueFields(row, ['primary', 'link', 'routeCard'])}`;
  const attributes = [
    `id="${escapeHtml(row.id)}"`,
    `class="${escapeHtml(className)}"`,
    `data-kind="${kind}"`,
    `aria-pressed="${Boolean(row.selected || row.open)}"`,
    trueFields(row, ['disabled']),
  ];
  return `<button ${attributes.join(' ')}>${content}</button>`;
}

/** Renders the summary of a route on its button. */
function renderCard(card: Record<string, unknown>): string {
  const details = [card.eta, card.route, card.meta, card.subtitle, card.status];
  return renderText('strong', card.title) + details.map((text) => renderText('small', text)).join('');
}

function buttonRow(row: Row): string {
  const card = asRecord(row.routeCard ?? row.roadCard);
  const text = toArray(row.lines).join(' ') || row.text;
  const content = card.title ? renderCard(card) : renderText('span', text);
  const leadingIcon = row.routeCard ? '' : renderIcon(row.icon);
  return renderButton(row, leadingIcon + content + renderIcon(row.trailingIcon));
}

function choiceRow(row: Row): string {
  const texts = renderText('strong', row.text) + renderText('small', row.subtitle);
  return renderButton(row, renderIcon(row.icon) + texts + renderIcon(row.trailingIcon));
}

/** Renders a heading that shows or hides the rows below it. */
function detailsRow(row: Row): string {
  const heading = renderText('span', `${row.open ? '▾' : '▸'} ${row.text}`);
  return renderContainer(row, renderButton(row, heading, 'toggle') + rowsMarkup(row.children));
}

/** Renders the label around a field. */
const renderLabelled = (row: Row, field: string): string => `<label>${renderText('small', row.text)}${field}</label>`;

/**
 * Returns the attributes of a field. The screen reads `data-value` to set the field's value, and `data-submit` to find
 * the button that the Enter key presses.
 */
function fieldAttributes(row: Row): string {
  const attributes = [
    `id="${escapeHtml(row.id)}"`,
    `aria-label="${escapeHtml(row.text)}"`,
    `data-value="${escapeHtml(row.value)}"`,
    `data-submit="${escapeHtml(row.submitId)}"`,
    trueFields(row, ['disabled', 'checked']),
  ];
  return attributes.join(' ');
}

function renderInput(row: Row, type: 'text' | 'date' | 'time' | 'checkbox'): string {
  const placeholder = escapeHtml(row.placeholder);
  const maxLength = Number(row.maxLength);
  const input = `<input type="${type}" ${fieldAttributes(row)} placeholder="${placeholder}" maxlength="${maxLength}">`;
  return renderLabelled(row, input);
}

function selectRow(row: Row): string {
  const options = toArray(row.options).map((option) => {
    const { value, text, disabled } = asRecord(option);
    return `<option value="${escapeHtml(value)}" ${disabled ? 'disabled' : ''}>${escapeHtml(text)}</option>`;
  });
  return renderLabelled(row, `<select ${fieldAttributes(row)}>${options.join('')}</select>`);
}

function textRow(row: Row): string {
  const { fontSize = 14, fontWeight = 400, color = 'inherit' } = row.style ?? {};
  const style = `font-size:${fontSize}px;font-weight:${fontWeight};color:${color}`;
  return `<p style="${escapeHtml(style)}">${escapeHtml(row.text)}</p>`;
}

/** Renders a ride of a route: the stops where it begins and ends, and between them its line and the other stops. */
function renderRide(row: Row): string {
  const operator = asRecord(row.system).name;
  const line = [operator, row.route, row.headsign].filter(Boolean).join(' · ');
  const otherStops = row.stops ? rowsMarkup([row.stops as Row]) : '';
  const boardingStop = renderLine({ type: 'stop' }, row.from, row.time);
  const exitStop = renderLine({ type: 'stop' }, row.to, row.endTime);
  return boardingStop + renderText('small', line) + otherStops + exitStop;
}

function routeStepRow(row: Row): string {
  const content = row.walking ? renderText('small', row.title) : renderRide(row);
  return `<div class="routeStep" style="border-color:${escapeHtml(row.color)}">${content}</div>`;
}

function routeOverviewRow(row: Row): string {
  const labels = toArray(row.segments).map((segment) => asRecord(segment).label);
  return renderContainer(row, renderText('small', labels.join(' › ')));
}

function flightIdentityRow(row: Row): string {
  const image = row.image ? `<img alt="" src="${escapeHtml(row.image)}">` : '';
  return renderContainer(row, image + renderText('strong', row.text) + renderText('small', row.airline), 'line');
}

const timedRow = (row: Row): string => renderLine(row, row.text, row.time);

const headingRow = (row: Row): string =>
  renderContainer(row, renderIcon(row.icon) + renderText('strong', row.text) + rowsMarkup(row.children), 'line');

/** Renders a row as its text, followed by its children. */
const plainRow = (row: Row): string => renderContainer(row, renderText('span', row.text) + rowsMarkup(row.children));

/** The functions that render a row, by its type. Rows of all other types are rendered by `plainRow`. */
const ROW_TYPES: Readonly<Record<string, RenderRow>> = {
  button: buttonRow,
  modalOption: buttonRow,
  choice: choiceRow,
  details: detailsRow,
  select: selectRow,
  field: (row) => renderInput(row, 'text'),
  date: (row) => renderInput(row, 'date'),
  time: (row) => renderInput(row, 'time'),
  switch: (row) => renderInput(row, 'checkbox'),
  title: textRow,
  note: textRow,
  emphasis: textRow,
  heading: headingRow,
  routeHeading: headingRow,
  iconTitle: headingRow,
  guidanceStation: timedRow,
  guidanceLine: timedRow,
  etaLine: timedRow,
  routeStop: timedRow,
  routePoint: (row) => renderLine(row, row.name, row.time),
  roadStep: (row) => renderLine(row, `${row.number ?? ''} ${row.text ?? ''}`, row.distance),
  transitIdentity: (row) => renderLine(row, `${asRecord(row.system).name ?? ''} ${row.route ?? ''}`, row.time),
  departure: (row) => renderLine(row, `${row.service} ${row.destination}`, `${row.main} ${row.note}`),
  routeStep: routeStepRow,
  routeOverview: routeOverviewRow,
  flightIdentity: flightIdentityRow,
};

export function rowsMarkup(rows: readonly Row[] = []): string {
  const renderRow: RenderRow = (row) => {
    const render = Object.hasOwn(ROW_TYPES, row.type) ? ROW_TYPES[row.type]! : plainRow;
    return render(row);
  };
  return rows.map(renderRow).join('');
}
