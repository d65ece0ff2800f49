/** The device's time corrected to the server's, once the page has heard from it; the device's own until then. */
export function homeNow(): number {
  const { airportHomeEnvironment } = globalThis as { airportHomeEnvironment?: { now?(): number } };
  return airportHomeEnvironment?.now?.() ?? Date.now();
}
