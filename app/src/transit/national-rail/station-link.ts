import type { NationalRailStation } from './rail-data';

const MAP = 'https://www.openstreetmap.org';

/**
 * Returns a link to the station's node on OpenStreetMap if its id contains the node's number, otherwise to its
 * coordinates.
 */
export function stationMapLink({
  id,
  latitude,
  longitude,
}: Pick<NationalRailStation, 'id' | 'latitude' | 'longitude'>): string {
  const node = /-(\d+)$/.exec(id)?.[1];
  return node ? `${MAP}/node/${node}` : `${MAP}/?mlat=${latitude}&mlon=${longitude}#map=17/${latitude}/${longitude}`;
}
