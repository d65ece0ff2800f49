import { escapeHtml } from '../../core/text';
import type { JourneyFlight } from '../../journeys/journey-state';
import { cancellationNote } from '../../journeys/setting-out';
import { currentRuntime } from '../../runtime/runtime-object';
import {
  guideTerminal,
  isPublicTransportId,
  selectableItems,
  transportAirports,
  transportModeLabels,
} from '../guide/access-guide';
import { transportButton, transportIcon } from '../guide/controls';
import { titleInItemList } from '../guide/item-markup';
import type { TransportState } from './state';

const SHORT_NAMES: Readonly<Record<string, string>> = { RCTP: '桃園', RCSS: '松山', RCKH: '高雄', RCMQ: '臺中' };

export function airportTabsMarkup(allowed: readonly string[], chosen: string): string {
  const tabs = allowed.map((icao) => {
    const { name, iata } = transportAirports[icao]!;
    return `<button type="button" role="tab" data-map-airport="${icao}" aria-selected="${icao === chosen}" aria-label="${name} ${iata}"><strong>${SHORT_NAMES[icao] ?? name}</strong><span>${iata}</span></button>`;
  });
  return `${tabs.join('')}<button type="button" class="app-transport-airport-all" data-map-airport-all aria-label="開啟全部機場清單">全部</button>`;
}

export const methodTabsMarkup = ({ airport, entry }: TransportState): string =>
  selectableItems(airport)
    .map((item) => {
      const isPressed = item.id === entry || [item.id, entry].every(isPublicTransportId);
      const content =
        item.id === 'drive'
          ? `${transportIcon('driving')}開車`
          : transportIcon(item.icon) + escapeHtml(titleInItemList(item));
      return transportButton('item', content, `data-item="${item.id}" aria-pressed="${isPressed}"`);
    })
    .join('');

function flightIdentityMarkup(flight: JourneyFlight): string {
  const runtime = currentRuntime();
  const airline = runtime?.chineseAirlineName?.(flight) || flight.airline_zh || flight.airline || '航空公司未辨識';
  return `<div class="app-transport-flight-identity">${runtime?.airlineTailBadge?.(flight) ?? ''}<span><strong>${escapeHtml(flight.code || flight.operating_code || '航班')}</strong><small>${escapeHtml(airline)}</small></span></div>`;
}

function describeOtherAirport(flight: JourneyFlight): string {
  const { route_place: route, announcement_destination: announced, other = '' } = flight;
  const names = [
    route?.city,
    route?.airport_name,
    announced?.name,
    flight.other_name,
    flight.destination_display,
    flight.origin_display,
    flight.destination,
    other,
  ];
  const iata = route?.iata || flight.destination_iata || announced?.iata || (/^[A-Z]{3}$/.test(other) ? other : '');
  return [...new Set([names.find(Boolean) ?? '地點未提供', iata])].filter(Boolean).join(' · ');
}

/**
 * Returns the markup for the chosen flight. `terminalSummary` replaces the terminal's name if the schedule does not
 * tell the terminal yet.
 */
export function selectedFlightMarkup(state: TransportState, flight: JourneyFlight, terminalSummary: string): string {
  const { airport, terminal, mode, homeEntry } = state;
  const plan = [
    transportAirports[airport]!.iata,
    terminalSummary || guideTerminal(airport, terminal)?.name,
    transportModeLabels[mode],
  ];
  const warning = cancellationNote(flight);
  const reselect = homeEntry
    ? transportButton('reselect-flight', '更換航班', 'class="app-transport-location-link"')
    : '';
  return `<section class="app-transport-map-context" aria-label="已選航班"><div class="app-transport-map-context-heading">${flightIdentityMarkup(flight)}${reselect}</div>
<div class="app-transport-flight-route"><span>${flight.kind === 'arrival' ? '來自' : '前往'} <strong>${escapeHtml(describeOtherAirport(flight))}</strong></span><time>${escapeHtml((flight.date || flight.scheduled)?.slice(0, 10))}</time></div>
<p>${escapeHtml(plan.filter(Boolean).join(' · '))}</p>${warning && `<p role="alert">${warning}</p>`}</section>`;
}
