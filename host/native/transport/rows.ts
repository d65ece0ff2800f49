// Creates the HTML for the rows of the transport screen, which the Android app draws natively. When the user presses an
// element, its `data-kind` attribute is reported as the action.

import { asRecord } from '../../../app/src/core/readers';
import { escapeHtml } from '../../../app/src/core/text';
import type { NativeTransportRow as Row } from '../../../app/src/transport/native/records';

type RenderRow = (row: Row) => string;

const toArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Renders a text in an element. Renders nothing if there is no text. */
const renderText = (tagName: 'strong' | 'small' | 'span', text: unknown): string =>
  text ? `<${tagName}>${escapeHtml(text)}</${tagName}>` : '';

const renderContainer = (row: Row, content: string, className = ''): string =>
  `<div class="${escapeHtml(row.type)} ${className}">${content}</div>`;

/** Renders a main text with a small one beside it. */
const renderTextPair = (row: Row, mainText: unknown, sideText: unknown): string =>
  renderContainer(row, renderText('strong', mainText) + renderText('small', sideText), 'line');

/** Renders an icon. `icon` is the path of its outline, or several of them. Without any, renders nothing. */
function renderIcon(icon: unknown): string {
  const outlines = (Array.isArray(icon) ? icon : [icon]).filter(Boolean);
  if (outlines.length === 0) return '';
  const paths = outlines.map((outline) => `<path d="${escapeHtml(outline)}"/>`);
  return `<svg viewBox="0 0 24 24" aria-hidden="true">${paths.join('')}</svg>`;
}

function renderButton(row: Row, content: string, kind: 'click' | 'toggle' = 'click'): string {
  const classNames = [row.type, ...['primary', 'link', 'routeCard'].filter((name) => row[name])];
  const isPressed = Boolean(row.selected || row.open);
  const attributes = [
    `id="${escapeHtml(row.id)}"`,
    `class="${escapeHtml(classNames.join(' '))}"`,
    `data-kind="${kind}"`,
    `aria-pressed="${isPressed}"`,
    row.disabled ? 'disabled' : '',
  ];
  return `<button ${attributes.join(' ')}>${content}</button>`;
}

/** Renders the summary of a route on its button. */
function renderCard(card: Record<string, unknown>): string {
  const details = [card.eta, card.route, card.meta, card.subtitle, card.status];
  return renderText('strong', card.title) + details.map((text) => renderText('small', text)).join('');
}

/** Renders a button with a text, or with the summary of a route: by public transport, or by road. */
function renderButtonRow(row: Row): string {
  const { routeCard: transitCard, roadCard } = row;
  const card = asRecord(transitCard ?? roadCard);
  const text = toArray(row.lines).join(' ') || row.text;
  const content = card.title ? renderCard(card) : renderText('span', text);
  // a route by public transport can have several operators, and `icon` only belongs to the first
  const leadingIcon = transitCard ? '' : renderIcon(row.icon);
  return renderButton(row, leadingIcon + content + renderIcon(row.trailingIcon));
}

function renderChoice(row: Row): string {
  const texts = renderText('strong', row.text) + renderText('small', row.subtitle);
  return renderButton(row, renderIcon(row.icon) + texts + renderIcon(row.trailingIcon));
}

/** Renders a heading that shows or hides the rows below it. */
function renderDetails(row: Row): string {
  const heading = renderText('span', `${row.open ? '▾' : '▸'} ${row.text}`);
  return renderContainer(row, renderButton(row, heading, 'toggle') + renderRows(row.children));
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
    row.disabled ? 'disabled' : '',
    row.checked ? 'checked' : '',
  ];
  return attributes.join(' ');
}

function renderInput(row: Row, type: 'text' | 'date' | 'time' | 'checkbox'): string {
  const placeholder = `placeholder="${escapeHtml(row.placeholder)}"`;
  const maxLength = row.maxLength ? `maxlength="${Number(row.maxLength)}"` : '';
  return renderLabelled(row, `<input type="${type}" ${fieldAttributes(row)} ${placeholder} ${maxLength}>`);
}

