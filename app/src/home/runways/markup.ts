import { aircraftArtMarkup } from '../../aircraft-card-art';
import { cleanPlaceholder } from '../../core/clean-placeholder';
import { taipeiClockFormat } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { airlineTailBadge, chineseAirlineName } from '../../flights/airline-names';
import { routePlaceOf } from '../../flights/flight-identity';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { ctaIcon } from '../../runtime/page/page-utilities';
import type { RunwayGeometry } from './geometry';
import type { RunwayMovement, RunwayMovementState } from './movements';

/** State of the position data, and of the last request for them. */
export type RunwayFeed = {
  hasSnapshot: boolean;
  loading: boolean;
  failed: boolean;
  delayed: boolean;
  snapshotAt?: number;
};

const runwayMovementIcons = { departure: ctaIcon('departure'), arrival: ctaIcon('arrival') };
const ROUTE_WORDS = { departure: '前往', arrival: '來自', unknown: '' };

/** Shown in place of an aircraft's picture while no aircraft uses the runway. */
const RADAR_PICTURE = `<svg class="app-runway-radar" viewBox="0 0 120 120" aria-hidden="true"><path d="M60 60 60 6A54 54 0 0 1 106.800 33z" fill="currentColor" opacity=".16"/><g fill="none" stroke="currentColor" stroke-width="1.5"><circle cx="60" cy="60" r="54"/><circle cx="60" cy="60" r="36"/><circle cx="60" cy="60" r="18"/><path d="M60 2v116M2 60h116" opacity=".5"/><path d="M60 60 60 6" stroke-width="2.5"/></g></svg>`;

const NOTE = 'ADS-B 位置觀測推估，不代表航管放行或跑道使用指示。';
const DETAIL_NOTE =
  '每 15 秒查看既有共用位置來源；跑道、階段與航班配對為觀測推估，非航管資料。班表或模擬航機不會填入此清單。';

export const runwaySummaryMarkup = (): string =>
  `<section class="app-runway-summary" aria-labelledby="app-runway-summary-title" hidden><div class="app-runway-summary-heading"><h2 id="app-runway-summary-title">跑道即時動態</h2><button type="button" id="app-open-runways" class="text-button">查看跑道</button></div><div id="app-runway-cards" class="app-runway-cards"></div><p class="note">${NOTE}</p></section>`;

export const runwayPageMarkup = (airports: readonly { icao: string; iata: string; short_name: string }[]): string =>
  `<label class="airport-picker app-runway-airport-picker"><span>查看機場</span><select id="app-runway-airport" aria-label="選擇跑道動態的機場">${airports
    .map(
      ({ icao, iata, short_name }) =>
        `<option value="${escapeHtml(icao)}">${escapeHtml(`${short_name} · ${iata}`)}</option>`,
    )
    .join('')}</select></label><div class="app-runway-detail-content"></div>`;

function runwaySideName(icao: string, { id }: RunwayGeometry): string {
  if (icao !== 'RCTP') return '跑道';
  return id === 'RWY-05L' ? '北跑道' : '南跑道';
}

const runwayLabel = (icao: string, runway: RunwayGeometry): string =>
  `${runwaySideName(icao, runway)} · ${runway.name}`;

const formatClock = (seconds: number): string => taipeiClockFormat.format(seconds * 1000);

/** The picture of the aircraft type, or a radar if there is no aircraft. */
function aircraftPictureMarkup(movement: RunwayMovement | undefined): string {
  if (!movement) return RADAR_PICTURE;
  const { airline: flightRecord, service, model } = movement;
  const reportedModel = String(flightRecord['source_model'] ?? '');
  // Passes all fields, because aircraftArtMarkup() looks for the aircraft type in several. Those of the schedule
  // (`service`) replace the reported ones, except for the last two.
  return aircraftArtMarkup({ ...flightRecord, ...service, model, source_model: reportedModel });
}

function badgeMarkup(movement: RunwayMovement | undefined): string {
  if (!movement) return `<span class="app-runway-direction is-none">起降待確認</span>`;
  const { kind, phase } = movement;
  const content = kind === 'unknown' ? '跑道位置觀測' : `${runwayMovementIcons[kind]}${phase}`;
  return `<span class="app-runway-direction is-${kind}">${content}</span>`;
}

/** Title and explanation for a runway without an identified aircraft. */
function emptyStateTexts({ ambiguous, fresh }: RunwayMovementState, isLoading: boolean): [string, string] {
  if (ambiguous) return ['暫無法確認起降', '起降位置觀測有衝突'];
  if (fresh) return ['目前無可確認航機', '等待可確認的跑道位置觀測'];
  return ['位置資料暫不可用', isLoading ? '正在更新航機位置' : '請稍後重試'];
}

function routeMarkup({ kind, service }: RunwayMovement): string {
  if (!service) return '';
  const { primary: cityName, airport, iata } = routePlaceOf(service);
  const city = cleanPlaceholder(cityName);
  const direction = ROUTE_WORDS[kind];
  const detail = [airport, iata].filter((text) => text && text !== city).join(' · ');
  if (!city && !detail) return '';
  const parts = [
    direction && `<span>${direction}</span>`,
    city && `<b>${escapeHtml(city)}</b>`,
    detail && `<small>${escapeHtml(detail)}</small>`,
  ];
  return `<span class="app-runway-route">${parts.join('')}</span>`;
}

