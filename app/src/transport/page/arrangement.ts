/*
 * Saves the chosen means of transport with the trip to which the page's flight belongs. Each call
 * builds a choice from the state and hands it to the runtime only if it differs from the save
 * under way or, without one, from the stored choice.
 */
import type { TransportChoice } from '../../journeys/journey-state';
import { currentRuntime } from '../../runtime/runtime-object';
import type { TransportState } from './state';

/**
 * JSON writes undefined as null here, so a missing field equals null.
 */
const textOf = (track: string, choice: TransportChoice | null | undefined): string =>
  JSON.stringify([
    track,
    ...[choice?.airport, choice?.entry, choice?.terminal, choice?.terminalAnnounced === true],
    ...[choice?.place, choice?.mode],
  ]);

/** Saves what the user has arranged with the trip, while the page's flight is one. The trips tell of a failure. */
export function createArrangementSaver(): (state: TransportState | null) => void {
  let underWay: string | undefined;

  return (state) => {
    const runtime = currentRuntime();
    const track = state?.item && runtime?.journeyTransportItem?.(state.item.flight)?.t;
    if (!state?.entry || !track) return;
    const { airport, entry, terminal, manualTerminal, mode } = state;
    const choice: TransportChoice = { airport, entry, terminal, place: entry === 'drive' ? state.place : '', mode };
    if (terminal && !manualTerminal) choice.terminalAnnounced = true;
    const text = textOf(track.key, choice);
    if (text === (underWay ?? textOf(track.key, track.transport))) return;
    underWay = text;
    runtime
      ?.saveJourneyTransport?.(track.key, choice)
      .catch((cause) => console.warn('The arrangement was not saved', cause))
      .finally(() => {
        // A newer save may have replaced the text meanwhile, and its entry must stay until that
        // save ends.
        if (underWay === text) underWay = undefined;
      });
  };
}
