import { escapeHtml } from '../../core/text';
import {
  codeshareLine,
  flightTailBadge,
  observationTailBadge,
  operatorAirlineName,
  parseFlightDisplay,
  routePlaceMarkup,
} from '../../flights/flight-identity';
import { directionName, routePrefix } from '../../flights/official-display';
import type { OfficialDisplayRow } from '../../flights/schedule-payload';
import type { OperationsEntry, OperationsSnapshot } from '../../traffic/panels/operations-bar';
import { type FeedState, isSynthetic, type ObservationEntry } from './entry';
import { clockText, DEFAULT_SOURCE, displayName } from './rows';

const PROBLEM_TEXTS: Partial<Record<string, string>> = {
  unavailable: '更新失敗，請按更新重試。',
  delayed: '航機位置更新延遲。',
};

export const emptyNote = (text: string): string => `<p class="live-empty">${escapeHtml(text)}</p>`;

export function feedNotes(feed: FeedState | undefined): string {
  const warning = isSynthetic(feed) ? '<p role="status"><strong>合成驗證資料，不是真實航班</strong></p>' : '';
  const problem = PROBLEM_TEXTS[feed?.status ?? ''];
  return problem ? `${warning}<p>${problem}</p>` : warning;
}

const routeMarkup = (row: OfficialDisplayRow) => routePlaceMarkup(row, { prefix: routePrefix(row) });

/** What a row of the list shows: markup, and texts that are not escaped yet. */
type RowContent = {
  attributes: string;
  badgeMarkup: string;
  flightName: string;
  airlineName: string;
  detailsMarkup: string;
  stateText: string;
  noteText: string;
};

const rowMarkup = (row: RowContent): string =>
  `<button type="button" class="flight-row observation-row" ${row.attributes}>${row.badgeMarkup}
    <span class="flight-row-main observation-flight-info"><strong>${escapeHtml(row.flightName)}</strong><small>${escapeHtml(row.airlineName)}</small>${row.detailsMarkup}</span>
    <span class="flight-state">${escapeHtml(row.stateText)}<small>${escapeHtml(row.noteText)}</small></span></button>`;

/** `idPrefix` distinguishes the element ids in the panel from those in the dialog. */
export function observedAircraftMarkup({ row, motion }: ObservationEntry, idPrefix: string): string {
  const { id, board_match, registration, model, on_ground, speed_kmh, source, observed_at } = row;
  const airframe = `${registration || '註冊編號未提供'} · ${model || '機型未提供'}`;
  const speed = speed_kmh === undefined ? '航行中' : `${Math.round(speed_kmh)} km/h`;
  return rowMarkup({
    attributes: `id="${idPrefix}-${escapeHtml(id)}" data-observation="${escapeHtml(id)}"`,
    badgeMarkup: observationTailBadge(row),
    flightName: displayName(row),
    airlineName: operatorAirlineName(row),
    detailsMarkup: `${board_match ? routeMarkup(board_match) : ''}<small>${escapeHtml(airframe)}</small>`,
    stateText: motion?.phase || (on_ground ? '地面' : speed),
    noteText: `${motion?.estimated ? '位置銜接推估 · ' : ''}${source || DEFAULT_SOURCE} · ${clockText(observed_at)}`,
  });
}

function simulatedFlightMarkup({ key, code, row, state, location = '' }: OperationsEntry): string {
  const flight = row as OfficialDisplayRow;
  return rowMarkup({
    attributes: `id="activity-${escapeHtml(key)}" data-activity="${escapeHtml(key)}"`,
    badgeMarkup: flightTailBadge(flight.flight_display),
    flightName: code,
    airlineName: parseFlightDisplay(flight.flight_display).airline,
    detailsMarkup: codeshareLine(flight.flight_display, { compact: true }) + routeMarkup(flight),
    stateText: state,
    noteText: `模擬 · ${location}`,
  });
}

export const simulatedSectionMarkup = (entries: readonly OperationsEntry[]): string =>
  `<section id="taichung-activity-list" aria-label="模擬航機">${entries.map(simulatedFlightMarkup).join('')}</section>`;

/** Names the next simulated flights, or says why there are none. */
export function simulationNote(snapshot: OperationsSnapshot): string {
  const expectedFlightTexts = (['departure', 'arrival'] as const).flatMap((direction) =>
    snapshot[direction]
      .filter(({ active: isInScene }) => !isInScene)
      .map(({ code, location }) => `${code} ${directionName(direction)} · ${location}`),
  );
  return emptyNote(`班表模擬：${expectedFlightTexts.join('；') || snapshot.message || '目前無可模擬航班'}。`);
}
