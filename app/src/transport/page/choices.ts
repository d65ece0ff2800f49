import type { JourneyFlightItem } from '../../journeys/journey-state';
import { guideAirport, guideTerminal, normalizeTransportMode, transportAirportsForFlight } from '../guide/access-guide';
import { DESTINATION_FIELD_ID, MAX_DESTINATION_LENGTH } from '../guide/controls';
import { resolvePlanningTime, type TimeChange, timeInputsAfterChange } from './planning-time';
import { draftKey, type PageContext } from './session';
import { createEmptyTabState, createTabState, type InputMode, pickTabState, type TabState } from './state';
import { createTransportChoiceSaver } from './transport-choice-saver';
import type { PageView } from './view';

export type PageChoices = ReturnType<typeof createPageChoices>;

/** Updates the page's state when the user changes a choice, such as the airport. */
export function createPageChoices({ elements, session, parts }: PageContext, view: PageView) {
  const saveChoice = createTransportChoiceSaver();
  const saveTransportChoice = () => saveChoice(session.state);

  function applyChanges(changes: Partial<TabState>, scroll?: number): void {
    if (!session.state) return;
    Object.assign(session.state, changes);
    elements.clearMessages();
    view.rebuild(scroll);
  }

  /** Applies the user's changes. If the user follows the flight, the changes are also saved with it. */
  function applyAndSave(changes: Partial<TabState>, scroll?: number): void {
    applyChanges(changes, scroll);
    saveTransportChoice();
  }

  function changeAirport(icao: string): void {
    const { state } = session;
    if (!state || icao === state.airport) return;
    const wasOpenedFromFlight = !state.homeEntry; // then the user can only choose between the flight's two airports
    const isAirportOfFlight = icao === state.item?.flight.airport;
    const keptFlight = wasOpenedFromFlight || isAirportOfFlight ? state.item : null;
    const isAirportCleared = !icao && !keptFlight;
    if (!guideAirport(icao) && !isAirportCleared) return;
    parts.busCard?.clear();
    view.hideRoadCard();
    session.routesShown = false;
    parts.planner.cancel();
    parts.map.clear(icao);
    session.overviewScroll = 0;
    applyAndSave(
      { ...createTabState(keptFlight, icao), ...(state.modeManual && { mode: state.mode, modeManual: true }) },
      0,
    );
  }

  function applyDraft({ airport, terminal, mode, modeManual, entry, place }: TabState): void {
    const item = session.state?.item ?? null;
    const isFlightAirport = transportAirportsForFlight(item).includes(airport);
    applyAndSave(
      { item: isFlightAirport ? item : null, airport, terminal, mode, modeManual, entry, place, manualTerminal: true },
      0,
    );
  }

  function onSelect({ target }: Event): void {
    const { selects } = elements;
    const { value } = target as HTMLSelectElement;
    if (target === selects.airport) changeAirport(value);
    else if (target === selects.mode) applyAndSave({ mode: normalizeTransportMode(value), modeManual: true });
    else if (target === selects.place) applyAndSave({ place: value });
    else if (target === selects.terminal) {
      const terminal = guideTerminal(session.state?.airport, value)?.id ?? '';
      applyAndSave({ terminal, manualTerminal: Boolean(terminal) });
    }
  }

  function onInput({ target }: Event): void {
    const { id, value } = target as HTMLInputElement;
    if (id !== DESTINATION_FIELD_ID || !session.state) return;
    session.state.roadDestination = value;
    session.drafts.set(draftKey(session.state), value.slice(0, MAX_DESTINATION_LENGTH));
  }

  return {
    applyAndSave,
    saveTransportChoice,
    applyDraft,
    changeAirport,
    onSelect,
    onInput,
    chooseFromAllAirports(): void {
      const { state } = session;
      if (state) parts.choiceDialog.airports(state, ({ airport }) => session.state === state && changeAirport(airport));
    },
    changeTime(kind: TimeChange, value: string): void {
      const inputs = session.state && timeInputsAfterChange(resolvePlanningTime(session.state), kind, value);
      if (!inputs) return;
      session.routesShown = false;
      applyChanges(inputs);
    },
    switchTab(from: InputMode, to: InputMode): void {
      if (!session.state) return;
      session.savedTabs.set(from, pickTabState(session.state));
      Object.assign(session.state, session.savedTabs.get(to) ?? createEmptyTabState(to));
      elements.clearMessages();
    },
    dropFlight(): void {
      if (session.state?.homeEntry && session.state.inputMode === 'flight' && session.state.item)
        applyChanges(createTabState(null, ''));
    },
    chooseFlight(item: JourneyFlightItem): void {
      // Remove the choices that the user made for the previous flight.
      if (session.state?.homeEntry) applyChanges(pickTabState(createTabState(item, item.flight.airport)));
    },
  };
}
