/** The device's time corrected to the server's, once the page has heard from it; the device's own until then. */
export const homeNow = (): number => globalThis.airportHomeEnvironment?.now() ?? Date.now();
