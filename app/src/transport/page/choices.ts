import type { JourneyFlightItem } from '../../journeys/journey-state';
import { guideAirport, guideTerminal, normalizeTransportMode, transportAirportsForFlight } from '../guide/access-guide';
import { DESTINATION_FIELD_ID, MAX_DESTINATION_LENGTH } from '../guide/controls';
import { createArrangementSaver } from './arrangement';
import { changedTime, resolvePlanningTime, type TimeChange } from './planning-time';
import { draftKey, type PageContext } from './session';
import { emptyTab, type InputMode, type TabState, tabStateOf, unchosen } from './state';
import type { PageView } from './view';

export type PageChoices = ReturnType<typeof createPageChoices>;

/** Takes what the user chooses into the page's state. */
export function createPageChoices({ elements, session, parts }: PageContext, view: PageView) {
  const saver = createArrangementSaver();
  const saveArrangement = () => saver(session.state);

  function change(changes: Partial<TabState>, scroll?: number): void {
    if (!session.state) return;
    Object.assign(session.state, changes);
    elements.clearMessages();
    view.rebuild(scroll);
  }

  /** A change that a trip keeps. */
  function arrange(changes: Partial<TabState>, scroll?: number): void {
    change(changes, scroll);
    saveArrangement();
  }

  function changeAirport(icao: string): void {
    const { state } = session;
    const item = state?.homeEntry && icao !== state.item?.flight.airport ? null : (state?.item ?? null);
    if (!state || icao === state.airport || !(guideAirport(icao) || (!icao && !item))) return;
    parts.busCard?.clear();
    view.hideRoadCard();
    session.routesShown = false;
    parts.planner.cancel();
    parts.map.clear(icao);
    session.overviewScroll = 0;
    arrange({ ...unchosen(item, icao), ...(state.modeManual && { mode: state.mode, modeManual: true }) }, 0);
  }

  function takeDraft({ airport, terminal, mode, modeManual, entry, place }: TabState): void {
    const item = session.state?.item ?? null;
    const isOfFlight = transportAirportsForFlight(item).includes(airport);
    arrange(
      { item: isOfFlight ? item : null, airport, terminal, mode, modeManual, entry, place, manualTerminal: true },
      0,
    );
  }

  function onSelect({ target }: Event): void {
    const { selects } = elements;
    const { value } = target as HTMLSelectElement;
    if (target === selects.airport) changeAirport(value);
    else if (target === selects.mode) arrange({ mode: normalizeTransportMode(value), modeManual: true });
    else if (target === selects.place) arrange({ place: value });
    else if (target === selects.terminal) {
      const terminal = guideTerminal(session.state?.airport, value)?.id ?? '';
      arrange({ terminal, manualTerminal: Boolean(terminal) });
    }
  }

  function onInput({ target }: Event): void {
    const { id, value } = target as HTMLInputElement;
    if (id !== DESTINATION_FIELD_ID || !session.state) return;
    session.state.roadDestination = value;
    session.drafts.set(draftKey(session.state), value.slice(0, MAX_DESTINATION_LENGTH));
  }

  return {
    arrange,
    saveArrangement,
    takeDraft,
    changeAirport,
    onSelect,
    onInput,
    chooseFromAllAirports(): void {
      const { state } = session;
      if (state) parts.choiceDialog.airports(state, ({ airport }) => session.state === state && changeAirport(airport));
    },
    changeTime(kind: TimeChange, value: string): void {
      const inputs = session.state && changedTime(resolvePlanningTime(session.state), kind, value);
      if (!inputs) return;
      session.routesShown = false;
      change(inputs);
    },
    switchTab(from: InputMode, to: InputMode): void {
      if (!session.state) return;
      session.savedTabs.set(from, tabStateOf(session.state));
      Object.assign(session.state, session.savedTabs.get(to) ?? emptyTab(to));
      elements.clearMessages();
    },
    dropFlight(): void {
      if (session.state?.homeEntry && session.state.inputMode === 'flight' && session.state.item)
        change(unchosen(null, ''));
    },
    chooseFlight(item: JourneyFlightItem): void {
      // Whole, for a time that was set by hand belonged to the flight before.
      if (session.state?.homeEntry) change(tabStateOf(unchosen(item, item.flight.airport)));
    },
  };
}
