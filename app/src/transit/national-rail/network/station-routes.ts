import type { PlanPoint } from '../../../core/plan';
import type { TrackPoint } from '../../kit/network-data';
import { createTrackPath, nearestTrackPoint, type TrackPath } from '../../kit/track-path';
import type { NationalRailData, NationalRailStation, TrackLevel } from '../rail-data';
import { headingOf, type RailPath } from './paths';
import { findRouteThroughSiding } from './sidings';
import { createTrackChains, dot, type TrackLink } from './track-chains';

/** The part of a route that lies on one track. `start` and `end` are distances along the route. */
type RoutePart = TrackLink & { start: number; end: number; level: TrackLevel };

/** The line through a station, several kilometres long, along which its trains are placed. */
export type StationRoute = {
  stop: NationalRailStation;
  path: TrackPath;
  /** Distance of the station along `path`. */
  center: number;
  parts: RoutePart[];
  isTunnelAt(distance: number): boolean;
  /** +1 if northbound trains run towards increasing distance, otherwise −1. */
  north: number;
  /** Distances of other routes' stations along `path`. Null for a station that is not on it. */
  projections: Map<StationRoute, number | null>;
  /** The routes of the two running directions, if the station has two tracks. */
  directional?: { north: StationRoute; south: StationRoute };
  /** The route through the siding where a train waits while another overtakes it. */
  siding?: StationRoute;
};

const NO_TRACKS: ReadonlySet<number> = new Set();
const PARALLEL = { minGapM: 3.55, maxGapM: 32, heightM: 3, headingM: 25, minCosine: 0.94, minToEndM: 12 };
/**
 * Stations of the conventional railway in Kaohsiung, from south to north. Near them, the direction to the next station
 * in this list counts as north, because the line winds.
 */
const KAOHSIUNG_LINE =
  '九曲堂 後庄 鳳山 正義 科工館 民族 高雄 三塊厝 鼓山 美術館 內惟 左營(舊城) 新左營 楠梓 橋頭 岡山'.split(' ');

/** Directions in the scene in which northbound trains run, roughly. */
const NORTHBOUND: PlanPoint = [1, 0];
const NORTHBOUND_IN_TAICHUNG: PlanPoint = [-1, 0];
const NORTHBOUND_IN_KAOHSIUNG: PlanPoint = [0, -1];

function northboundDirection({ airport, stations }: NationalRailData, station: NationalRailStation): PlanPoint {
  if (airport === 'RCKH') return directionAlongKaohsiungLine(station, stations) ?? NORTHBOUND_IN_KAOHSIUNG;
  return airport === 'RCMQ' ? NORTHBOUND_IN_TAICHUNG : NORTHBOUND;
}

/**
 * Returns the direction from a station to its northern neighbour. For the northernmost station, returns the direction
 * from its southern neighbour to it.
 */
function directionAlongKaohsiungLine(
  { name, point }: NationalRailStation,
  stations: readonly NationalRailStation[],
): PlanPoint | undefined {
  const index = KAOHSIUNG_LINE.indexOf(name);
  if (index < 0) return undefined;
  const findPoint = (stationName: string) =>
    stationName === name ? point : stations.find((station) => station.name === stationName)?.point;
  const southIndex = Math.min(index, KAOHSIUNG_LINE.length - 2);
  const south = findPoint(KAOHSIUNG_LINE[southIndex]);
  const north = findPoint(KAOHSIUNG_LINE[southIndex + 1]);
  return south && north && [north[0] - south[0], north[1] - south[1]];
}

function buildRoute(
  data: NationalRailData,
  paths: readonly RailPath[],
  stop: NationalRailStation,
  links: readonly TrackLink[],
): StationRoute {
  const points: TrackPoint[] = [];
  let length = 0;
  const parts = links.map(({ index, reverse }): RoutePart => {
    const track = paths[index];
    const trackPoints = reverse ? track.points.toReversed() : track.points;
    const isFirst = points.length === 0;
    points.push(...(isFirst ? trackPoints : trackPoints.slice(1))); // tracks share the point at which they meet
    const start = length;
    length += track.length;
    return { index, reverse, start, end: length, level: track.level };
  });
  const path = createTrackPath({ points });
  const center = parts.find(({ index }) => index === stop.track)!.start + stop.distance;
  function isTunnelAt(along: number): boolean {
    for (const part of parts) if (part.end >= along) return part.level === 'tunnel';
    return false;
  }
  return {
    stop,
    path,
    center,
    parts,
    isTunnelAt,
    north: northboundSign(data, stop, path, center),
    projections: new Map(),
  };
}

