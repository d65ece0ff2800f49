import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  boundsOf,
  boundsRing,
  nearestPointOnPolyline,
  type Polyline,
  planLine,
  pointAlongPolyline,
  polylineLength,
} from '../../../app/src/core/plan';
import { PIER_SPACING_M } from '../../../app/src/transit/kit/network/track-parts';
import type { TrackRange } from '../../../app/src/transit/kit/network-data';
import { type TrackRecord, toPlan } from '../../../app/src/transit/kit/track-path';
import type { NationalTrack } from '../../../app/src/transit/national-rail/rail-data';
import { memoize } from '../../lib/once';
import { round2 } from '../../lib/plan';
import { indexRings } from '../../surroundings/land-use';
import { readCityRoadLines } from '../../surroundings/roads';

const BESIDE_ROAD_M = 2; // half a pier, and what the map may be wrong by
const ASIDE_M = [0, 3, -3, 6, -6, 9, -9, 12, -12, 15, -15, 18, -18];
const ALONG_COS = 0.9;

export type PierPlan = (line: Polyline, everyM: number, range?: TrackRange) => number[];

/**
 * Says where the piers of viaducts stand, metres along: beside the roads that they cross, and on the medians of those
 * that run along, whose middle lies at least `besideM` away.
 */
export function createPierPlan(roads: readonly { points: Polyline; width: number }[], besideM = 0): PierPlan {
  const index = indexRings(roads.map(({ points, width }) => boundsRing(boundsOf(points, width / 2 + BESIDE_ROAD_M))));
  return (line, everyM, [from, to] = [0, polylineLength(line)]) => {
    const isFree = (along: number) => {
      const { point, segment } = pointAlongPolyline(line, along);
      const track = planLine(line[segment], line[segment + 1]);
      return index.search(...point, ...point).every((found) => {
        const { points, width } = roads[found];
        const nearest = nearestPointOnPolyline(points, point);
        if (nearest.distance > width / 2 + BESIDE_ROAD_M) return true;
        const road = planLine(points[nearest.segment], points[nearest.segment + 1]);
        return nearest.distance >= besideM && Math.abs(road.ux * track.ux + road.uz * track.uz) > ALONG_COS;
      });
    };
    return Array.from({ length: Math.ceil((to - from) / everyM) }, (_, i) => {
      const due = from + i * everyM;
      const places = ASIDE_M.map((aside) => due + aside).filter((along) => along >= from && along <= to);
      return round2(places.find(isFree) ?? due);
    });
  };
}

/** By the roads as they are mapped. */
export const pierPlanOf = memoize((icao: AirportCode) =>
  createPierPlan(readCityRoadLines(icao).filter(({ road }) => road.level !== 'tunnel')),
);

export const placePiers = (icao: AirportCode, tracks: readonly NationalTrack[]): NationalTrack[] =>
  tracks.map((track) =>
    track.level === 'bridge' ? { ...track, piers: pierPlanOf(icao)(track.points, PIER_SPACING_M) } : track,
  );

export const placeMetroPiers = <Track extends TrackRecord>(
  plan: PierPlan,
  tracks: readonly Track[],
  everyM: number,
  firstM = 0,
): Track[] =>
  tracks.map((track) => {
    const line = toPlan(track.points);
    const [from, to] = track.visible_range ?? [0, polylineLength(line)];
    return { ...track, piers: plan(line, everyM, [from + firstM, to]) };
  });
