import { buildSongshan } from '../../app/src/airports/songshan/build-songshan';
import type { SongshanData } from '../../app/src/airports/songshan/scene-data';
import type { Polyline } from '../../app/src/core/plan';
import { fromAirport } from '../taipei/outlines';

const NEIGHBOURHOOD_M = 1500;

/** The airport with its rivers, hills and next neighbours: the whole city would make a file too large for a phone. */
export function buildSongshanAlone(data: SongshanData) {
  const isNear = ({ points }: { points: Polyline }) => points.every((point) => fromAirport(point) < NEIGHBOURHOOD_M);
  return buildSongshan({ ...data, roads: data.roads.filter(isNear), context: data.context.filter(isNear) });
}
