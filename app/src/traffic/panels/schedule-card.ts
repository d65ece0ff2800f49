import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import { cleanPlaceholder } from '../../core/clean-placeholder';
import { parseTaipeiTime } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { codeshareMarkup, routePlaceMarkup } from '../../flights/flight-identity';
import { type SchedulePayload, type ScheduleRow, UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import { cardHeader, gridCell } from './flight-card';
import { clockText } from './flight-card-texts';
import { directionPrefix, statusMarkup } from './row-markup';
import { feedOf, gateDisplay, routeClassLabel, scheduleTimesOf } from './schedule-texts';

type Cell = [label: string, value: string | undefined];

/** Returns the card of a flight that is only in the schedule. */
export function scheduleCardMarkup(row: ScheduleRow, schedule: SchedulePayload | undefined, icao: AirportCode): string {
  const { unknownDate: isDateUnknown } = scheduleTimesOf(row, schedule);
  // The open card replaces this text: it then says whether the flight's data are still updated.
  const feedStatusNote = isDateUnknown ? '<p class="note" id="schedule-detail-status">航班資訊持續更新中</p>' : '';
  const cells = scheduleCells(row, schedule, icao)
    .filter(([, value]) => cleanPlaceholder(value))
    .map(([label, value]) => gridCell(label, escapeHtml(value)));
  if (row.remark) cells.unshift(gridCell('航班狀態', statusMarkup(row, schedule)));
  return `${cardHeader(row.code ?? '', '航班資訊')}
  <p class="flight-airline">${tailBadgeMarkup(row)}<span>${escapeHtml(row.airline || UNKNOWN_AIRLINE)}</span></p>
  ${codeshareMarkup(row)}
  ${routePlaceMarkup(row, { prefix: directionPrefix(row) })}
  <div class="detail-grid">${cells.join('')}</div>
  ${feedStatusNote}
  <p class="note">航班資訊持續更新中</p>`;
}

function scheduleCells(row: ScheduleRow, schedule: SchedulePayload | undefined, icao: AirportCode): Cell[] {
  const { scheduled, estimated: expectedOrActual, actual: isActual, unknownDate } = scheduleTimesOf(row, schedule);
  const event = row.kind === 'arrival' ? '抵達' : '起飛';
  return [
    ['航廈', row.terminal],
    [`表訂${event}`, scheduled],
    [`${isActual ? '實際' : '預計'}${event}`, expectedOrActual],
    gateCell(row, icao),
    ['行李轉盤', row.baggage_claim],
    ['報到櫃檯（非登機門）', row.check_in_counter],
    ['機型', row.model],
    ['服務日期', unknownDate ? '' : row.date],
    ['航線分類', routeClassLabel(row)],
    ['更新時間', fetchedText(row, schedule)],
  ];
}

function gateCell(row: ScheduleRow, icao: AirportCode): Cell {
  const place = row.lounge || row.gate;
  const { standNumbersDifferFromGates } = AIRPORT_FACTS[icao].traffic;
  const text = place && standNumbersDifferFromGates ? gateDisplay(row).display : place;
  if (row.boarding_location_type === 'lounge') return ['候機室', text];
  // A gate that identifies the stand is marked as only scheduled, because the aircraft may be elsewhere.
  const gateIdentifiesStand = !standNumbersDifferFromGates;
  return [gateIdentifiesStand ? '登機門（班表）' : '登機門', text];
}

const fetchedText = (row: ScheduleRow, schedule: SchedulePayload | undefined): string =>
  clockText(parseTaipeiTime(feedOf(row, schedule)?.fetched_at ?? schedule?.fetched_at));
