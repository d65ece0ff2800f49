/*
 * Turns the current data of a train into the markup of its detail card. Airport-line trains and
 * Taipei trains each have a helper for the fields their cards share; a card function spreads these
 * first, adds its own status, times and footnote, and hands the result to `metroDetailMarkup`. No
 * state is kept here: the time comes from the caller, so a card shows one moment and has to be
 * built again to stay current. Each card also states how its position was obtained.
 */
import { taipeiClockFormat } from '../../core/taipei-time';
import { isTimetableBased, type MetroTrainReport, nextStop, timetableSegment } from '../kit/airport-line/report';
import { clockText, departureText } from '../kit/airport-line/report-texts';
import { metroDetailMarkup } from '../kit/cards/train-card';
import type { AirportLineTrains } from './a1-feed';
import { taoyuanLink } from './place-cards';
import { AIRPORT_LINE, TERMINUS_ID, WENHU } from './rail-data';
import type { AirportLineTrain, DemonstrationTrain, EstimatedTrain } from './train-entries';
import { interpolateArrivalEstimate } from './train-motion';

const BY_TIMETABLE = '班次時刻推定 · 非即時回報';
/**
 * All but the last text continue a footnote that starts with a source and its time, hence the
 * leading punctuation. `demonstration` stands alone.
 */
const NOTES = {
  timetable: '；位置依有日期的班次時刻與場景軌道推定，非即時車號、位置或車門狀態確認。',
  live: '。依官方區間、時刻與OSM軌道推估行駛，非GPS定位；缺少區間端點時刻時以5分鐘區間估算；終端配線、月台及高程為示意。即時區間超過90秒改依有效班次時刻推定，沒有有效時刻則停止顯示。',
  report: '。此班列車目前不在臺北場景顯示範圍或資料已逾時；保留官方區間資訊，並非GPS定位。',
  estimate: '；以資料更新時間與站間時分推估至下一站，非精確進站時刻或即時定位。沒有確認車號。',
  demonstration: '車身參考龐巴迪車型，單節長 13.78 公尺；動畫用於查看模型與軌道，非實際列車位置。',
};

/** Formats Unix seconds as a time of day in Taipei, such as 08:05:30. */
export const clockTextWithSeconds = (seconds: number): string =>
  Number.isFinite(seconds) ? taipeiClockFormat.format(seconds * 1000) : '—';

function airportLineTrainFields(report: MetroTrainReport, { feed, now }: AirportLineTrains) {
  // Departure and segment both read this object, so that they describe the same stretch of line.
  // The report itself serves when the timetable yields no segment.
  const reportWithSegment = timetableSegment(report, now()) ?? report;
  return {
    system: 'taoyuan',
    line: AIRPORT_LINE,
    destination: report.destination_name,
    formation: report.vehicle_type === 'express' ? '5 節 · 直達車型' : '4 節 · 普通車型',
    direction: report.direction === 'N' ? '往台北' : '往機場／中壢',
    departure: departureText(reportWithSegment, now(), feed?.station_names),
    segment: reportWithSegment.segment.join(' → '),
    extra: `<div class="actions">${taoyuanLink()}</div>`,
  } as const;
}

export function airportLineTrainCard({ report }: AirportLineTrain, airportLineTrains: AirportLineTrains): string {
  const estimate = airportLineTrains.estimate(report);
  const stop = nextStop(report, estimate, airportLineTrains.now());
  const firstStopFromTaipei = report.vehicle_type === 'commuter' ? 'A2' : '';
  // The first source with an answer wins: the next stop, the estimate, then a fallback by
  // direction. A commuter train that is not northbound falls back to A2, a northbound one to the
  // terminus.
  const next = stop?.station ?? estimate?.next ?? (report.direction === 'N' ? TERMINUS_ID : firstStopFromTaipei);
  const isScheduled = isTimetableBased(report);
  return metroDetailMarkup({
    ...airportLineTrainFields(report, airportLineTrains),
    status: estimate?.state ?? '等候資料更新',
    next: `${next} ${airportLineTrains.feed?.station_names[next] ?? ''}`.trim(),
    arrival: clockText(stop?.arrival, ''),
    quality: isScheduled ? BY_TIMETABLE : '官方區間與時刻 · 位置推估',
    footnote: isScheduled
      ? `班次時刻擷取 ${clockTextWithSeconds(report.timetable_fetched_at)}${NOTES.timetable}`
      : `來源 ${clockTextWithSeconds(report.observed_at)}${NOTES.live}`,
  });
}

/** Returns the card of a train that was reported, but is not drawn. */
export function undrawnTrainCard(report: MetroTrainReport, airportLineTrains: AirportLineTrains): string {
  const isScheduled = isTimetableBased(report);
  // The next station is the first in the timeline whose arrival is not yet past. It stays
  // undefined once all arrivals have passed, and no estimate is consulted.
  return metroDetailMarkup({
    ...airportLineTrainFields(report, airportLineTrains),
    status: isScheduled ? '班次時刻推定' : '官方區間回報',
    next: report.timeline.find(({ arrival }) => arrival >= airportLineTrains.now())?.station,
    quality: isScheduled ? BY_TIMETABLE : '官方列車區間 · 非GPS定位',
    footnote: `來源 ${clockTextWithSeconds(report.observed_at)}${NOTES.report}`,
    focusText: '移至A1車站',
    isFollowDisabled: true,
  });
}

const taipeiTrainFields = (line: string, destination: string) =>
  ({
    system: 'taipei',
    line,
    destination,
    formation: line === WENHU ? '4 節 · 膠輪車型' : '6 節 · 高運量車型',
    direction: `往${destination}`,
    focusId: 'wenhu-entry-focus',
  }) as const;

export function estimatedTrainCard(
  { entry: estimate, path, report }: EstimatedTrain,
  now: number,
  timingNote: string,
): string {
  // The card appends '（推估）' whenever this text is truthy, so a visible placeholder such as '—'
  // would be marked as an estimated time.
  const arrival = clockText(estimate.estimated_arrival_at, '');
  // The status needs a path and a current estimate. With `observed_at` 1000 and `stop_seconds` 25,
  // a `now` of 1010 gives −15 s since departure and thus 停站推估, and 1030 gives 5 s and 行駛推估. An
  // expired estimate gives null and the general text.
  return metroDetailMarkup({
    ...taipeiTrainFields(report.line, estimate.destination),
    status: (path && interpolateArrivalEstimate(estimate, path, now)?.phase) ?? '到站紀錄推估',
    next: estimate.next_station_name,
    arrival: arrival && `${arrival}（推估）`,
    quality: '官方到站紀錄 · 位置推估',
    segment: `${estimate.station_name} → ${estimate.next_station_name}`,
    footnote: `來源 ${clockTextWithSeconds(estimate.observed_at)}${NOTES.estimate}${timingNote}`,
  });
}

export const demonstrationCard = ({ destination }: DemonstrationTrain): string =>
  metroDetailMarkup({
    ...taipeiTrainFields(WENHU, destination),
    status: '模型展示',
    quality: '模型展示 · 非實際班次',
    footnote: NOTES.demonstration,
  });
