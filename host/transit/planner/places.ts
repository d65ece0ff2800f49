import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { memoize } from '../../../data/lib/once';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import { type RailPattern, railNetwork, shortNameOf, stationOf } from '../../../data/rail/network';
import { lineBetween } from '../../../data/rail/rail-lines';
import { busStops } from './bus-trips';

export type Place = GeoPoint & { name: string };

/**
 * Returns the track of a metro line as points on a flat plan, in metres, with the function that converts such points
 * back to longitude and latitude.
 */
const patternShapeOf = memoize((pattern: RailPattern) => {
  const middleStation = pattern.stations[Math.floor(pattern.stations.length / 2)];
  const { toPlan, toLonLat } = createLocalProjection(stationOf(middleStation).position);
  const line = pattern.shape.map(toPlan);
  return { line, distances: distancesAlong(line), toLonLat };
});

/**
 * Returns where trains stop at a station, which can be 100 m from the station's own position. `stationIndex` is the
 * station's index in the pattern.
 */
export function platformOf(pattern: RailPattern, stationIndex: number): GeoPoint {
  const { line, distances, toLonLat } = patternShapeOf(pattern);
  const { point } = pointAlongPolyline(line, pattern.metres[stationIndex], distances);
  return geoPointOf(toLonLat(point));
}

/** Returns the track between two stations of a pattern, given by their indexes. */
export function trackBetween(pattern: RailPattern, from: number, to: number): GeoPoint[] {
  const { line, toLonLat } = patternShapeOf(pattern);
  return lineBetween(line, pattern.metres[from], pattern.metres[to]).map((point) => geoPointOf(toLonLat(point)));
}

/** Returns the name and position of a station or bus stop. For metro stations, the position is that of the platform. */
export const placeOf = memoize((id: string): Place => {
  const busStop = busStops().get(id);
  if (busStop) return { name: busStop.name, ...geoPointOf(busStop.position) };
  const pattern = railNetwork().patterns.find(({ stations }) => stations.includes(id));
  const position = pattern ? platformOf(pattern, pattern.stations.indexOf(id)) : geoPointOf(stationOf(id).position);
  return { name: shortNameOf(id), ...position };
});
