import type { JourneyFlightItem, JourneyTrack, TransportChoice } from '../../journeys/journey-state';
import { currentRuntime } from '../../runtime/runtime-object';
import { trackedFlightOf } from '../guide/access-guide';
import type { TransportState } from './state';

function choiceFromState(state: TransportState): TransportChoice | null {
  const { airport, entry, terminal, manualTerminal, place, mode } = state;
  if (!entry) return null;
  const choice: TransportChoice = { airport, entry, terminal, place: entry === 'drive' ? place : '', mode };
  const isTerminalFromSchedule = terminal !== '' && !manualTerminal;
  return isTerminalFromSchedule ? { ...choice, terminalAnnounced: true } : choice;
}

/** Returns the flight with what the user has saved for it. Undefined if the user does not follow the flight. */
const findTrackedFlight = (flightItem: JourneyFlightItem | null): JourneyTrack | undefined =>
  flightItem ? trackedFlightOf(currentRuntime()?.journeyTransportItem?.(flightItem.flight)) : undefined;

/** Returns a text that is the same for equal choices of the same flight. */
const serializeChoice = ({ key }: JourneyTrack, choice: TransportChoice | null | undefined): string =>
  JSON.stringify([
    key,
    ...[choice?.airport, choice?.entry, choice?.terminal, choice?.terminalAnnounced === true],
    ...[choice?.place, choice?.mode],
  ]);

/** Creates a function that saves the user's transport choice with the flight, if the user follows that flight. */
export function createTransportChoiceSaver(): (state: TransportState) => void {
  let choiceBeingSaved: string | undefined;

  return (state) => {
    const trackedFlight = findTrackedFlight(state.item);
    const choice = choiceFromState(state);
    if (!trackedFlight || !choice) return;
    const newChoice = serializeChoice(trackedFlight, choice);
    const savedChoice = serializeChoice(trackedFlight, trackedFlight.transport);
    const isAlreadySaved = newChoice === (choiceBeingSaved ?? savedChoice);
    if (isAlreadySaved) return;
    choiceBeingSaved = newChoice;
    currentRuntime()
      ?.saveJourneyTransport?.(trackedFlight.key, choice)
      .catch((cause) => console.warn('The arrangement was not saved', cause))
      .finally(() => {
        const isLatestChoice = choiceBeingSaved === newChoice;
        if (isLatestChoice) choiceBeingSaved = undefined;
      });
  };
}
