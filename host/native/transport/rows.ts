import { asRecord } from '../../../app/src/core/readers';
import { escapeHtml } from '../../../app/src/core/text';
import type { NativeTransportRow as Row } from '../../../app/src/transport/native/records';

/**
 * Converts the rows of a native transport page to markup. `data-kind` is the action that a press on an element reports.
 */

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const tag = (name: string, text: unknown): string => (text ? `<${name}>${escapeHtml(text)}</${name}>` : '');
const flags = (row: Row, ...names: string[]): string => names.filter((name) => row[name]).join(' ');
const box = (row: Row, content: string, look = ''): string =>
  `<div class="${escapeHtml(row.type)} ${look}">${content}</div>`;
const line = (row: Row, main: unknown, aside?: unknown): string =>
  box(row, tag('strong', main) + tag('small', aside), 'line');

function icon(paths: unknown): string {
  const outline = [paths ?? []].flat().join('M0 0'); // each path starts from the origin
  return outline && `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${escapeHtml(outline)}"/></svg>`;
}

function pressable(row: Row, content: string, kind = 'click'): string {
  const look = `${row.type} ${flags(row, 'primary', 'link', 'routeCard')}`;
  return `<button id="${escapeHtml(row.id)}" class="${escapeHtml(look)}" data-kind="${kind}" aria-pressed="${Boolean(row.selected || row.open)}" ${flags(row, 'disabled')}>${content}</button>`;
}

function button(row: Row): string {
  const { title, eta, route, meta, subtitle, status } = asRecord(row.routeCard ?? row.roadCard);
  const lines = listOf(row.lines).join(' ') || row.text;
  const notes = [eta, route, meta, subtitle, status].map((text) => tag('small', text));
  const content = title ? tag('strong', title) + notes.join('') : tag('span', lines);
  return pressable(row, (row.routeCard ? '' : icon(row.icon)) + content + icon(row.trailingIcon));
}

const labelled = (row: Row, control: string): string => `<label>${tag('small', row.text)}${control}</label>`;
const fieldAttributes = (row: Row): string =>
  `id="${escapeHtml(row.id)}" aria-label="${escapeHtml(row.text)}" data-value="${escapeHtml(row.value)}" data-submit="${escapeHtml(row.submitId)}" ${flags(row, 'disabled', 'checked')}`;

const input = (type: string) => (row: Row) =>
  labelled(
    row,
    `<input type="${type}" ${fieldAttributes(row)} placeholder="${escapeHtml(row.placeholder)}" maxlength="${Number(row.maxLength)}">`,
  );

function select(row: Row): string {
  const options = listOf(row.options).map((option) => {
    const { value, text, disabled } = asRecord(option);
    return `<option value="${escapeHtml(value)}" ${disabled ? 'disabled' : ''}>${escapeHtml(text)}</option>`;
  });
  return labelled(row, `<select ${fieldAttributes(row)}>${options.join('')}</select>`);
}

function words(row: Row): string {
  const { fontSize = 14, fontWeight = 400, color = 'inherit' } = row.style ?? {};
  return `<p style="${escapeHtml(`font-size:${fontSize}px;font-weight:${fontWeight};color:${color}`)}">${escapeHtml(row.text)}</p>`;
}

function routeStep(row: Row): string {
  const ride = [asRecord(row.system).name, row.route, row.headsign].filter(Boolean).join(' · ');
  const content = row.walking
    ? tag('small', row.title)
    : line({ type: 'stop' }, row.from, row.time) +
      tag('small', ride) +
      rowsMarkup(row.stops ? [row.stops as Row] : []) +
      line({ type: 'stop' }, row.to, row.endTime);
  return `<div class="routeStep" style="border-color:${escapeHtml(row.color)}">${content}</div>`;
}

const timed = (row: Row) => line(row, row.text, row.time);
const across = (row: Row) => box(row, icon(row.icon) + tag('strong', row.text) + rowsMarkup(row.children), 'line');
const stacked = (row: Row) => box(row, tag('span', row.text) + rowsMarkup(row.children));

/** Rows of other types are shown as their text with their children below. */
const ROWS: Readonly<Record<string, (row: Row) => string>> = {
  button,
  select,
  routeStep,
  modalOption: button,
  choice: (row) =>
    pressable(row, icon(row.icon) + tag('strong', row.text) + tag('small', row.subtitle) + icon(row.trailingIcon)),
  details: (row) =>
    box(row, pressable(row, tag('span', `${row.open ? '▾' : '▸'} ${row.text}`), 'toggle') + rowsMarkup(row.children)),
  field: input('text'),
  date: input('date'),
  time: input('time'),
  switch: input('checkbox'),
  title: words,
  note: words,
  emphasis: words,
  guidanceStation: timed,
  guidanceLine: timed,
  etaLine: timed,
  routeStop: timed,
  routePoint: (row) => line(row, row.name, row.time),
  roadStep: (row) => line(row, `${row.number ?? ''} ${row.text ?? ''}`, row.distance),
  transitIdentity: (row) => line(row, `${asRecord(row.system).name ?? ''} ${row.route ?? ''}`, row.time),
  departure: (row) => line(row, `${row.service} ${row.destination}`, `${row.main} ${row.note}`),
  routeOverview: (row) =>
    box(
      row,
      tag(
        'small',
        listOf(row.segments)
          .map((one) => asRecord(one).label)
          .join(' › '),
      ),
    ),
  flightIdentity: (row) =>
    box(
      row,
      (row.image ? `<img alt="" src="${escapeHtml(row.image)}">` : '') +
        tag('strong', row.text) +
        tag('small', row.airline),
      'line',
    ),
  heading: across,
  routeHeading: across,
  iconTitle: across,
};

export function rowsMarkup(rows: readonly Row[] = []): string {
  return rows.map((row) => (Object.hasOwn(ROWS, row.type) ? ROWS[row.type]! : stacked)(row)).join('');
}
