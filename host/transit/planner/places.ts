import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { oncePer } from '../../../data/lib/once';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import { type RailPattern, railNetwork, shortNameOf, stationOf } from '../../../data/rail/network';
import { lineBetween } from '../../../data/rail/rail-lines';
import { busStops } from './bus-trips';

export type Place = GeoPoint & { name: string };

const flatShapeOf = oncePer((pattern: RailPattern) => {
  const { toPlan, toLonLat } = createLocalProjection(
    stationOf(pattern.stations[pattern.stations.length >> 1]).position,
  );
  const line = pattern.shape.map(toPlan);
  return { line, distances: distancesAlong(line), toLonLat };
});

/** Where a pattern's train stands at its nth station. The station's own point can lie 100 m from the track. */
export function platformOf(pattern: RailPattern, at: number): GeoPoint {
  const { line, distances, toLonLat } = flatShapeOf(pattern);
  return geoPointOf(toLonLat(pointAlongPolyline(line, pattern.metres[at], distances).point));
}

/** The track of a pattern from one of its stations to another. */
export function trackOf(pattern: RailPattern, from: number, to: number): GeoPoint[] {
  const { line, toLonLat } = flatShapeOf(pattern);
  return lineBetween(line, pattern.metres[from], pattern.metres[to]).map((point) => geoPointOf(toLonLat(point)));
}

/** A station or a bus stop, at the place where one gets on. */
export const placeOf = oncePer((id: string): Place => {
  const stop = id.startsWith('BUS:') && busStops().get(id);
  if (stop) return { name: stop.name, ...geoPointOf(stop.position) };
  const pattern = railNetwork().patterns.find(({ stations }) => stations.includes(id));
  const point = pattern ? platformOf(pattern, pattern.stations.indexOf(id)) : geoPointOf(stationOf(id).position);
  return { name: shortNameOf(id), ...point };
});
