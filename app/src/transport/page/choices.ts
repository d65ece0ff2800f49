import type { JourneyFlightItem } from '../../journeys/journey-state';
import {
  findGuideAirport,
  findGuideTerminal,
  normalizeTransportMode,
  transportAirportsForFlight,
} from '../guide/access-guide';
import { DESTINATION_FIELD_ID, MAX_DESTINATION_LENGTH } from '../guide/controls';
import { resolvePlanningTime, type TimeChange, timeInputsAfterChange } from './planning-time';
import { destinationDraftKey, type PageContext } from './session';
import {
  createChoices,
  createInitialChoices,
  type InputMode,
  isOpenedFromFlight,
  NO_AIRPORT,
  pickChoices,
  SCROLLED_TO_TOP,
  type TransportState,
  type TripChoices,
  UNSET_TIME,
} from './state';
import { createTransportChoiceSaver } from './transport-choice-saver';
import type { PageView } from './view';

export type PageChoices = ReturnType<typeof createPageChoices>;

/** Updates the page's state when the user changes a choice, such as the airport. */
export function createPageChoices({ elements, session, parts }: PageContext, view: PageView) {
  const saveChoice = createTransportChoiceSaver();
  const saveTransportChoice = () => {
    if (session.state) saveChoice(session.state);
  };

  function applyChanges(changes: Partial<TripChoices>, scrollTop?: number): void {
    if (!session.state) return;
    Object.assign(session.state, changes);
    elements.clearMessages();
    view.render(scrollTop);
  }

  /** Applies the user's changes. If the user follows the flight, the changes are also saved with it. */
  function applyAndSave(changes: Partial<TripChoices>, scrollTop?: number): void {
    applyChanges(changes, scrollTop);
    saveTransportChoice();
  }

  /** If the user changes to an airport that does not belong to the flight, the page forgets the flight. */
  function flightItemAfterAirportChange(state: TransportState, icao: string): JourneyFlightItem | null {
    const isAirportOfFlight = isOpenedFromFlight(state) || icao === state.item?.flight.airport;
    return isAirportOfFlight ? state.item : null;
  }

  /** `icao` is `NO_AIRPORT` if the user has removed the airport. */
  function changeAirport(icao: string): void {
    const { state } = session;
    const isSelectable = icao === NO_AIRPORT || findGuideAirport(icao) !== undefined;
    if (!state || !isSelectable || icao === state.airport) return;
    session.routesShown = false;
    session.overviewScroll = 0;
    parts.planner.cancel();
    const choices = createChoices(flightItemAfterAirportChange(state, icao), icao);
    const isDirectionChosenByUser = state.modeManual;
    if (isDirectionChosenByUser) Object.assign(choices, { mode: state.mode, modeManual: true });
    applyAndSave(choices, SCROLLED_TO_TOP);
  }

  /** Applies what the user has confirmed in the dialog for airport, terminal and means of transport. */
  function applyDialogChoices(confirmed: TransportState): void {
    const flightItem = session.state?.item ?? null;
    const isAirportOfFlight = transportAirportsForFlight(flightItem).includes(confirmed.airport);
    const item = isAirportOfFlight ? flightItem : null;
    applyAndSave({ ...pickChoices(confirmed), item, manualTerminal: true }, SCROLLED_TO_TOP);
  }

  function onSelect({ target }: Event): void {
    const { selects } = elements;
    const { value } = target as HTMLSelectElement;
    if (target === selects.airport) changeAirport(value);
    else if (target === selects.mode) applyAndSave({ mode: normalizeTransportMode(value), modeManual: true });
    else if (target === selects.place) applyAndSave({ place: value });
    else if (target === selects.terminal) {
      const terminal = findGuideTerminal(session.state?.airport, value)?.id ?? '';
      applyAndSave({ terminal, manualTerminal: Boolean(terminal) });
    }
  }

  function onInput({ target }: Event): void {
    const { id, value } = target as HTMLInputElement;
    if (id !== DESTINATION_FIELD_ID || !session.state) return;
    session.state.roadDestination = value;
    session.destinationDrafts.set(destinationDraftKey(session.state), value.slice(0, MAX_DESTINATION_LENGTH));
  }

  return {
    applyAndSave,
    saveTransportChoice,
    applyDialogChoices,
    changeAirport,
    onSelect,
    onInput,
    chooseFromAllAirports(): void {
      const { state, visitId } = session;
      if (!state) return;
      parts.choiceDialog.airports(state, ({ airport }) => {
        if (session.visitId === visitId) changeAirport(airport);
      });
    },
    changeTime(kind: TimeChange, value: string): void {
      if (!session.state) return;
      const inputs = timeInputsAfterChange(resolvePlanningTime(session.state), kind, value);
      if (!inputs) return;
      session.routesShown = false;
      applyChanges(inputs);
    },
    switchTab(from: InputMode, to: InputMode): void {
      if (!session.state) return;
      session.savedChoices.set(from, pickChoices(session.state));
      Object.assign(session.state, session.savedChoices.get(to) ?? createInitialChoices(to));
      elements.clearMessages();
    },
    /** Called when the user changes the input of the flight search, so that the found flight no longer fits. */
    dropFlight(): void {
      const { state } = session;
      const isFlightFromSearch = state?.item && state.inputMode === 'flight' && !isOpenedFromFlight(state);
      if (isFlightFromSearch) applyChanges(createChoices(null, NO_AIRPORT));
    },
    chooseFlight(item: JourneyFlightItem): void {
      if (!session.state || isOpenedFromFlight(session.state)) return;
      // The time that the user has set for the previous flight does not fit this one.
      applyChanges({ ...createChoices(item, item.flight.airport), ...UNSET_TIME });
    },
  };
}
