import { setText } from '../../runtime/page/page-utilities';
import {
  findGuideAirport,
  findGuideTerminal,
  liveTerminalId,
  TERMINAL_UNKNOWN,
  transportAirports,
  transportModeLabels,
  transportPlaces,
} from '../guide/access-guide';
import { isRoadTransport } from '../guide/road';
import { fillSelect, optionsMarkup, type PageElements, setHidden } from './elements';
import { chosenMethod, isLimitedToFlight, mustChooseFlight, type TransportState } from './state';

type SelectOption = [value: string, label: string];

const toOptions = (records: readonly { id: string; name: string }[] = []): SelectOption[] =>
  records.map(({ id, name }) => [id, name]);

const isTerminalUnannounced = ({ item: flightItem, airport }: TransportState): boolean =>
  flightItem !== null && !liveTerminalId(flightItem, airport);

/**
 * Returns a text about the terminal to which the trip is planned, if the schedule does not tell the flight's terminal
 * yet. Otherwise returns an empty string.
 */
export function describePlannedTerminal(state: TransportState): string {
  if (!isTerminalUnannounced(state)) return '';
  const plannedTerminal = findGuideTerminal(state.airport, state.terminal);
  return plannedTerminal ? `規劃至${plannedTerminal.name}` : '航廈待公告';
}

/** Returns a warning if the terminal is missing, or if it is not the one in the schedule. Otherwise an empty string. */
function terminalWarningOf(state: TransportState): string {
  const { terminal, manualTerminal } = state;
  if (isTerminalUnannounced(state)) return terminal ? '' : '航廈尚未公告，請先選擇規劃航廈。';
  const announcedTerminal = liveTerminalId(state.item, state.airport);
  const differsFromSchedule = manualTerminal && announcedTerminal !== '' && announcedTerminal !== terminal;
  return differsFromSchedule ? '班表航廈與目前規劃航廈不同，請確認；已保留您的規劃。' : '';
}

const airportOption = (icao: string): SelectOption => {
  const { name, iata } = transportAirports[icao]!;
  return [icao, `${name} · ${iata}`];
};

function drawAirportSelect({ selects }: PageElements, state: TransportState, allowedAirports: readonly string[]): void {
  const options = allowedAirports.map(airportOption);
  const canRemoveAirport = !isLimitedToFlight(state);
  if (canRemoveAirport) options.unshift(['', '請選擇機場']);
  fillSelect(selects.airport, optionsMarkup(options), state.airport);
}

function drawTerminalSelect({ selects, terminalLabel, terminalStatus }: PageElements, state: TransportState): void {
  const airport = findGuideAirport(state.airport);
  const noTerminal: SelectOption = ['', state.item ? TERMINAL_UNKNOWN : '請選擇航廈'];
  fillSelect(selects.terminal, optionsMarkup([noTerminal, ...toOptions(airport?.terminals)]), state.terminal, !airport);

  const isOnlyPlanned = isTerminalUnannounced(state) || state.manualTerminal;
  setText(terminalLabel, isOnlyPlanned ? '規劃航廈' : '航廈');
  const warning = terminalWarningOf(state);
  setText(terminalStatus, warning);
  setHidden(terminalStatus, !warning || mustChooseFlight(state));
}

/**
 * Draws the select for car parks. It is never visible at present: only trips by car have car parks, and their details
 * already show these as buttons.
 */
function drawCarParkSelect({ selects, carParkLabel }: PageElements, state: TransportState): void {
  const method = chosenMethod(state);
  const hasCarParks = method?.places !== undefined;
  const noCarPark: SelectOption = ['', '請選擇停車場'];
  const options = [noCarPark, ...toOptions(transportPlaces(method, state.terminal))];
  fillSelect(selects.place, optionsMarkup(options), state.place, !hasCarParks);
  setHidden(carParkLabel, isRoadTransport(method) || !hasCarParks);
}

function drawDirectionSelect({ selects }: PageElements, { mode: direction }: TransportState): void {
  fillSelect(selects.mode, optionsMarkup(Object.entries(transportModeLabels)), direction);
}

/** Draws the selects for airport, terminal, direction and car park. */
export function drawSelects(elements: PageElements, state: TransportState, allowedAirports: readonly string[]): void {
  drawAirportSelect(elements, state, allowedAirports);
  drawTerminalSelect(elements, state);
  drawDirectionSelect(elements, state);
  drawCarParkSelect(elements, state);
}
