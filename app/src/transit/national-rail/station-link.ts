import type { NationalRailStation } from './rail-data';

const MAP = 'https://www.openstreetmap.org';

/** The station's node on the map where its id has a number; else its place there. */
export function stationMapLink({
  id,
  latitude,
  longitude,
}: Pick<NationalRailStation, 'id' | 'latitude' | 'longitude'>): string {
  const node = /-(\d+)$/.exec(id)?.[1];
  return node ? `${MAP}/node/${node}` : `${MAP}/?mlat=${latitude}&mlon=${longitude}#map=17/${latitude}/${longitude}`;
}
