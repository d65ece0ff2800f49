/*
 * Builds the HTML of the card for one observed aircraft. `observationCard` gathers the flight's
 * identity, a summary of its position with an explanation, the reported values and the aircraft
 * type, and joins them into one string. The position texts depend on both the entry and the
 * `ObservationSource`, which also supplies the clock, so the result holds only for the moment of
 * the call.
 */
import { resolveAircraftType } from '../../aircraft/types/families';
import { describeAircraftModel } from '../../aircraft/types/model-description';
import { escapeHtml } from '../../core/text';
import { codeshareLine, observationTailBadge, operatorAirlineName } from '../../flights/flight-identity';
import { routeText } from '../../flights/official-display';
import { detailGrid } from '../../scene/selection/detail-card';
import type { ObservationRow } from '../../traffic/feed/taichung-observations';
import { boardFacts } from '../../traffic/panels/official-board-markup';
import { aircraftButtons } from '../overlay-aircraft';
import { isOnGround, isSynthetic, type ObservationEntry, type ObservationSource } from './entry';
import { clockText, DEFAULT_SOURCE, displayName, isBoardMatched, isCurrentObservation } from './rows';

const MODELLED_EXPLANATION = '缺訊後依最後位置與跑道模型銜接；非新的接收器位置，也不是確認機位。';
const TRACKED_EXPLANATION =
  '與其他機場共用時間戳軌跡插值與速度濾波，逐步建立約30秒緩衝；短暫缺訊外推，過期則等待更新。模型高度及地面貼合為示意，來源座標另保留。';
/**
 * Keys may be of any type, so that a missing reason can be looked up too and leads to the fallback
 * text.
 */
const UNPLACED = new Map<unknown, string>([
  ['height-reference-unresolved', '高度基準未確認'],
  ['height-unavailable', '缺少高度'],
]);

const paragraph = (text: string) => `<p>${escapeHtml(text)}</p>`;
/**
 * Inserts title and markup as they are, unlike `paragraph`, so plain text has to be escaped before
 * it gets here.
 */
const collapsedSection = (title: string, markup: string) =>
  `<details class="explanation"><summary>${title}</summary>${markup}</details>`;

/**
 * Board details appear only if the row has a match that `isBoardMatched` accepts.
 */
function flightMarkup(row: ObservationRow): string {
  const { board_match: match, flight_code: primaryCode, callsign, id } = row;
  const boardMarkup =
    match && isBoardMatched(row)
      ? codeshareLine(match.flight_display, { primaryCode }) +
        paragraph(routeText(match)) +
        detailGrid(boardFacts(match, match.service_date))
      : '';
  const identificationMarkup = detailGrid([
    ['原始呼號', callsign || '—'],
    ['航機識別碼', id],
  ]);
  return `<p class="flight-airline branded-airline">${observationTailBadge(row)}<span>${escapeHtml(operatorAirlineName(row))}</span></p>
    ${boardMarkup}${collapsedSection('航機識別資訊', identificationMarkup)}`;
}

/**
 * An outdated report comes before any other reason, since it explains the absence whatever else
 * the row says.
 */
function whyUnplaced(row: ObservationRow, now: number): string {
  const { on_ground, unplaced_reason } = row;
  if (!isCurrentObservation(row, now)) return '觀測已過期';
  return on_ground ? '地面高度未驗證' : (UNPLACED.get(unplaced_reason) ?? '示意高度低於模型可見範圍');
}

function positionTexts(
  entry: ObservationEntry,
  observations: ObservationSource,
): [summary: string, explanation: string] {
  const { row, motion } = entry;
  // An aircraft drawn only at its last known position has none here, so the card gives a reason
  // instead.
  const hasPosition = observations.visiblePositionOf(row.id) !== null;
  if (!hasPosition) return ['暫無可用位置', whyUnplaced(row, observations.now())];
  if (motion?.estimated) return [motion.phase ?? '', MODELLED_EXPLANATION];
  return [isOnGround(entry) ? '水平位置觀測 · 地面貼合為示意' : '高度示意', TRACKED_EXPLANATION];
}

export function observationCard(entry: ObservationEntry, observations: ObservationSource): string {
  const { row } = entry;
  const [summary, explanation] = positionTexts(entry, observations);
  // `??` keeps a reported altitude of 0, shown as `0 m`, whereas `||` also replaces empty text
  // with its fallback.
  const report = detailGrid([
    ['來源', `${row.source || DEFAULT_SOURCE} · 觀測來源`],
    ['觀測時間', clockText(row.observed_at)],
    ['緯度', String(row.latitude)],
    ['經度', String(row.longitude)],
    ['來源高度', `${row.reported_altitude_m ?? '—'} m`],
    ['高度基準', row.reported_altitude_reference || '—'],
  ]);
  const { model, livery, source } = describeAircraftModel(row, resolveAircraftType(row.model, row));
  return `<p class="eyebrow">${isSynthetic(observations.feed()) ? '合成驗證資料 · 非真實航班' : '航機資訊'}</p>
  <h2 class="detail-heading" data-observation-detail>${escapeHtml(displayName(row))} <span class="tag">${isBoardMatched(row) ? '航班資訊' : '航機資訊'}</span></h2>
  ${flightMarkup(row)}${paragraph(summary)}${collapsedSection('位置資料', paragraph(explanation) + report)}
  ${paragraph(`${observations.hasAirframe(row.id) ? model : '位置標記'} · ${livery}`)}
  ${collapsedSection('機型資料', paragraph(`機型：${row.model || '—'} · 機身編號：${row.registration || '—'} · ${source}`))}
  ${aircraftButtons('observation')}`;
}
