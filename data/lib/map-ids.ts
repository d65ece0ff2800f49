/**
 * Makes an id for a mapped object without an OpenStreetMap number: the centre of its bounds in units of 0.00001° (about
 * a metre), for example "m12123215-2507712". So an object has the same id in every file.
 */
export function idFromCentre(positions: readonly (readonly number[])[]): string {
  const longitudes = positions.map((position) => position[0]);
  const latitudes = positions.map((position) => position[1]);
  return `m${centreOf(longitudes)}-${centreOf(latitudes)}`;
}

function centreOf(values: readonly number[]): number {
  return Math.round(((Math.min(...values) + Math.max(...values)) / 2) * 1e5);
}
