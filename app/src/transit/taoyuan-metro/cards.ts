/*
 * Builds the markup of the detail cards for the airport line's stations and trains. A station card
 * combines a heading, the platform plan and a building note with either the next trains in both
 * directions or, for a station not in service, a note on its planned layout. A train card joins
 * the report with the estimated position and passes the fields to the shared card template. Names,
 * status and time come from the feed, and each call returns a string without keeping anything.
 */
import { EXTERNAL_PAGES, OFFICIAL_PAGES } from '../../core/sources';
import { escapeHtml, safeLink } from '../../core/text';
import { locateButton } from '../../scene/selection/detail-card';
import { isTimetableBased, nextStop, timetableSegment } from '../kit/airport-line/report';
import { clockText, departureText, nextArrivalsMarkup } from '../kit/airport-line/report-texts';
import { railIdentity } from '../kit/cards/identity';
import { externalLink } from '../kit/cards/live-card';
import { cardHeading, metroDetailMarkup } from '../kit/cards/train-card';
import type { MetroStation, PlatformLayoutKind } from '../kit/network-data';
import type { MetroFeed } from './feed';
import { platformPlanMarkup } from './platform-plans';
import type { AirportMrtTrain } from './trains';

/**
 * `satisfies` makes the compiler demand a name for each platform layout, so a new kind cannot be
 * forgotten here.
 */
const LAYOUT_NAMES = {
  side: '側式月台',
  island: '島式月台',
  'twin-island': '雙島式月台',
  mixed: '混合式月台',
} satisfies Record<PlatformLayoutKind, string>;
/**
 * The text starts with '；' because `buildingNote` appends it directly to the floors.
 */
const STATION_NOTES: Record<string, string> = { A11: '；現況客運使用 2／3 號月台，外側側線不安排旅客列車動畫' };
/** A14 is the only station that is not open yet. */
const UNOPENED_STATION_NOTE =
  '兩座外側普通車月台、一座中央直達車島式月台，共四股軌道。新增內側軌道與銜接為示意；現況列車不在 A14 上下客。';
/** Source of the platform layout of station A14, which is under construction together with Terminal 3. */
const PLATFORM_PLAN_PAGE = OFFICIAL_PAGES.RCTP;

/**
 * A station without a layout in its data counts as having side platforms.
 */
export const layoutName = ({ platform_layout = 'side' }: MetroStation): string => LAYOUT_NAMES[platform_layout];
export const trainTitle = ({ report }: AirportMrtTrain): string =>
  railIdentity('taoyuan', 'A', report.destination_name).title;
export const timeText = (seconds: number | undefined): string => clockText(seconds, '—');

/**
 * The text is escaped here, so callers pass plain text. Tags in it would appear as characters on
 * the card.
 */
const footnote = (text: string) => `<p class="metro-footnote">${escapeHtml(text)}</p>`;

function buildingNote({ id, structure }: MetroStation): string {
  // Without structure data the note is left out altogether, whereas a single unknown floor is
  // shown as '—'.
  if (!structure) return '';
  const floors = `${structure.concourse_floor ?? '—'} 大廳 · ${structure.platform_floor ?? '—'} 月台`;
  return footnote(`${floors}${STATION_NOTES[id] ?? ''}。外觀與構件尺寸為重建估計。`);
}

function nextTrainsMarkup({ id }: MetroStation, { report, now }: MetroFeed, soundMarkup: string): string {
  // The source is named only if the report has a valid time. `soundMarkup` is inserted below as it
  // is, so it must be finished markup.
  const source = Number.isFinite(report.observed_at) ? `來源 ${timeText(report.observed_at)} · ` : '';
  return `<section data-metro-direction="N"><h3 class="metro-direction">下一班車 · 往台北方向</h3>${nextArrivalsMarkup(report, id, 'N', now())}</section>
  <section data-metro-direction="S"><h3 class="metro-direction">下一班車 · 往機場／中壢方向</h3>${nextArrivalsMarkup(report, id, 'S', now())}</section>
  ${soundMarkup}${footnote(`${source}到站依當日營運調整；站體與高程為示意。`)}`;
}

export function stationCard(station: MetroStation, feed: MetroFeed, soundMarkup: string): string {
  // Only an explicit `false` closes a station. One without the field counts as open.
  const isOpen = station.operational !== false;
  const level = station.underground ? '地下車站' : '高架車站';
  // `||` also replaces an empty result of `safeLink`, so an open station has a link even if the
  // report's source is unusable.
  const link = isOpen
    ? externalLink(safeLink(feed.report.source) || EXTERNAL_PAGES.airportMetro, '官方動態', 'button')
    : externalLink(PLATFORM_PLAN_PAGE, '月台規劃來源', 'button');
  return `${cardHeading('Taoyuan Metro', feed.stationName(station.id), isOpen ? level : '尚未開放')}
  <p class="metro-quality">${escapeHtml(isOpen ? feed.statusText() : '站體與未來月台配置示意')} · ${layoutName(station)}</p>
  ${platformPlanMarkup(station)}${buildingNote(station)}
  ${isOpen ? nextTrainsMarkup(station, feed, soundMarkup) : footnote(UNOPENED_STATION_NOTE)}
  <div class="actions metro-detail-actions">${locateButton('metro-focus', '移至車站', { icon: 'plus', className: 'primary' })}${link}</div>`;
}

export function trainCard({ report, estimate, model }: AirportMrtTrain, feed: MetroFeed): string {
  // The time is read once, so that segment, next stop and departure refer to the same moment.
  const now = feed.now();
  const reportWithSegment = timetableSegment(report, now) ?? report;
  const stop = nextStop(report, estimate, now);
  const isScheduled = isTimetableBased(report);
  // A timetable-based report shows when the timetable was fetched, any other when the train was
  // observed.
  const source = isScheduled
    ? `班次時刻擷取 ${timeText(report.timetable_fetched_at)}`
    : `來源 ${timeText(report.observed_at)}`;
  // Because of `||`, an empty or zero sequence number also appears as '—'.
  const run = report.trip_id ? `班次 ${report.trip_id}` : `運用序號 ${report.sequence || '—'}`;
  // The model's name loses a final 車 before 車型 is added, so 普通車 becomes 普通車型 and not 普通車車型.
  // `stationName` is handed to `map` on its own and therefore must not depend on `this`. The extra
  // paragraph appears only if the vehicle type differs from the service type.
  return metroDetailMarkup({
    system: 'taoyuan',
    line: 'A',
    status: estimate?.state ?? '位置暫停',
    destination: report.destination_name,
    formation: `${model.cars.length} 節 · ${model.spec.name.replace(/車$/, '')}車型`,
    direction: report.direction === 'N' ? '往台北' : '往機場／中壢',
    next: feed.stationName(stop?.station ?? estimate?.next),
    arrival: timeText(stop?.arrival),
    departure: departureText(reportWithSegment, now, feed.report.station_names),
    quality: isScheduled ? '班次時刻推定 · 非即時回報' : feed.statusText(),
    segment: reportWithSegment.segment.map(feed.stationName).join(' → '),
    footnote: `${source}；站間位置與速度為估算。${run}。`,
    extra: report.vehicle_type === report.service_type ? '' : '<p>此班使用不同車型執行服務，停靠依官方班次。</p>',
  });
}
