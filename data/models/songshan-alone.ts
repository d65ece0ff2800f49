import { buildSongshan } from '../../app/src/airports/songshan/build-songshan';
import type { SongshanData } from '../../app/src/airports/songshan/scene-data';
import type { Polyline } from '../../app/src/core/plan';
import { distanceFromAirport } from '../taipei/outlines';

const NEIGHBOURHOOD_M = 1500;

/**
 * Builds the airport with its rivers, hills and nearest neighbours. With the whole city, the file would be too large
 * for a phone.
 */
export function buildSongshanWithoutCity(data: SongshanData) {
  const isNear = ({ points }: { points: Polyline }) =>
    points.every((point) => distanceFromAirport(point) < NEIGHBOURHOOD_M);
  return buildSongshan({ ...data, roads: data.roads.filter(isNear), context: data.context.filter(isNear) });
}
