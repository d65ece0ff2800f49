import { formatDayAndTime, parseTaipeiTime } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { codeshareMarkup, routePlaceMarkup, routePlaceOf } from '../../flights/flight-identity';
import { pageNow } from '../../runtime/requests/page-clock';
import { detailGrid, followButton, locateButton } from '../../scene/selection/detail-card';
import { cardHeader } from '../panels/flight-card';
import { directionPrefix } from '../panels/row-markup';
import type { ApronEstimateRow } from './apron-estimate-rows';

function formatTime(time: string | undefined): string {
  const seconds = parseTaipeiTime(time);
  return Number.isFinite(seconds) ? formatDayAndTime(seconds * 1000, pageNow()) : '';
}

/**
 * Returns the card of an aircraft that is drawn at a stand only because of the schedule. It shows the announced gate
 * and the drawn stand separately, because that stand is a guess.
 */
export function apronEstimateCard(row: ApronEstimateRow, model: string, standRef: string | undefined): string {
  const arrives = row.kind === 'arrival';
  const scheduled = formatTime(row.scheduled);
  const estimated = formatTime(row.estimated);
  const cells: [label: string, value: string | undefined][] = [
    ['航班狀態', row.status_display || row.state || row.remark || (arrives ? '抵達後停靠推估' : '離站前停靠推估')],
    ['公告登機門', row.gate],
    ['模型機位（推估）', standRef],
    [arrives ? '表訂抵達時間' : '表訂起飛時間', scheduled],
    [arrives ? '預計抵達時間' : '預計起飛時間', estimated === scheduled ? '' : estimated],
    ['模型機型', model],
  ];
  const hasPlace = routePlaceOf(row).primary !== '地點未提供';
  return `${cardHeader(row.code ?? '', '機坪推估')}
  <p class="flight-airline">${tailBadgeMarkup(row)}<span>${escapeHtml(row.airline || row.airline_display)}</span></p>
  ${codeshareMarkup(row)}
  ${hasPlace ? routePlaceMarkup(row, { prefix: directionPrefix(row) }) : ''}
  ${detailGrid(cells.flatMap(([label, value]) => (value ? [[label, value] as const] : [])))}
  <p class="note">依當日班表配置機坪模型；公告登機門與模型機位分別顯示，實際停靠請以現場資訊為準。</p>
  <div class="actions">
    ${followButton('follow-apron', '跟隨航機')}
    ${locateButton('focus-apron', '定位航機')}
  </div>`;
}
