import { aircraftArtMarkup } from '../../aircraft-card-art';
import { cleanPlaceholder } from '../../core/clean-placeholder';
import {
  formatDayAndTime,
  formatPublishedTime,
  isCalendarDate,
  isClockText,
  parseTaipeiTime,
} from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { airlineTailBadge, chineseAirlineName } from '../../flights/airline-names';
import { CLOCK_TOLERANCE_MS, destinationScheduledArrival, estimateArrival } from '../../flights/arrival-estimate';
import { flightKind } from '../../flights/flight-codes';
import { expectedTimeMs, isRescheduled, scheduledDateOf } from '../../flights/flight-day';
import { routePlaceOf } from '../../flights/flight-identity';
import { flightStatusMarkup, savedFlightFreshness } from '../../flights/flight-status';
import { isCargoFlight, isDoneAtThisAirport } from '../../flights/flight-status-text';
import { codeshareAirlines } from '../../flights/schedule-payload';
import { terminalDisplayName } from '../../flights/terminal-facts';
import type { AirportInfo } from '../../runtime/app-config';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { pageNow } from '../../runtime/requests/page-clock';
import { transportAirports, transportChoiceSummary } from '../../transport/guide/access-guide';
import { type Fact, factsMarkup, journeyButton } from '../journey-markup';
import type { JourneyFlight, JourneyFlightItem } from '../journey-state';
import { disruptionNote } from '../setting-out';
import { arrivalBaggageMarkup } from './arrival-baggage';
import { leadTimeLabel, ROLE_LABELS } from './flight-settings';

export type FlightDetailContext = {
  /** All airports with schedules. */
  airports: Readonly<Record<string, Partial<AirportInfo>>>;
  /** Whether the page was opened from the flights tab. It then shows a map of the route. */
  fromFlights: boolean;
  /** Whether the airport has a 3D map. */
  sceneAvailable: boolean;
  /** Whether notifications are switched on and the system allows them. */
  notifications: boolean;
};

const RECENT_MS = 30 * 60_000;
const TAIWAN_TIME = ' · 台灣時間';

/**
 * Whether the data are recent enough to show check-in counters, cargo terminals and baggage belts. All other facts are
 * always shown.
 */
function hasRecentData({ fetched_at }: JourneyFlightItem, now: number): boolean {
  const age = now - parseTaipeiTime(fetched_at) * 1000;
  return age >= -CLOCK_TOLERANCE_MS && age <= RECENT_MS;
}

const isTrackable = ({ trackingSupported, verified, flight }: JourneyFlightItem): boolean =>
  trackingSupported !== false &&
  verified &&
  Boolean(parseTaipeiTime(flight.scheduled)) &&
  isCalendarDate(scheduledDateOf(flight));

const sectionMarkup = (content: string, className = '') =>
  `<section class="app-flight-section${className && ` ${className}`}">${content}</section>`;
const noteMarkup = (text: string) => `<p class="app-setting-note">${escapeHtml(text)}</p>`;

// ── Airline and airports ──

function airlineMarkup(flight: JourneyFlight): string {
  const airline = cleanPlaceholder(chineseAirlineName(flight));
  const name = airline && `${airlineTailBadge(flight)}<b>${escapeHtml(airline)}</b>`;
  const cargo = isCargoFlight(flight) ? '<span class="app-flight-cargo-tag tag">貨運航班</span>' : '';
  return `<div class="app-detail-airline">${name}${cargo}</div>`;
}

function codesharesMarkup(flight: JourneyFlight): string {
  const groups = codeshareAirlines(flight, chineseAirlineName);
  if (!groups.length) return '';
  const rows = groups.map(
    ({ airline, codes }) =>
      `<span class="app-flight-codeshare-row"><span>${escapeHtml(airline)}</span><b>${escapeHtml(codes.join(' · '))}</b></span>`,
  );
  return `<div class="app-flight-summary-codeshares"><span class="app-flight-codeshare-label">聯營航班</span>${rows.join('')}</div>`;
}

function endpointsMarkup(flight: JourneyFlight, { airports }: FlightDetailContext): string {
  const { iata, short_name } = airports[flight.airport] ?? {};
  const taiwanAirport = { code: iata || flight.airport, name: short_name || flight.airport };
  const otherPlace = routePlaceOf(flight);
  const otherAirport = { code: otherPlace.iata, name: otherPlace.primary };
  const isArrival = flightKind(flight) === 'arrival';
  const endpointMarkup = (caption: string, airport: typeof taiwanAirport) => {
    const code = escapeHtml(cleanPlaceholder(airport.code));
    const name = escapeHtml(cleanPlaceholder(airport.name));
    return code || name
      ? `<div><small>${caption}</small>${code && `<b>${code}</b>`}${name && `<span>${name}</span>`}</div>`
      : '';
  };
  const ends = [
    endpointMarkup('出發', isArrival ? otherAirport : taiwanAirport),
    endpointMarkup('抵達', isArrival ? taiwanAirport : otherAirport),
  ].filter(Boolean);
  return `<div class="app-flight-endpoints">${ends.join('<span aria-hidden="true">→</span>')}</div>`;
}

