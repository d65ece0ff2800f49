import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  boundsOf,
  boundsRing,
  nearestPointOnPolyline,
  type Polyline,
  planLine,
  pointAlongPolyline,
  polylineLength,
  range,
} from '../../../app/src/core/plan';
import { PIER_SPACING_M } from '../../../app/src/transit/kit/network/track-parts';
import type { TrackRange } from '../../../app/src/transit/kit/network-data';
import { type TrackRecord, toPlan } from '../../../app/src/transit/kit/track-path';
import type { NationalTrack } from '../../../app/src/transit/national-rail/rail-data';
import { memoize } from '../../lib/once';
import { round2 } from '../../lib/plan';
import { indexRings } from '../../surroundings/land-use';
import { readCityRoadLines } from '../../surroundings/roads';

const ROAD_CLEARANCE_M = 2; // half the width of a pier, plus the map's inaccuracy
/** How many metres a pier may be moved along the track to stand clear of a road. The shifts are tried in this order. */
const SHIFTS_M = [0, 3, -3, 6, -6, 9, -9, 12, -12, 15, -15, 18, -18];
const MIN_PARALLEL_COS = 0.9;

export type FindPiers = (track: Polyline, everyM: number, range?: TrackRange) => number[];

/**
 * Returns a function that finds positions for a viaduct's piers, in metres along its track. Piers stand clear of the
 * roads that cross below. Roads that run parallel to the track may have piers on their median: these must only be
 * `minFromCentreLineM` away from the centre line of each carriageway.
 */
export function createPierFinder(
  roads: readonly { points: Polyline; width: number }[],
  minFromCentreLineM = 0,
): FindPiers {
  const roadBounds = indexRings(
    roads.map(({ points, width }) => boundsRing(boundsOf(points, width / 2 + ROAD_CLEARANCE_M))),
  );
  function canPierStandAt(track: Polyline, along: number): boolean {
    const { point, segment } = pointAlongPolyline(track, along);
    const trackLine = planLine(track[segment], track[segment + 1]);
    const nearbyRoads = roadBounds.search(...point, ...point).map((index) => roads[index]);
    return nearbyRoads.every(({ points, width }) => {
      const nearest = nearestPointOnPolyline(points, point);
      const isClear = nearest.distance > width / 2 + ROAD_CLEARANCE_M;
      if (isClear) return true;
      const roadLine = planLine(points[nearest.segment], points[nearest.segment + 1]);
      const isParallel = Math.abs(roadLine.ux * trackLine.ux + roadLine.uz * trackLine.uz) > MIN_PARALLEL_COS;
      const isOnMedian = isParallel && nearest.distance >= minFromCentreLineM;
      return isOnMedian;
    });
  }
  return (track, everyM, [from, to] = [0, polylineLength(track)]) =>
    range(from, to, everyM).map((regularPosition) => {
      const possiblePositions = SHIFTS_M.map((shift) => regularPosition + shift);
      const freePosition = possiblePositions.find(
        (along) => along >= from && along <= to && canPierStandAt(track, along),
      );
      return round2(freePosition ?? regularPosition);
    });
}

/** Returns a function that places a viaduct's piers where they do not stand on a mapped road. */
export const pierFinderOf = memoize((icao: AirportCode) =>
  createPierFinder(readCityRoadLines(icao).filter(({ road }) => road.level !== 'tunnel')),
);

export const addRailwayPiers = (icao: AirportCode, tracks: readonly NationalTrack[]): NationalTrack[] =>
  tracks.map((track) =>
    track.level === 'bridge' ? { ...track, piers: pierFinderOf(icao)(track.points, PIER_SPACING_M) } : track,
  );

export const addMetroPiers = <Track extends TrackRecord>(
  findPiers: FindPiers,
  tracks: readonly Track[],
  everyM: number,
  firstM = 0,
): Track[] =>
  tracks.map((track) => {
    const line = toPlan(track.points);
    const [from, to] = track.visible_range ?? [0, polylineLength(line)];
    return { ...track, piers: findPiers(line, everyM, [from + firstM, to]) };
  });
