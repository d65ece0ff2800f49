import type { SheetContent } from '../page/layout';

/** Functions that tell what the web page currently shows. They read this from the page's attributes. */

export function shownViewOf(page: HTMLElement): SheetContent {
  const { transportGuidance: isGuidanceShown, transportImmersive: areInputsHidden } = page.dataset;
  if (isGuidanceShown === 'true') return 'guidance';
  return areInputsHidden === 'true' ? 'routes' : 'inputs';
}

export const guidancePhaseOf = (page: HTMLElement): string => page.dataset.transportGuidancePhase ?? '';

/** Whether the user must enter a flight before the page can show how to reach an airport. */
export function mustEnterFlight(page: HTMLElement): boolean {
  if (page.dataset.transportAwaitingFlight === 'true') return true;
  if (shownViewOf(page) !== 'inputs') return false;
  // the flight search is visible until the user has chosen a flight
  return page.querySelector('#app-transport-flight-input:not([hidden])') !== null;
}
