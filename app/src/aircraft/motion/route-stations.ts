/**
 * The station at the far end of the stretch on which a distance lies: before the start of a route the first stretch
 * counts, past its end the last one. Zero for a route of one station.
 */
export function stationAfter(stations: readonly { readonly distance: number }[], distance: number): number {
  let low = Math.min(1, stations.length - 1);
  let high = stations.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (stations[middle].distance < distance) low = middle + 1;
    else high = middle;
  }
  return low;
}
