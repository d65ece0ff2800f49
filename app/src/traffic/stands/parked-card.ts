import { simulationPhaseText } from '../../aircraft/motion/phase-text';
import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { codeshareMarkup, routePlaceMarkup } from '../../flights/flight-identity';
import { type SchedulePayload, UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { locateButton } from '../../scene/selection/detail-card';
import { gridCell } from '../panels/flight-card';
import { journeyButtonMarkup } from '../panels/row-markup';
import { gateDisplay, scheduleTimeText } from '../panels/schedule-texts';
import type { ParkedAircraft } from './boarding-stands';

const NOT_PROVIDED = '未提供';
const SIMULATED_SUFFIX = ' · 車輛與人員依班表模擬';

const flightStatusText = ({ groundPlan, flight }: ParkedAircraft) =>
  simulationPhaseText(groundPlan?.phase ?? flight.state);
const groundServiceText = ({ groundPlan }: ParkedAircraft) => (groundPlan?.phase ?? '地勤作業推估') + SIMULATED_SUFFIX;

function placeNote({ boardingLounge }: ParkedAircraft, isStandChosenByAircraftType: boolean): string {
  if (boardingLounge) return '遠端機位與接駁路徑為模型示意，未提供實際配位';
  return isStandChosenByAircraftType
    ? '位置依航線、機型與停機位模型配置，並非候機室的實際配位'
    : '位置依登機門與空橋模型配置';
}

/**
 * Returns the card of an aircraft that is drawn at a stand only because of the schedule. With
 * `isStandChosenByAircraftType`, its stand was chosen by aircraft type and destination, because the scheduled gate does
 * not identify the stand.
 */
export function parkedCardMarkup(
  parked: ParkedAircraft,
  isStandChosenByAircraftType: boolean,
  schedule: SchedulePayload | undefined,
): string {
  const { flight, gate, boardingLounge, equipmentLabel, model, note } = parked;
  const cell = (label: string, value: string | undefined) => gridCell(label, escapeHtml(value || NOT_PROVIDED));
  const places = isStandChosenByAircraftType
    ? [cell('停機位（推定）', gate.ref), cell('登機門', gateDisplay(flight).display)]
    : [cell(boardingLounge ? '接駁候機室' : '登機門', flight.gate)];
  const scheduled = scheduleTimeText(flight.scheduled);
  const estimated = scheduleTimeText(flight.estimated);
  const hasNewTime = estimated !== NOT_PROVIDED && estimated !== scheduled;
  const standOrGate = isStandChosenByAircraftType ? '停機位' : '登機門';
  return `<p class="eyebrow">班表地面作業推估</p>
  <h2 class="detail-heading">${escapeHtml(flight.code)} <span class="tag">地面模擬</span></h2>
  <p class="flight-airline">${tailBadgeMarkup(flight)}<span>${escapeHtml(flight.airline || UNKNOWN_AIRLINE)}</span></p>
  ${codeshareMarkup(flight)}
  ${routePlaceMarkup(flight, { prefix: '前往' })}
  <div class="detail-grid">
    ${places.join('')}
    ${gridCell('航班狀態', `<span id="parked-state">${escapeHtml(flightStatusText(parked))}</span>`)}
    ${cell('表訂起飛時間', scheduled)}
    ${hasNewTime ? cell('預計起飛時間', estimated) : ''}
    ${cell('資料機型', equipmentLabel || model)}
  </div>
  <p id="parked-ground-service">${escapeHtml(groundServiceText(parked))}</p>
  <p class="note">${escapeHtml(note)}。${placeNote(parked, isStandChosenByAircraftType)}，沒有此機的即時地面位置確認。收到對應 ADS-B 位置後會移除此示意。</p>
  <div class="actions">
    ${locateButton('focus-parked', '定位航機', { className: 'primary' })}
    <button type="button" id="parked-gate" class="button">${boardingLounge ? '候機室' : standOrGate}資訊</button>
  </div>
  ${journeyButtonMarkup(flight, { ...schedule, fetched_at: flight.updated_at ?? schedule?.fetched_at })}`;
}

/** `phase` says what the aircraft is doing, as shown on the label. */
export const parkedLabelMarkup = ({ flight }: ParkedAircraft, phase: string): string =>
  `${ctaIcon('plane')}<span>${escapeHtml(flight.code)} · ${escapeHtml(phase)}</span>`;
