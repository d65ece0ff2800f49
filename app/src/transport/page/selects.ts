import { setText } from '../../runtime/page/page-utilities';
import {
  transportPlaces as carParksAt,
  findGuideAirport,
  findGuideTerminal,
  liveTerminalId,
  TERMINAL_UNKNOWN,
  transportAirports,
  transportModeLabels,
} from '../guide/access-guide';
import { isRoadTransport } from '../guide/road';
import { fillSelect, optionsMarkup, type PageElements, setHidden } from './elements';
import { awaitsFlight, chosenMethod, isOpenedFromFlight, type TransportState } from './state';

type SelectOption = [value: string, label: string];

const toOptions = (records: readonly { id: string; name: string }[] = []): SelectOption[] =>
  records.map(({ id, name }) => [id, name]);

const isTerminalUnannounced = ({ item, airport }: TransportState): boolean =>
  Boolean(item) && !liveTerminalId(item, airport);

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
function warnAboutTerminal(state: TransportState): string {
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

/** Draws the selects for airport, terminal, direction and car park. */
export function drawSelects(elements: PageElements, state: TransportState, allowedAirports: readonly string[]): void {
  const { selects, terminalLabel, terminalStatus, carParkLabel } = elements;
  const { item: flightItem, terminal } = state;
  const airport = findGuideAirport(state.airport);
  const method = chosenMethod(state);

  const canRemoveAirport = !isOpenedFromFlight(state) || !flightItem;
  const airportOptions = allowedAirports.map(airportOption);
  if (canRemoveAirport) airportOptions.unshift(['', '請選擇機場']);
  const noTerminal: SelectOption = ['', flightItem ? TERMINAL_UNKNOWN : '請選擇航廈'];
  const terminalOptions = [noTerminal, ...toOptions(airport?.terminals)];
  const carParkOptions: SelectOption[] = [['', '請選擇停車場'], ...toOptions(carParksAt(method, terminal))];
  fillSelect(selects.airport, optionsMarkup(airportOptions), state.airport);
  fillSelect(selects.terminal, optionsMarkup(terminalOptions), terminal, !airport);
  fillSelect(selects.mode, optionsMarkup(Object.entries(transportModeLabels)), state.mode);
  fillSelect(selects.place, optionsMarkup(carParkOptions), state.place, !method?.places);
  setHidden(carParkLabel, isRoadTransport(method) || !method?.places);

  const warning = warnAboutTerminal(state);
  const isOnlyPlanned = isTerminalUnannounced(state) || state.manualTerminal;
  setText(terminalLabel, isOnlyPlanned ? '規劃航廈' : '航廈');
  setText(terminalStatus, warning);
  setHidden(terminalStatus, !warning || awaitsFlight(state));
}