/** The name of the airline and the aircraft type. Empty if neither is known. */
function airlineAndTypeMarkup({
  airline: flightRecord,
  model: aircraftType,
  model_source: typeSource,
}: RunwayMovement): string {
  const airline = cleanPlaceholder(chineseAirlineName(flightRecord));
  const model = cleanPlaceholder(aircraftType);
  const parts = [];
  if (airline) parts.push(`<span>${escapeHtml(airline)}</span>`);
  if (model) parts.push(`<span title="${escapeHtml(typeSource)}">機型 ${escapeHtml(model)}</span>`);
  return parts.length ? `<span class="app-runway-carrier">${parts.join('<i aria-hidden="true">·</i>')}</span>` : '';
}

function flightMarkup(movement: RunwayMovement): string {
  const { airline: flightRecord } = movement;
  const airlineName = cleanPlaceholder(chineseAirlineName(flightRecord));
  const badge = airlineName ? airlineTailBadge(flightRecord) : '';
  const code = cleanPlaceholder(movement.code) || '航班資訊持續更新中';
  return [
    `<span class="app-runway-flight">${badge}<strong>${escapeHtml(code)}</strong></span>`,
    airlineAndTypeMarkup(movement),
    routeMarkup(movement),
    `<span class="app-runway-end">跑道 ${escapeHtml(movement.runway)}</span>`,
  ].join('');
}

function movementMarkup(state: RunwayMovementState, { loading, hasSnapshot }: RunwayFeed): string {
  if (loading && !hasSnapshot) return loadingPlaceholder('rows', 1, '正在讀取跑道動態');
  if (state.movement) return `<span class="app-runway-movement">${flightMarkup(state.movement)}</span>`;
  const [title, explanation] = emptyStateTexts(state, loading);
  return `<span class="app-runway-movement"><strong>${title}</strong><span>${explanation}</span></span>`;
}

function observationText({ movement, fresh }: RunwayMovementState): string {
  if (movement) return `觀測 ${formatClock(movement.observed_at)}`;
  return fresh ? '位置觀測推估' : '等待新鮮位置';
}

function footerText(state: RunwayMovementState, { delayed, failed }: RunwayFeed): string {
  const delay = delayed || failed ? ' · 更新延遲' : '';
  return `${observationText(state)}${delay} · 查看／定位跑道 ›`;
}

function runwayCardMarkup(icao: string, state: RunwayMovementState, feed: RunwayFeed): string {
  const { runway, movement } = state;
  const parts = [
    aircraftPictureMarkup(movement),
    `<span class="app-runway-heading"><span>${runwayLabel(icao, runway)}</span>${badgeMarkup(movement)}</span>`,
    movementMarkup(state, feed),
    `<small class="app-runway-footer">${footerText(state, feed)}</small>`,
  ];
  return `<button type="button" class="app-runway-card app-aircraft-card" data-runway-select="${runway.id}">${parts.join('')}</button>`;
}

/** One card for each runway, above the flight list. */
export const runwayCardsMarkup = (icao: string, states: readonly RunwayMovementState[], feed: RunwayFeed): string =>
  states.map((state) => runwayCardMarkup(icao, state, feed)).join('');

function positionNote(fresh: boolean, { loading, failed, delayed, snapshotAt }: RunwayFeed): string {
  if (fresh && snapshotAt !== undefined) {
    const text = `位置觀測 ${formatClock(snapshotAt)}`;
    if (delayed) return `${text} · 來源更新延遲`;
    return failed ? `${text} · 更新暫時失敗，顯示最近觀測` : text;
  }
  if (loading) return '正在讀取航機位置…';
  return failed ? '位置資料暫時無法更新，請稍後重試。' : '目前資料不足，無法確認起降航機。';
}

/**
 * The buttons that choose the runway. watchStickyBar() uses the position of the empty element before them to find out
 * whether they stick to the top of the page.
 */
function runwayChoiceMarkup(icao: string, states: readonly RunwayMovementState[], chosenId: string): string {
  const buttons = states.map(
    ({ runway }) =>
      `<button type="button" data-runway-lock="${runway.id}" aria-pressed="${runway.id === chosenId}">${runwayLabel(icao, runway)}</button>`,
  );
  return `<div class="app-runway-lock-anchor"></div><div class="app-runway-lock segmented" role="group" aria-label="鎖定跑道">${buttons.join('')}</div>`;
}

/** Details of one runway, with a button that opens it on the airport's map. */
export function runwayDetailMarkup(
  icao: string,
  states: readonly RunwayMovementState[],
  selected: RunwayMovementState,
  feed: RunwayFeed,
): string {
  const { runway, movement } = selected;
  const isFresh = states.some(({ fresh }) => fresh);
  return [
    states.length > 1 ? runwayChoiceMarkup(icao, states, runway.id) : '',
    '<article class="app-runway-detail app-aircraft-card">',
    aircraftPictureMarkup(movement),
    `<div class="app-runway-heading"><h2>關注 ${runwayLabel(icao, runway)}</h2>${badgeMarkup(movement)}</div>`,
    movementMarkup(selected, feed),
    '</article>',
    `<button type="button" id="app-runway-map-action" class="primary" data-runway-map="${runway.id}">鎖定地圖此跑道</button>`,
    `<p class="note">${positionNote(isFresh, feed)}<br>${DETAIL_NOTE}</p>`,
  ].join('');
}
