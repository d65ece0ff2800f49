// Not built yet: the island map that fits the screen, moves into an airport and answers taps. It stands still.

export type MapAirportTaps = { airports: readonly string[]; prepare: (icao: string) => Promise<boolean> };

export function bindMapAirportTaps(_options: MapAirportTaps): void {}

/** Fits the map to the screen, moves it in and follows the links into an airport. */
export function bindRegionalMap(): void {
  clearTimeout(globalThis.homeTransitionFallback);
  document.documentElement.dataset['homeTransition'] = 'ready';
}

export function bindUpcomingDialog(_document: Document = document): { dispose(): void } | undefined {
  return undefined;
}

/** Keeps the map's labels at one size on screen, and the header's height known to the styles. */
export function bindHomeLayout(): void {}
