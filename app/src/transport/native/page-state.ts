/** Reads from the attributes of the web page what it shows. */

/** Whether the page shows the guidance on a trip that has begun. */
export const isGuidanceShown = (page: HTMLElement): boolean => page.dataset.transportGuidance === 'true';

export const guidancePhaseOf = (page: HTMLElement): string => page.dataset.transportGuidancePhase ?? '';

/** Whether the page shows the fields for the trip. They are hidden while it shows routes or the guidance. */
export const areInputsShown = (page: HTMLElement): boolean =>
  !isGuidanceShown(page) && page.dataset.transportImmersive !== 'true';

/** Whether the user must enter a flight before the page can show how to reach an airport. */
export function mustEnterFlight(page: HTMLElement): boolean {
  const isFlightMissing = page.dataset.transportAwaitingFlight === 'true';
  const flightInput = page.querySelector('#app-transport-flight-input:not([hidden])');
  return isFlightMissing || (areInputsShown(page) && flightInput !== null);
}