/** Returns +1 if northbound trains run towards increasing distance, otherwise −1. */
function northboundSign(data: NationalRailData, stop: NationalRailStation, path: TrackPath, center: number): number {
  return dot(headingOf(path, center - 40, center + 40), northboundDirection(data, stop)) >= 0 ? 1 : -1;
}

/** Finds the nearest track parallel to a station's track, and whether it lies to the left of a northbound train. */
function findParallelTrack(data: NationalRailData, paths: readonly RailPath[], stop: NationalRailStation) {
  const stationTrack = paths[stop.track];
  const stationPoint = stationTrack.sample(stop.distance);
  const northwardStepM = northboundSign(data, stop, stationTrack, stop.distance) * PARALLEL.headingM;
  const north = headingOf(stationTrack, stop.distance - northwardStepM, stop.distance + northwardStepM);
  const neighbours = paths.flatMap((path, trackIndex) => {
    if (path === stationTrack || path.system !== stationTrack.system || path.level !== stationTrack.level) return [];
    const { at: distanceAlong, distance: gapM, point } = nearestTrackPoint(path, stationPoint);
    const isBeside = gapM >= PARALLEL.minGapM && gapM <= PARALLEL.maxGapM;
    const isLevel = Math.abs(point[1] - stationPoint[1]) <= PARALLEL.heightM;
    const isParallel = isParallelAt(path, distanceAlong, north);
    return isBeside && isLevel && isParallel ? [{ trackIndex, distanceAlong, gapM, point }] : [];
  });
  const [nearest] = neighbours.sort((a, b) => a.gapM - b.gapM);
  if (!nearest) return undefined;
  const { trackIndex, distanceAlong, point } = nearest;
  const isLeft = north[0] * (point[2] - stationPoint[2]) - north[1] * (point[0] - stationPoint[0]) < 0;
  return { trackIndex, distanceAlong, isLeft };
}

/** Whether a path runs parallel to `direction` at the point `distanceAlong`, and does not end near that point. */
function isParallelAt(path: RailPath, distanceAlong: number, direction: PlanPoint): boolean {
  const heading = headingOf(path, distanceAlong - PARALLEL.headingM, distanceAlong + PARALLEL.headingM);
  const endsNearby = Math.min(distanceAlong, path.length - distanceAlong) <= PARALLEL.minToEndM;
  return Math.abs(dot(heading, direction)) >= PARALLEL.minCosine && !endsNearby;
}

/**
 * Creates for each station the route on which trains pass it. `paths` has the path of each running track, in the same
 * order as `data.tracks`. Trains run on the left. They use `sidings` only to wait there.
 */
export function createStationRoutes(
  data: NationalRailData,
  paths: readonly RailPath[],
  sidings: readonly RailPath[] = [],
): Map<string, StationRoute> {
  const chainThrough = createTrackChains(paths);
  const platforms = data.stations.map((stop) => {
    const parallel = findParallelTrack(data, paths, stop);
    if (!parallel) return { stop };
    const otherStop = { ...stop, track: parallel.trackIndex, distance: parallel.distanceAlong };
    return { stop, pair: parallel.isLeft ? { north: otherStop, south: stop } : { north: stop, south: otherStop } };
  });
  const pairs = platforms.flatMap(({ pair }) => pair ?? []);
  const northTracks = new Set(pairs.map(({ north }) => north.track));
  const southTracks = new Set(pairs.map(({ south }) => south.track));
  const waitingTracks = [...sidings, ...paths.filter((_, track) => !northTracks.has(track) && !southTracks.has(track))];
  const buildDirectionalRoute = (
    stop: NationalRailStation,
    sameDirection: ReadonlySet<number>,
    oppositeDirection: ReadonlySet<number>,
  ) => buildRoute(data, paths, stop, chainThrough(stop.track, { sameDirection, oppositeDirection }));

  function addSiding(route: StationRoute, opposite: StationRoute): void {
    const siding = findRouteThroughSiding(route, opposite, waitingTracks);
    if (siding) route.siding = siding;
  }

  return new Map(
    platforms.map(({ stop, pair }) => {
      if (!pair) return [stop.id, buildDirectionalRoute(stop, NO_TRACKS, NO_TRACKS)];
      const directional = {
        north: buildDirectionalRoute(pair.north, northTracks, southTracks),
        south: buildDirectionalRoute(pair.south, southTracks, northTracks),
      };
      const route = pair.north === stop ? directional.north : directional.south;
      route.directional = directional;
      addSiding(directional.north, directional.south);
      addSiding(directional.south, directional.north);
      return [stop.id, route];
    }),
  );
}
