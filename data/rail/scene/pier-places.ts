import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  boundsOf,
  boundsRing,
  lineLength,
  nearestOnLine,
  type PlanPoint,
  pointAlong,
} from '../../../app/src/core/plan';
import type { NationalTrack } from '../../../app/src/transit/national-rail/rail-data';
import { round2 } from '../../lib/plan';
import { indexRings } from '../../surroundings/land-use';
import { readCityRoadLines } from '../../surroundings/roads';

const SPACING_M = 42;
const BESIDE_ROAD_M = 2; // half a pier, and what the map may be wrong by
const ASIDE_M = [0, 3, -3, 6, -6, 9, -9, 12, -12, 15, -15, 18, -18];

/** Says where the piers of viaducts stand: beside the roads that they cross. Over a road that runs along they keep their place. */
export function placePiers<Track extends NationalTrack>(icao: AirportCode, tracks: readonly Track[]): Track[] {
  const roads = readCityRoadLines(icao).filter(({ road }) => road.level !== 'tunnel');
  const index = indexRings(roads.map(({ points, width }) => boundsRing(boundsOf(points, width / 2 + BESIDE_ROAD_M))));
  const isFree = (place: PlanPoint) =>
    index.search(...place, ...place).every((found) => {
      const { points, width } = roads[found];
      return nearestOnLine(points, place).distance > width / 2 + BESIDE_ROAD_M;
    });
  return tracks.map((track) => {
    if (track.level !== 'bridge') return track;
    const length = lineLength(track.points);
    const piers = Array.from({ length: Math.ceil(length / SPACING_M) }, (_, i) => {
      const places = ASIDE_M.map((aside) => i * SPACING_M + aside).filter((along) => along >= 0 && along <= length);
      return round2(places.find((along) => isFree(pointAlong(track.points, along).point)) ?? i * SPACING_M);
    });
    return { ...track, piers };
  });
}
