import type { MovementKind } from '../../../aircraft/motion/aircraft-pose';
import { EXTERNAL_PAGES } from '../../../core/sources';
import { escapeHtml, safeLink } from '../../../core/text';
import { tailBadgeMarkup } from '../../../flights/airline-brands';
import type { ScheduleRow } from '../../../flights/schedule-payload';
import type { EntityCard } from '../../../scene/contracts/entity';
import { detailGrid, followButton } from '../../../scene/selection/detail-card';
import { cardHeader } from '../../../traffic/panels/flight-card';
import type { KaohsiungGroundWorkflow } from '../cycle/ground-workflow';
import type { PlacedCandidate } from './context-choice';

const FOLLOW_BUTTON = 'khh-presence-follow';
const NOT_PROVIDED = '未提供';
const NEUTRAL = '中性模擬機體';
export const DEMO_RUNWAY = '09 · 模擬';

export const sourceLink = (url: string, text: string): string =>
  `<a class="source-line" href="${escapeHtml(safeLink(url))}" target="_blank" rel="noopener noreferrer">${escapeHtml(text)}</a>`;

const paragraphMarkup = (text: string) => `<p>${escapeHtml(text)}</p>`;
const noteMarkup = (text: string) => `<p class="note">${escapeHtml(text)}</p>`;
const otherAirportOf = ({ other_name, other }: ScheduleRow) => other_name || other || NOT_PROVIDED;
const airlineMarkup = (row: ScheduleRow | null | undefined, textIfAirlineUnknown: string) =>
  `<p class="flight-airline">${tailBadgeMarkup(row ?? {})}<span>${escapeHtml(row?.airline || textIfAirlineUnknown)}</span></p>`;

function scheduleNote({ scheduled_clock, estimated_clock, remark, date }: ScheduleRow): string {
  const scheduled = scheduled_clock || NOT_PROVIDED;
  const estimated = estimated_clock || NOT_PROVIDED;
  const state = remark || NOT_PROVIDED;
  const day = date || NOT_PROVIDED;
  return `來源表訂 ${scheduled}／預計 ${estimated}，來源狀態 ${state}。服務日期 ${day}；目前僅依當地時分安排場景，不代表此機正在機場。`;
}

export const parkedCard = ({ row, model, stand }: PlacedCandidate, isStale: boolean): string =>
  [
    cardHeader(row?.code || `${model} 機坪示意`, row ? '班表情境推估' : '機坪示意'),
    airlineMarkup(row, '中性示意機體'),
    paragraphMarkup(row ? `前往 ${otherAirportOf(row)}` : '中性機體，沒有對應實際航班。'),
    paragraphMarkup(`${model} · 模型配置位置 ${stand.ref}。此位置與方向為估計，沒有確認登機門與停機位配對。`),
    row ? noteMarkup(scheduleNote(row)) : '',
    noteMarkup(
      `非 ADS-B 觀測；沒有實際機身註冊號、連續座標或確認航班與機身配對。${isStale ? '班表來源目前較舊，僅供情境參考。' : ''}真實航機出現時，示意會避讓或移除。`,
    ),
  ].join('');

export const turnaroundCard = ({ phase, cycle }: KaohsiungGroundWorkflow): string =>
  [
    cardHeader('A320 · 地面流程', '地面作業模擬'),
    airlineMarkup(null, NEUTRAL),
    `<p id="khh-ground-phase">${escapeHtml(phase)}</p>`,
    detailGrid([
      ['模型配置機位', cycle.stand],
      ['實際航班／登機門', '未配對'],
    ]),
    paragraphMarkup(
      '同一架模型依序滑行進位、停妥、燃油車與行李拖車進出、牽引連接、後推轉向、牽引車撤離、前向滑行至等待點。',
    ),
    noteMarkup(
      '車輛路線、作業時長與牽引車外觀為壓縮模擬，不是實際地勤位置或航管指示。僅使用模型內通過空間檢查的路徑；跑道與機坪之間尚未銜接，實際航機出現時優先避讓。',
    ),
  ].join('');

export function demoCard({ row, model, kind }: { row: ScheduleRow | null; model: string; kind: MovementKind }): string {
  const isLanding = kind === 'arrival';
  const dataSourceNote = row
    ? '班號與機型參考當日官方班表；播放時間、位置、速度與跑道方向均為模擬，不代表此班正在起降。'
    : '班表不可用或目前沒有適合班次，以中性機體循環模擬。';
  return [
    cardHeader(row?.code || `${model} 模擬`, row ? '班表情境模擬' : '起降模擬'),
    airlineMarkup(row, NEUTRAL),
    paragraphMarkup(row ? `${isLanding ? '來自 ' : '前往 '}${otherAirportOf(row)}` : '沒有對應實際航班或航空公司。'),
    detailGrid([
      ['模擬動作', isLanding ? '降落進場／減速' : '起飛滑跑／爬升'],
      ['模型跑道方向', DEMO_RUNWAY],
      ['模型機型', model],
      ['班表時間', row?.estimated_clock || row?.scheduled_clock || '無班表 · 循環模擬'],
    ]),
    noteMarkup(`${dataSourceNote}未確認航管許可或機身；不計入即時觀測架數。實際航機優先，結束後接續下一個起降情境。`),
  ].join('');
}

/**
 * Returns a flight card with this text, a button to follow the aircraft, and a link to the schedule. The button is
 * disabled while the next aircraft has not appeared yet.
 */
export function flightCardWithFollowButton(markup: string, { isWaitingForNextAircraft = false } = {}): EntityCard {
  const button = isWaitingForNextAircraft
    ? `<button type="button" id="${FOLLOW_BUTTON}" class="primary" disabled>等待下一架</button>`
    : followButton(FOLLOW_BUTTON, '跟隨航機');
  return {
    className: 'flight-detail',
    markup: `${markup}<div class="actions">${button}</div>
  ${sourceLink(EXTERNAL_PAGES.kaohsiungFlights, '官方班表來源 ↗')}`,
  };
}
