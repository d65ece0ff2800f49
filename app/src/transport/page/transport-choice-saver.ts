import type { JourneyTrack, TransportChoice } from '../../journeys/journey-state';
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
    const runtime = currentRuntime();
    const trackedFlight = state.item && trackedFlightOf(runtime?.journeyTransportItem?.(state.item.flight));
    const choice = choiceFromState(state);
    if (!trackedFlight || !choice) return;
    const newChoice = serializeChoice(trackedFlight, choice);
    const lastChoice = choiceBeingSaved ?? serializeChoice(trackedFlight, trackedFlight.transport);
    if (newChoice === lastChoice) return;
    choiceBeingSaved = newChoice;
    runtime
      ?.saveJourneyTransport?.(trackedFlight.key, choice)
      .catch((cause) => console.warn('The arrangement was not saved', cause))
      .finally(() => {
        if (choiceBeingSaved === newChoice) choiceBeingSaved = undefined;
      });
  };
}
