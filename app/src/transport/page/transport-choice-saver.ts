import type { JourneyFlightItem, JourneyTrack, TransportChoice } from '../../journeys/journey-state';
import { currentRuntime } from '../../runtime/runtime-object';
import { savedJourneyOf } from '../guide/access-guide';
import type { TransportState } from './state';

function choiceFromState(state: TransportState): TransportChoice | null {
  const { airport, entry: methodId, terminal, manualTerminal, place, mode } = state;
  if (!methodId) return null;
  const carParkId = methodId === 'drive' ? place : '';
  const choice: TransportChoice = { airport, entry: methodId, terminal, place: carParkId, mode };
  const isTerminalAnnounced = terminal !== '' && !manualTerminal;
  return isTerminalAnnounced ? { ...choice, terminalAnnounced: true } : choice;
}

/** Returns what the user has saved with the flight. Undefined if the user does not follow the flight. */
const findSavedJourney = (flightItem: JourneyFlightItem | null): JourneyTrack | undefined =>
  flightItem ? savedJourneyOf(currentRuntime()?.journeyTransportItem?.(flightItem.flight)) : undefined;

/** Returns a text that is the same for equal choices of the same flight. */
function serializeChoice({ key }: JourneyTrack, choice: TransportChoice | null | undefined): string {
  const { airport, entry, terminal, terminalAnnounced, place, mode } = choice ?? {};
  return JSON.stringify([key, airport, entry, terminal, terminalAnnounced === true, place, mode]);
}

/** Creates a function that saves the user's transport choice with the flight, if the user follows that flight. */
export function createTransportChoiceSaver(): (state: TransportState) => void {
  let choiceBeingSaved: string | undefined;

  return (state) => {
    const savedJourney = findSavedJourney(state.item);
    const choice = choiceFromState(state);
    if (!savedJourney || !choice) return;
    const newChoice = serializeChoice(savedJourney, choice);
    const savedChoice = serializeChoice(savedJourney, savedJourney.transport);
    const isAlreadySaved = newChoice === (choiceBeingSaved ?? savedChoice);
    if (isAlreadySaved) return;
    choiceBeingSaved = newChoice;
    currentRuntime()
      ?.saveJourneyTransport?.(savedJourney.key, choice)
      .catch((cause) => console.warn('The arrangement was not saved', cause))
      .finally(() => {
        const isLatestChoice = choiceBeingSaved === newChoice;
        if (isLatestChoice) choiceBeingSaved = undefined;
      });
  };
}
