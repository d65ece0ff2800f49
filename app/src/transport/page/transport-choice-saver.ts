import type { TransportChoice } from '../../journeys/journey-state';
import { currentRuntime } from '../../runtime/runtime-object';
import type { TransportState } from './state';

const serializeChoice = (trackKey: string, choice: TransportChoice | null | undefined): string =>
  JSON.stringify([
    trackKey,
    ...[choice?.airport, choice?.entry, choice?.terminal, choice?.terminalAnnounced === true],
    ...[choice?.place, choice?.mode],
  ]);

/** Creates a function that saves the user's transport choice with the flight, if the user follows that flight. */
export function createTransportChoiceSaver(): (state: TransportState | null) => void {
  let pendingChoice: string | undefined;

  return (state) => {
    const runtime = currentRuntime();
    const trackedFlight = state?.item && runtime?.journeyTransportItem?.(state.item.flight)?.t;
    if (!state?.entry || !trackedFlight) return;
    const { airport, entry, terminal, manualTerminal, mode } = state;
    const choice: TransportChoice = { airport, entry, terminal, place: entry === 'drive' ? state.place : '', mode };
    if (terminal && !manualTerminal) choice.terminalAnnounced = true;
    const serializedChoice = serializeChoice(trackedFlight.key, choice);
    const lastSavedChoice = pendingChoice ?? serializeChoice(trackedFlight.key, trackedFlight.transport);
    if (serializedChoice === lastSavedChoice) return;
    pendingChoice = serializedChoice;
    runtime
      ?.saveJourneyTransport?.(trackedFlight.key, choice)
      .catch((cause) => console.warn('The arrangement was not saved', cause))
      .finally(() => {
        if (pendingChoice === serializedChoice) pendingChoice = undefined;
      });
  };
}
