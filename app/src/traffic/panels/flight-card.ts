/*
 * Builds the detail card of an aircraft in two stages: a markup string with empty elements that
 * carry ids, then a writer that finds those elements by id and fills them. The markup must be in
 * the card before the writer runs, and the writer can run again on the same card. It leaves HTML
 * fragments alone if they equal the last string written, and keeps the journey button while the
 * flight's service id stays the same. Both memories are WeakMaps keyed by element, so they do not
 * keep a discarded card alive.
 */
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { codeshareMarkup, routePlaceMarkup } from '../../flights/flight-identity';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { setText } from '../../runtime/page/page-utilities';
import { followButton, locateButton } from '../../scene/selection/detail-card';
import './flight-card.css';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import type { TrafficView } from '../traffic-view';
import { flightCardTexts } from './flight-card-texts';
import { directionPrefix, journeyButtonMarkup, serviceIdOf, statusMarkup } from './row-markup';

// ── Parts that the cards of aircraft and scheduled flights share ──

/** Returns the markup of one value with its label. Both must be markup, because neither is escaped here. */
export const gridCell = (label: string, value: string): string =>
  `<div><small>${label}</small><strong>${value}</strong></div>`;

/**
 * Takes plain text and escapes both values, unlike `gridCell`. The aircraft card passes an empty
 * code, which still yields the `selected-code` span as a place to write to later.
 */
export const cardHeader = (code: string, tag: string): string =>
  `<p class="eyebrow">航班資訊</p>
  <h2 class="detail-heading"><span id="selected-code">${escapeHtml(code)}</span> <span class="tag" id="selected-location-kind">${escapeHtml(tag)}</span></h2>`;

// ── Aircraft ──

const text = (id: string, first = '') => `<span id="${id}">${first}</span>`;
const note = (id: string) => `<p class="note" id="${id}"></p>`;
const technicalRow = (label: string, id: string) => `<div><dt>${label}</dt><dd id="${id}"></dd></div>`;

/** Returns the card of an aircraft without its values. `writeFlightCard` adds them. */
export const flightCardMarkup = (id: string, hasGroundServices: boolean): string => `${cardHeader('', '即時位置觀測')}
  <p class="flight-airline">${text('selected-airline-logo')}${text('selected-airline')}</p>
  <div id="selected-codeshares"></div>
  <div id="selected-route"></div>
  ${note('selected-identity')}${note('selected-appearance')}
  <div class="detail-grid">
    ${gridCell('航班狀態', text('selected-flight-state'))}
    ${gridCell(text('selected-gate-label', '登機門（航班資料）'), text('selected-gate'))}
    ${gridCell('觀測狀態', text('selected-phase'))}
    ${gridCell(text('selected-altitude-label', '氣壓高度 AMSL'), text('selected-altitude'))}
    ${gridCell(text('selected-speed-label', '地速'), text('selected-speed'))}
    ${gridCell('航跡方向（真北）', text('selected-track'))}
    ${gridCell('跑道方向', text('selected-runway'))}
    ${gridCell('位置觀測時間', text('selected-observed'))}
    ${gridCell('畫面軌跡時間', text('selected-render-time'))}
  </div>
  ${note('selected-gate-note')}
  ${hasGroundServices ? '<p class="note">機坪車輛與引導人員依班表推估，非即時追蹤。</p>' : ''}
  <details class="explanation"><summary>畫面說明</summary>
    <p>畫面緩衝 ${OBSERVATION_DISPLAY_DELAY} 秒，姿態為視覺估算；資料未提供實際 V1／VR。</p>
    <p id="selected-render-state"></p>
  </details>
  <details class="explanation flight-technical"><summary>航機技術資訊</summary>
    <dl class="readings">
      ${technicalRow('飛行呼號 FLT ID', 'selected-callsign')}
      ${technicalRow('註冊編號', 'selected-registration')}
      ${technicalRow('來源機型', 'selected-source-model')}
      <div><dt>ICAO 24-bit 位址</dt><dd>${escapeHtml(id.toUpperCase())}</dd></div>
      ${technicalRow('Squawk（四位碼）', 'selected-squawk')}
    </dl>
    <p>六碼是航機的電子識別位址；塔臺通話使用呼號，Squawk 則是另一組四位應答碼。</p>
  </details>
  <div class="actions">
    ${followButton('follow-flight', '跟隨航機')}
    ${locateButton('focus-flight', '定位')}
  </div>`;

