import type { PlanPoint } from '../../../core/plan';
import type { TrackPoint } from '../../kit/network-data';
import { createTrackPath, nearestTrackPoint, type TrackPath } from '../../kit/track-path';
import type { NationalRailData, NationalRailStation, TrackLevel } from '../rail-data';
import { headingOf, type RailPath } from './paths';
import { findSiding } from './sidings';
import { createTrackChains, dot, type TrackLink } from './track-chains';

/** One track's stretch of a route. */
type RoutePart = TrackLink & { start: number; end: number; level: TrackLevel };

/** A long way through a station, along which its trains are placed. */
export type StationRoute = {
  stop: NationalRailStation;
  path: TrackPath;
  /** Where the station lies along `path`. */
  center: number;
  parts: RoutePart[];
  isTunnelAt(distance: number): boolean;
  /** +1 when northbound trains run towards increasing distance. */
  north: number;
  /** Where the stations of other routes lie along `path`; null for one that lies beside it. */
  projections: Map<StationRoute, number | null>;
  /** On double track, the route of each running direction. */
  directional?: { north: StationRoute; south: StationRoute };
  /** Where a train waits while another overtakes it. */
  siding?: StationRoute;
};

const NO_TRACKS: ReadonlySet<number> = new Set();
const PARALLEL = { minGapM: 3.55, maxGapM: 32, heightM: 3, headingM: 25, alike: 0.94, fromEndM: 12 };
/** Kaohsiung's line winds through the city: north is towards the end of this list. */
const KAOHSIUNG_LINE =
  '九曲堂 後庄 鳳山 正義 科工館 民族 高雄 三塊厝 鼓山 美術館 內惟 左營(舊城) 新左營 楠梓 橋頭 岡山'.split(' ');

function northboundAt({ airport, stations }: NationalRailData, { name, point }: NationalRailStation): PlanPoint {
  if (airport !== 'RCKH') return airport === 'RCMQ' ? [-1, 0] : [1, 0];
  const place = KAOHSIUNG_LINE.indexOf(name);
  const step = place === KAOHSIUNG_LINE.length - 1 ? -1 : 1;
  const neighbour = place < 0 ? undefined : stations.find((other) => other.name === KAOHSIUNG_LINE[place + step]);
  return neighbour ? [step * (neighbour.point[0] - point[0]), step * (neighbour.point[1] - point[1])] : [0, -1];
}

function buildRoute(
  data: NationalRailData,
  paths: readonly RailPath[],
  stop: NationalRailStation,
  links: readonly TrackLink[],
): StationRoute {
  const points: TrackPoint[] = [];
  let start = 0;
  const parts = links.map(({ index, reverse }): RoutePart => {
    const { points: own, length, level } = paths[index];
    points.push(...(reverse ? own.toReversed() : own).slice(points.length ? 1 : 0));
    start += length;
    return { index, reverse, start: start - length, end: start, level };
  });
  const path = createTrackPath({ points });
  const center = parts.find(({ index }) => index === stop.track)!.start + stop.distance;
  function isTunnelAt(along: number): boolean {
    for (const part of parts) if (part.end >= along) return part.level === 'tunnel';
    return false;
  }
  return { stop, path, center, parts, isTunnelAt, north: northAlong(data, stop, path, center), projections: new Map() };
}

/** +1 when northbound trains run towards increasing distance. */
function northAlong(data: NationalRailData, stop: NationalRailStation, path: TrackPath, center: number): number {
  return dot(headingOf(path, center - 40, center + 40), northboundAt(data, stop)) >= 0 ? 1 : -1;
}

/** The nearest track that runs beside a station's own, and whether it lies to the left of a northbound train. */
function findParallel(data: NationalRailData, paths: readonly RailPath[], stop: NationalRailStation) {
  const own = paths[stop.track];
  const middle = own.sample(stop.distance);
  const reach = northAlong(data, stop, own, stop.distance) * PARALLEL.headingM;
  const heading = headingOf(own, stop.distance - reach, stop.distance + reach);
  const candidates = paths.flatMap((other, track) => {
    if (other === own || other.system !== own.system || other.level !== own.level) return [];
    const { at, distance: gap, point } = nearestTrackPoint(other, middle);
    const [x, y, z] = point;
    const fits =
      gap >= PARALLEL.minGapM &&
      gap <= PARALLEL.maxGapM &&
      Math.abs(y - middle[1]) <= PARALLEL.heightM &&
      Math.abs(dot(headingOf(other, at - PARALLEL.headingM, at + PARALLEL.headingM), heading)) >= PARALLEL.alike &&
      Math.min(at, other.length - at) > PARALLEL.fromEndM;
    return fits
      ? { track, distance: at, gap, isLeft: heading[0] * (z - middle[2]) - heading[1] * (x - middle[0]) < 0 }
      : [];
  });
  return candidates.sort((a, b) => a.gap - b.gap)[0];
}

/**
 * `paths` are those that trains follow, by track; the stations' distances are along them. Trains keep left. On
 * `sidings` they only wait.
 */
export function createStationRoutes(
  data: NationalRailData,
  paths: readonly RailPath[],
  sidings: readonly RailPath[] = [],
): Map<string, StationRoute> {
  const chainThrough = createTrackChains(paths);
  const platforms = data.stations.map((stop) => {
    const parallel = findParallel(data, paths, stop);
    const second = parallel && { ...stop, track: parallel.track, distance: parallel.distance };
    return {
      stop,
      pair: second && (parallel.isLeft ? { north: second, south: stop } : { north: stop, south: second }),
    };
  });
  const pairs = platforms.flatMap(({ pair }) => pair ?? []);
  const [north, south] = [
    new Set(pairs.map((pair) => pair.north.track)),
    new Set(pairs.map((pair) => pair.south.track)),
  ];
  const waiting = [...sidings, ...paths.filter((_, track) => !north.has(track) && !south.has(track))];
  const routeOf = (stop: NationalRailStation, own: ReadonlySet<number>, oncoming: ReadonlySet<number>) =>
    buildRoute(data, paths, stop, chainThrough(stop.track, { own, oncoming }));

  return new Map(
    platforms.map(({ stop, pair }) => {
      if (!pair) return [stop.id, routeOf(stop, NO_TRACKS, NO_TRACKS)];
      const directional = { north: routeOf(pair.north, north, south), south: routeOf(pair.south, south, north) };
      const route = pair.north === stop ? directional.north : directional.south;
      route.directional = directional;
      const ways = Object.values(directional);
      for (const [i, way] of ways.entries()) {
        const siding = findSiding(way, ways[1 - i], waiting);
        if (siding) way.siding = siding;
      }
      return [stop.id, route];
    }),
  );
}
