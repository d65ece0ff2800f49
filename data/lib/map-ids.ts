/**
 * A name for a mapped thing that the extracts carry no number for: its middle in hundred-thousandths of a degree
 * (about a metre), for example "m12123215-2507712". The same thing gets the same name in every file that ships.
 */
export function mapId(positions: readonly (readonly number[])[]): string {
  const longitudes = positions.map((position) => position[0]);
  const latitudes = positions.map((position) => position[1]);
  return `m${middle(longitudes)}-${middle(latitudes)}`;
}

function middle(values: readonly number[]): number {
  return Math.round(((Math.min(...values) + Math.max(...values)) / 2) * 1e5);
}