/**
 * The markup that was last written to each element. New markup is compared with this, because scripts change the
 * elements afterwards.
 */
const writtenMarkup = new WeakMap<Element, string>();

/**
 * Assigning `innerHTML` discards the child nodes with their listeners, so unchanged markup must
 * return early. The first call for an element writes even an empty string, because the map then
 * yields undefined and not ''.
 */
function setMarkup(element: Element | null, markup: string): void {
  if (!element || writtenMarkup.get(element) === markup) return;
  writtenMarkup.set(element, markup);
  element.innerHTML = markup;
}

/** Updates the open card of an aircraft. */
export function writeFlightCard(card: HTMLElement, aircraft: TrafficAircraft, traffic: TrafficView): void {
  // Ids are built from the names, so each key of `flightCardTexts` has to equal the part of an
  // element's id after `selected-`. For example, the name `gate` leads to `#selected-gate`.
  const field = (name: string) => card.querySelector<HTMLElement>(`#selected-${name}`);
  for (const [name, value] of Object.entries(flightCardTexts(aircraft, traffic))) setText(field(name), value);
  // Has to follow the loop above, because it reads the text that the loop has just written.
  const identityNote = field('identity');
  if (identityNote) identityNote.hidden = !identityNote.textContent;

  const schedule = traffic.getSchedule();
  const { matchedService, matchedRows } = aircraft;
  // A confirmed match wins. Without one, a single candidate row is accepted, while two or more are
  // ambiguous and give undefined. The route is then hidden and the status is built from an empty
  // row.
  const row = matchedService ?? (matchedRows?.length === 1 ? matchedRows[0] : undefined);
  setMarkup(field('airline-logo'), tailBadgeMarkup(aircraft, { operator: true }));
  setMarkup(field('codeshares'), codeshareMarkup(aircraft));
  const routeElement = field('route');
  if (routeElement) routeElement.hidden = !row;
  // Without a row the element is emptied as well as hidden, so the route of an earlier match does
  // not stay in the card.
  setMarkup(routeElement, row ? routePlaceMarkup(row, { prefix: directionPrefix(row) }) : '');
  setMarkup(field('flight-state'), statusMarkup(row ?? {}, schedule));
  if (row) updateJourneyButton(card, row, schedule);
}

/**
 * Must match the attribute in `journeyButtonMarkup`. If it did not, the button would never be
 * found again and each update would append another one.
 */
const JOURNEY_BUTTON = '[data-app-track-flight]';
/**
 * The id of the flight for which each card's journey button was created. If the aircraft begins another flight while
 * its card is open, the button is replaced.
 */
const serviceIdOfButton = new WeakMap<Element, string>();

function updateJourneyButton(card: HTMLElement, row: ScheduleRow, schedule: SchedulePayload | undefined): void {
  const serviceId = serviceIdOf(row);
  const previousButton = card.querySelector(JOURNEY_BUTTON);
  // The button survives repeated updates for the same service. One without a recorded id gives
  // undefined here and is replaced.
  if (previousButton && serviceIdOfButton.get(previousButton) === serviceId) return;
  // The old button must go first: the new one is appended at the end of the card, and the query
  // below returns the first match.
  previousButton?.remove();
  card.insertAdjacentHTML('beforeend', journeyButtonMarkup(row, schedule));
  const newButton = card.querySelector(JOURNEY_BUTTON);
  // `insertAdjacentHTML` returns nothing, hence the second query. If the markup held no such
  // button, nothing is recorded and the next update tries again.
  if (newButton) serviceIdOfButton.set(newButton, serviceId);
}