/** The time, with the date unless it is today. A delayed flight may depart on another day. */
const formatTime = (ms: number): string => formatDayAndTime(ms, pageNow());

/**
 * Shows the new time of a rescheduled flight, because the status beside it does not contain the time. Empty if the time
 * has not changed or the flight is over.
 */
function newTimeMarkup(flight: JourneyFlight): string {
  if (isDoneAtThisAirport(flight) || flight.actual || !isRescheduled(flight)) return '';
  const event = flightKind(flight) === 'arrival' ? '抵達' : '出發';
  return `<span class="app-flight-new-time">預計 ${formatTime(expectedTimeMs(flight))} ${event}</span>`;
}

function summaryMarkup(item: JourneyFlightItem, context: FlightDetailContext): string {
  const { flight, fetched_at, t: trip } = item;
  const code = [flight.code, flight.operating_code, flight.flight_display].map(cleanPlaceholder).find(Boolean);
  const warning = isCargoFlight(flight) ? '' : disruptionNote(flight);
  const status = flightStatusMarkup(flight, {
    fetchedAt: fetched_at,
    fresh: trip?.fresh,
    showFreshness: false,
    showArrivalEstimate: false,
  });
  return sectionMarkup(
    [
      airlineMarkup(flight),
      `<div class="app-flight-summary-heading">${aircraftArtMarkup(flight)}<h2>${escapeHtml(code || '航班詳情')}</h2>${status}${newTimeMarkup(flight)}</div>`,
      codesharesMarkup(flight),
      endpointsMarkup(flight, context),
      warning && `<p class="app-journey-card-warning">${warning}</p>`,
    ].join(''),
    'app-flight-summary app-aircraft-card',
  );
}

// ── Facts ──

function formatScheduledTime({ scheduled, scheduled_clock }: JourneyFlight): string {
  const clock = [formatPublishedTime(scheduled), scheduled_clock].find(isClockText);
  return clock ? clock + TAIWAN_TIME : '';
}

function formatExpectedTime(flight: JourneyFlight): string {
  const hasExpectedTime = flight.actual || flight.estimated || flight.estimated_clock;
  const at = hasExpectedTime ? expectedTimeMs(flight) : Number.NaN;
  return Number.isNaN(at) ? '' : formatTime(at) + TAIWAN_TIME;
}

function arrivalFacts({ flight, fetched_at, t: trip }: JourneyFlightItem): Fact[] {
  const scheduledArrival = destinationScheduledArrival(flight);
  const estimate = estimateArrival(flight, { fetchedAt: fetched_at, fresh: trip?.fresh });
  const explanation =
    estimate &&
    `<small class="app-arrival-estimate-note">App 依${estimate.basis}延誤推算，非航空公司公告；實際可能不同。</small>`;
  return [
    ['目的地表定抵達', scheduledArrival ? `${scheduledArrival.label} · 依班表時間` : ''],
    ['App 推估抵達', estimate ? `${estimate.label} · 目的地當地時間` : '', explanation],
  ];
}

function placeFacts(flight: JourneyFlight, isDataRecent: boolean): Fact[] {
  const terminal = cleanPlaceholder(flight.terminal);
  if (isCargoFlight(flight)) {
    const cargoTerminal = flight.cargo_terminal ?? (/貨運|貨站|cargo|freight/i.test(terminal) ? terminal : '');
    return [['貨運航廈', isDataRecent ? cleanPlaceholder(cargoTerminal) : '']];
  }
  const isDeparture = flightKind(flight) === 'departure';
  return [
    ['航廈', terminal && terminalDisplayName({ terminal })],
    ['報到櫃檯', isDeparture && isDataRecent ? cleanPlaceholder(flight.check_in_counter) : ''],
    ['登機門', cleanPlaceholder(flight.gate)],
  ];
}

function factsSection(item: JourneyFlightItem, isDataRecent: boolean): string {
  const { flight, fetched_at, t: trip } = item;
  const date = scheduledDateOf(flight);
  const list = factsMarkup([
    ['服務日期', isCalendarDate(date) ? date : ''],
    [flightKind(flight) === 'arrival' ? '抵達表定時間' : '出發表定時間', formatScheduledTime(flight)],
    ['預計／實際時間', formatExpectedTime(flight)],
    ...arrivalFacts(item),
    ...placeFacts(flight, isDataRecent),
    ['機型', cleanPlaceholder(flight.model)],
  ]);
  return sectionMarkup(
    `<h2>班機資訊</h2>${list}${noteMarkup(`${savedFlightFreshness(trip ?? { flight, fetched_at })} · 交通部 TDX／機場班表`)}`,
  );
}

