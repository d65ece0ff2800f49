// Converts the rows of a native transport page to markup. `data-kind` is the action that a press on an element reports.

import { asRecord } from '../../../app/src/core/readers';
import { escapeHtml } from '../../../app/src/core/text';
import type { NativeTransportRow as Row } from '../../../app/src/transport/native/records';

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const tag = (name: string, text: unknown): string => (text ? `<${name}>${escapeHtml(text)}</${name}>` : '');
const enabledAttributes = (row: Row, ...names: string[]): string => names.filter((name) => row[name]).join(' ');
const wrapRow = (row: Row, content: string, look = ''): string =>
  `<div class="${escapeHtml(row.type)} ${look}">${content}</div>`;
const twoPartRow = (row: Row, main: unknown, aside?: unknown): string =>
  wrapRow(row, tag('strong', main) + tag('small', aside), 'line');

/** Joins the paths of an icon to one. Each path starts from the origin, not from the end of the previous one. */
const BACK_TO_ORIGIN = 'M0 0';

function icon(paths: unknown): string {
  const outline = [paths ?? []].flat().join(BACK_TO_ORIGIN);
  if (!outline) return '';
  return `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${escapeHtml(outline)}"/></svg>`;
}

function pressableRow(row: Row, content: string, kind = 'click'): string {
  const look = `${row.type} ${enabledAttributes(row, 'primary', 'link', 'routeCard')}`;
  return `<button id="${escapeHtml(row.id)}" class="${escapeHtml(look)}" data-kind="${kind}" aria-pressed="${Boolean(row.selected || row.open)}" ${enabledAttributes(row, 'disabled')}>${content}</button>`;
}

function buttonRow(row: Row): string {
  const { title, eta, route, meta, subtitle, status } = asRecord(row.routeCard ?? row.roadCard);
  const lines = listOf(row.lines).join(' ') || row.text;
  const notes = [eta, route, meta, subtitle, status].map((text) => tag('small', text));
  const content = title ? tag('strong', title) + notes.join('') : tag('span', lines);
  return pressableRow(row, (row.routeCard ? '' : icon(row.icon)) + content + icon(row.trailingIcon));
}

const labelledControl = (row: Row, control: string): string => `<label>${tag('small', row.text)}${control}</label>`;
const fieldAttributes = (row: Row): string =>
  `id="${escapeHtml(row.id)}" aria-label="${escapeHtml(row.text)}" data-value="${escapeHtml(row.value)}" data-submit="${escapeHtml(row.submitId)}" ${enabledAttributes(row, 'disabled', 'checked')}`;

const inputRow = (type: string) => (row: Row) =>
  labelledControl(
    row,
    `<input type="${type}" ${fieldAttributes(row)} placeholder="${escapeHtml(row.placeholder)}" maxlength="${Number(row.maxLength)}">`,
  );

function selectRow(row: Row): string {
  const options = listOf(row.options).map((option) => {
    const { value, text, disabled } = asRecord(option);
    return `<option value="${escapeHtml(value)}" ${disabled ? 'disabled' : ''}>${escapeHtml(text)}</option>`;
  });
  return labelledControl(row, `<select ${fieldAttributes(row)}>${options.join('')}</select>`);
}

function textRow(row: Row): string {
  const { fontSize = 14, fontWeight = 400, color = 'inherit' } = row.style ?? {};
  return `<p style="${escapeHtml(`font-size:${fontSize}px;font-weight:${fontWeight};color:${color}`)}">${escapeHtml(row.text)}</p>`;
}

function routeStepRow(row: Row): string {
  const ride = [asRecord(row.system).name, row.route, row.headsign].filter(Boolean).join(' · ');
  const content = row.walking
    ? tag('small', row.title)
    : twoPartRow({ type: 'stop' }, row.from, row.time) +
      tag('small', ride) +
      rowsMarkup(row.stops ? [row.stops as Row] : []) +
      twoPartRow({ type: 'stop' }, row.to, row.endTime);
  return `<div class="routeStep" style="border-color:${escapeHtml(row.color)}">${content}</div>`;
}

const rowWithTime = (row: Row) => twoPartRow(row, row.text, row.time);
const horizontalRow = (row: Row) =>
  wrapRow(row, icon(row.icon) + tag('strong', row.text) + rowsMarkup(row.children), 'line');
const verticalRow = (row: Row) => wrapRow(row, tag('span', row.text) + rowsMarkup(row.children));

/**
 * Functions that create the markup, by the type of the row. Rows of all other types are shown as their text, followed
 * by their children.
 */
const ROWS: Readonly<Record<string, (row: Row) => string>> = {
  button: buttonRow,
  select: selectRow,
  routeStep: routeStepRow,
  modalOption: buttonRow,
  choice: (row) =>
    pressableRow(row, icon(row.icon) + tag('strong', row.text) + tag('small', row.subtitle) + icon(row.trailingIcon)),
  details: (row) =>
    wrapRow(
      row,
      pressableRow(row, tag('span', `${row.open ? '▾' : '▸'} ${row.text}`), 'toggle') + rowsMarkup(row.children),
    ),
  field: inputRow('text'),
  date: inputRow('date'),
  time: inputRow('time'),
  switch: inputRow('checkbox'),
  title: textRow,
  note: textRow,
  emphasis: textRow,
  guidanceStation: rowWithTime,
  guidanceLine: rowWithTime,
  etaLine: rowWithTime,
  routeStop: rowWithTime,
  routePoint: (row) => twoPartRow(row, row.name, row.time),
  roadStep: (row) => twoPartRow(row, `${row.number ?? ''} ${row.text ?? ''}`, row.distance),
  transitIdentity: (row) => twoPartRow(row, `${asRecord(row.system).name ?? ''} ${row.route ?? ''}`, row.time),
  departure: (row) => twoPartRow(row, `${row.service} ${row.destination}`, `${row.main} ${row.note}`),
  routeOverview: (row) =>
    wrapRow(
      row,
      tag(
        'small',
        listOf(row.segments)
          .map((one) => asRecord(one).label)
          .join(' › '),
      ),
    ),
  flightIdentity: (row) =>
    wrapRow(
      row,
      (row.image ? `<img alt="" src="${escapeHtml(row.image)}">` : '') +
        tag('strong', row.text) +
        tag('small', row.airline),
      'line',
    ),
  heading: horizontalRow,
  routeHeading: horizontalRow,
  iconTitle: horizontalRow,
};

export function rowsMarkup(rows: readonly Row[] = []): string {
  return rows.map((row) => (Object.hasOwn(ROWS, row.type) ? ROWS[row.type]! : verticalRow)(row)).join('');
}
