/*
 * Builds the HTML strings for the top of the transport sheet: the tabs for airports and means of
 * transport, and the summary of the chosen flight. The functions change no state and attach no
 * listeners; the layout passes their results to `morphHTML` and reacts to the data attributes in
 * them. For the summary, several optional fields of the flight are tried in turn until one is
 * filled, so an incomplete schedule still gives a readable text.
 */
import { escapeHtml } from '../../core/text';
import type { JourneyFlight } from '../../journeys/journey-state';
import { disruptionNote } from '../../journeys/setting-out';
import { currentRuntime } from '../../runtime/runtime-object';
import {
  findGuideTerminal,
  isPublicTransportId,
  selectableMethods,
  transportAirports,
  transportModeLabels,
} from '../guide/access-guide';
import { transportButton, transportIcon } from '../guide/controls';
import type { TransportGuideItem } from '../guide/guide-types';
import { shortMethodTitle } from '../guide/item-markup';
import { isOpenedFromFlight, type TransportState } from './state';

const SHORT_NAMES: Readonly<Record<string, string>> = { RCTP: '桃園', RCSS: '松山', RCKH: '高雄', RCMQ: '臺中' };

export function airportTabsMarkup(allowed: readonly string[], chosen: string): string {
  const tabs = allowed.map((icao) => {
    // Each code in `allowed` must be a key of `transportAirports`, otherwise the destructuring
    // throws.
    const { name, iata } = transportAirports[icao]!;
    return `<button type="button" role="tab" data-map-airport="${icao}" aria-selected="${icao === chosen}" aria-label="${name} ${iata}"><strong>${SHORT_NAMES[icao] ?? name}</strong><span>${iata}</span></button>`;
  });
  // This button has neither `role="tab"` nor `data-map-airport`. The layout therefore skips it
  // when arrow keys move between the tabs, and opens the full list when it is clicked.
  return `${tabs.join('')}<button type="button" class="app-transport-airport-all" data-map-airport-all aria-label="開啟全部機場清單">全部</button>`;
}

const methodTabContent = (method: TransportGuideItem): string =>
  method.id === 'drive'
    ? `${transportIcon('driving')}開車`
    : transportIcon(method.icon) + escapeHtml(shortMethodTitle(method));

export function methodTabsMarkup({ airport, entry: chosenId }: TransportState): string {
  const isPublicTransportChosen = isPublicTransportId(chosenId);
  const tabs = selectableMethods(airport).map((method) => {
    // metro and bus share one tab
    const isPressed = isPublicTransportId(method.id) ? isPublicTransportChosen : method.id === chosenId;
    return transportButton('item', methodTabContent(method), `data-item="${method.id}" aria-pressed="${isPressed}"`);
  });
  return tabs.join('');
}

function flightIdentityMarkup(flight: JourneyFlight): string {
  const runtime = currentRuntime();
  // Uses `||` instead of `??`, so that an empty name also falls through to the next source.
  const airline = runtime?.chineseAirlineName?.(flight) || flight.airline_zh || flight.airline || '航空公司未辨識';
  return `<div class="app-transport-flight-identity">${runtime?.airlineTailBadge?.(flight) ?? ''}<span><strong>${escapeHtml(flight.code || flight.operating_code || '航班')}</strong><small>${escapeHtml(airline)}</small></span></div>`;
}

/**
 * Returns the name of the place at the other end of the flight. Each source of schedules fills different fields. They
 * are tried in order, the best names first.
 */
const placeAtOtherEnd = (flight: JourneyFlight): string =>
  flight.route_place?.city ||
  flight.route_place?.airport_name ||
  flight.announcement_destination?.name ||
  flight.other_name ||
  flight.destination_display ||
  flight.origin_display ||
  flight.destination ||
  flight.other ||
  '地點未提供';

/** Returns the IATA code of the airport at the other end of the flight. Empty if the schedule does not contain it. */
function airportCodeAtOtherEnd(flight: JourneyFlight): string {
  const { route_place, destination_iata, announcement_destination, other: nameOrCode = '' } = flight;
  const code = route_place?.iata || destination_iata || announcement_destination?.iata;
  if (code) return code;
  // `other` may hold a name or a code. "NRT" is accepted, while "Tokyo" or "東京" gives an empty
  // result.
  const isCode = /^[A-Z]{3}$/.test(nameOrCode);
  return isCode ? nameOrCode : '';
}

/** Returns the place and the airport's code, for example "東京 · NRT". */
function describeOtherEnd(flight: JourneyFlight): string {
  const name = placeAtOtherEnd(flight);
  const code = airportCodeAtOtherEnd(flight);
  // If `other` with "NRT" is the only filled field, name and code are both "NRT". The comparison
  // avoids "NRT · NRT".
  return code === '' || code === name ? name : `${name} · ${code}`;
}

function flightRouteMarkup(flight: JourneyFlight): string {
  const direction = flight.kind === 'arrival' ? '來自' : '前往';
  // Keeps only the day of a full timestamp: "2026-12-30T23:59:00+08:00" becomes "2026-12-30".
  const date = (flight.date || flight.scheduled)?.slice(0, 10);
  return `<div class="app-transport-flight-route"><span>${direction} <strong>${escapeHtml(describeOtherEnd(flight))}</strong></span><time>${escapeHtml(date)}</time></div>`;
}

/**
 * Returns the markup for the chosen flight. `terminalSummary` replaces the terminal's name if the schedule does not
 * tell the terminal yet.
 */
export function selectedFlightMarkup(state: TransportState, flight: JourneyFlight, terminalSummary: string): string {
  const { airport, terminal, mode } = state;
  const canChangeFlight = !isOpenedFromFlight(state);
  const changeButton = canChangeFlight
    ? transportButton('reselect-flight', '更換航班', 'class="app-transport-location-link"')
    : '';
  const heading = `<div class="app-transport-map-context-heading">${flightIdentityMarkup(flight)}${changeButton}</div>`;
  const terminalName = terminalSummary || findGuideTerminal(airport, terminal)?.name;
  // The airport must be known here, which the layout checks before it calls this function. A
  // missing terminal name is filtered out, so that no empty part is left between two separators.
  const trip = [transportAirports[airport]!.iata, terminalName, transportModeLabels[mode]].filter(Boolean).join(' · ');
  // The layout uses the same function to decide whether the summary stays visible beside routes or
  // guidance, so the warning is not hidden with the input fields.
  const warning = disruptionNote(flight);
  const warningMarkup = warning ? `<p role="alert">${warning}</p>` : '';
  return `<section class="app-transport-map-context" aria-label="已選航班">${heading}
${flightRouteMarkup(flight)}
<p>${escapeHtml(trip)}</p>${warningMarkup}</section>`;
}