// ── The trip ──

/** The button for the transport to the airport. A trip has this button among its settings instead. */
function transportMarkup({ flight, t: trip }: JourneyFlightItem, { airports }: FlightDetailContext): string {
  if (trip || isCargoFlight(flight) || !Object.hasOwn(transportAirports, flight.airport)) return '';
  const name = airports[flight.airport]?.short_name || transportAirports[flight.airport]!.name;
  const terminal = cleanPlaceholder(flight.terminal);
  const caption = [name, terminal && terminalDisplayName({ terminal })].filter(Boolean).join(' · ');
  const content = `${ctaIcon('bus')}<span><strong>機場交通</strong><small>${escapeHtml(caption)}</small></span>${ctaIcon('right')}`;
  return sectionMarkup(
    journeyButton('transport', content, 'class="app-transport-entry"'),
    'app-flight-transport-entry',
  );
}

const settingRow = (action: string, label: string, value: string, attributes = '') =>
  journeyButton(
    action,
    `<span>${label}</span><b>${escapeHtml(value)}</b>${ctaIcon('right')}`,
    `class="app-detail-setting-row"${attributes}`,
  );

function tripSettingsMarkup(item: JourneyFlightItem, { notifications }: FlightDetailContext): string {
  const { flight, t: trip } = item;
  if (!trip) {
    if (isTrackable(item)) return '';
    const isUnsupported = item.trackingSupported === false;
    return noteMarkup(isUnsupported ? '此機場尚未支援加入行程。' : '航班資訊持續更新中，請稍後再設定行程提醒。');
  }
  const isCargo = isCargoFlight(flight);
  const opensDialog = ' aria-haspopup="dialog"';
  const hasGuide = !isCargo && Object.hasOwn(transportAirports, flight.airport);
  return sectionMarkup(
    [
      `<h2>${isCargo ? '追蹤與提醒' : '行程與提醒'}</h2>`,
      isCargo ? '' : settingRow('edit-role', '追蹤用途', ROLE_LABELS[trip.role], opensDialog),
      settingRow('edit-lead', '表定時間前提醒', leadTimeLabel(trip.lead), opensDialog),
      hasGuide ? settingRow('transport', '安排交通方式', transportChoiceSummary(trip.transport)) : '',
      notifications ? '' : journeyButton('enable', '啟用裝置通知', 'class="button"'),
      noteMarkup('提醒依台灣機場的表定時間設定，航班改時則依預計時間；取消愛心會停止此航班的追蹤與尚未送出的提醒。'),
    ].join(''),
  );
}

function heartButton(item: JourneyFlightItem): string {
  const { flight, t: trip } = item;
  const className = 'app-detail-icon-button app-detail-heart';
  if (trip)
    return journeyButton(
      'remove',
      ctaIcon('heart-filled'),
      `class="${className} is-tracked" aria-label="取消追蹤航班" title="取消追蹤" aria-pressed="true" data-key="${escapeHtml(trip.key)}"`,
    );
  const label = isCargoFlight(flight) ? '追蹤航班' : '加入我的行程';
  const disabled = isTrackable(item) ? '' : ' disabled';
  return journeyButton(
    'add',
    ctaIcon('heart'),
    `class="${className}" aria-label="${label}" title="${label}" aria-pressed="false"${disabled}`,
  );
}

function footerMarkup(item: JourneyFlightItem, { sceneAvailable }: FlightDetailContext): string {
  const buttonAttributes = `class="button" data-airport="${escapeHtml(item.flight.airport)}"`;
  return `<footer class="app-detail-actions app-flight-page-actions">${[
    sceneAvailable ? journeyButton('map', `${ctaIcon('map')}機場地圖`, buttonAttributes) : '',
    journeyButton('schedule', `${ctaIcon('calendar')}班表`, buttonAttributes),
    heartButton(item),
  ].join('')}</footer>`;
}

export function flightDetailMarkup(item: JourneyFlightItem, context: FlightDetailContext): string {
  const { flight } = item;
  const isDataRecent = hasRecentData(item, pageNow());
  const airportName = context.airports[flight.airport]?.short_name || flight.airport;
  return [
    summaryMarkup(item, context),
    context.fromFlights ? '<div id="app-flight-route-slot"></div>' : '',
    context.sceneAvailable ? arrivalBaggageMarkup(flight, airportName, isDataRecent) : '',
    transportMarkup(item, context),
    factsSection(item, isDataRecent),
    tripSettingsMarkup(item, context),
    footerMarkup(item, context),
  ].join('');
}