function renderSelect(row: Row): string {
  const options = toArray(row.options).map((option) => {
    const { value, text, disabled } = asRecord(option);
    return `<option value="${escapeHtml(value)}" ${disabled ? 'disabled' : ''}>${escapeHtml(text)}</option>`;
  });
  return renderLabelled(row, `<select ${fieldAttributes(row)}>${options.join('')}</select>`);
}

function renderStyledText(row: Row): string {
  const { fontSize = 14, fontWeight = 400, color = 'inherit' } = row.style ?? {};
  const style = `font-size:${fontSize}px;font-weight:${fontWeight};color:${color}`;
  return `<p style="${escapeHtml(style)}">${escapeHtml(row.text)}</p>`;
}

const renderStop = (name: unknown, time: unknown): string => renderTextPair({ type: 'stop' }, name, time);

/** Renders a ride of a route: the stops where it begins and ends, and between them its service and the other stops. */
function renderRide(row: Row): string {
  const { from, time, to, endTime, route, headsign, stops: intermediateStopsRow } = row;
  const operator = asRecord(row.system).name;
  const service = [operator, route, headsign].filter(Boolean).join(' · ');
  const intermediateStops = intermediateStopsRow ? renderRow(intermediateStopsRow as Row) : '';
  return renderStop(from, time) + renderText('small', service) + intermediateStops + renderStop(to, endTime);
}

function renderRouteStep(row: Row): string {
  const content = row.walking ? renderText('small', row.title) : renderRide(row);
  return `<div class="routeStep" style="border-color:${escapeHtml(row.color)}">${content}</div>`;
}

function renderRouteOverview(row: Row): string {
  const labels = toArray(row.segments).map((segment) => asRecord(segment).label);
  return renderContainer(row, renderText('small', labels.join(' › ')));
}

function renderFlightIdentity(row: Row): string {
  const image = row.image ? `<img alt="" src="${escapeHtml(row.image)}">` : '';
  return renderContainer(row, image + renderText('strong', row.text) + renderText('small', row.airline), 'line');
}

const renderTextWithTime = (row: Row): string => renderTextPair(row, row.text, row.time);

const renderHeading = (row: Row): string =>
  renderContainer(row, renderIcon(row.icon) + renderText('strong', row.text) + renderRows(row.children), 'line');

/** Renders a row as its text, followed by its children. */
const renderPlainRow = (row: Row): string =>
  renderContainer(row, renderText('span', row.text) + renderRows(row.children));

/** The functions that render a row, by its type. Rows of all other types are rendered by `renderPlainRow`. */
const RENDERERS: Readonly<Record<string, RenderRow>> = {
  button: renderButtonRow,
  modalOption: renderButtonRow,
  choice: renderChoice,
  details: renderDetails,
  select: renderSelect,
  field: (row) => renderInput(row, 'text'),
  date: (row) => renderInput(row, 'date'),
  time: (row) => renderInput(row, 'time'),
  switch: (row) => renderInput(row, 'checkbox'),
  title: renderStyledText,
  note: renderStyledText,
  emphasis: renderStyledText,
  heading: renderHeading,
  routeHeading: renderHeading,
  iconTitle: renderHeading,
  guidanceStation: renderTextWithTime,
  guidanceLine: renderTextWithTime,
  etaLine: renderTextWithTime,
  routeStop: renderTextWithTime,
  routePoint: (row) => renderTextPair(row, row.name, row.time),
  roadStep: (row) => renderTextPair(row, `${row.number ?? ''} ${row.text ?? ''}`, row.distance),
  transitIdentity: (row) => renderTextPair(row, `${asRecord(row.system).name ?? ''} ${row.route ?? ''}`, row.time),
  departure: (row) => renderTextPair(row, `${row.service} ${row.destination}`, `${row.main} ${row.note}`),
  routeStep: renderRouteStep,
  routeOverview: renderRouteOverview,
  flightIdentity: renderFlightIdentity,
};

function renderRow(row: Row): string {
  const render = Object.hasOwn(RENDERERS, row.type) ? RENDERERS[row.type]! : renderPlainRow;
  return render(row);
}

export const renderRows = (rows: readonly Row[] = []): string => rows.map(renderRow).join('');
