import { setText } from '../../runtime/page/page-utilities';
import {
  transportPlaces as carParksAt,
  guideAirport,
  guideItem,
  guideTerminal,
  liveTerminalId,
  TERMINAL_UNKNOWN,
  transportAirports,
  transportModeLabels,
} from '../guide/access-guide';
import { isRoadTransport } from '../guide/road';
import { fillSelect, optionsMarkup, type PageElements, setHidden } from './elements';
import { awaitsFlight, type TransportState } from './state';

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
  const chosen = guideTerminal(state.airport, state.terminal);
  return isTerminalUnannounced(state) ? (chosen ? `規劃至${chosen.name}` : '航廈待公告') : '';
}

function describeTerminalConflict(state: TransportState): string {
  const live = liveTerminalId(state.item, state.airport);
  if (isTerminalUnannounced(state) && !state.terminal) return '航廈尚未公告，請先選擇規劃航廈。';
  return live && state.manualTerminal && live !== state.terminal
    ? '班表航廈與目前規劃航廈不同，請確認；已保留您的規劃。'
    : '';
}

/** Draws the selects for airport, terminal, direction and car park. */
export function drawSelects(elements: PageElements, state: TransportState, allowedAirports: readonly string[]): void {
  const { selects, terminalLabel, terminalStatus, placeLabel } = elements;
  const { item, homeEntry, terminal } = state;
  const [airport, entry] = [guideAirport(state.airport), guideItem(state.airport, state.entry)];

  const airports = allowedAirports.map(
    (icao): SelectOption => [icao, `${transportAirports[icao]!.name} · ${transportAirports[icao]!.iata}`],
  );
  if (!item || homeEntry) airports.unshift(['', '請選擇機場']);
  fillSelect(selects.airport, optionsMarkup(airports), state.airport);
  fillSelect(
    selects.terminal,
    optionsMarkup([['', item ? TERMINAL_UNKNOWN : '請選擇航廈'], ...toOptions(airport?.terminals)]),
    terminal,
    !airport,
  );
  fillSelect(selects.mode, optionsMarkup(Object.entries(transportModeLabels)), state.mode);
  fillSelect(
    selects.place,
    optionsMarkup([['', '請選擇停車場'], ...toOptions(carParksAt(entry, terminal))]),
    state.place,
    !entry?.places,
  );
  setHidden(placeLabel, isRoadTransport(entry) || !entry?.places);

  const status = describeTerminalConflict(state);
  setText(terminalLabel, isTerminalUnannounced(state) || state.manualTerminal ? '規劃航廈' : '航廈');
  setText(terminalStatus, status);
  setHidden(terminalStatus, !status || awaitsFlight(state));
}
