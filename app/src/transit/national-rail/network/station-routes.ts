import type { PlanPoint } from '../../../core/plan';
import type { TrackPoint } from '../../kit/network-data';
import { createTrackPath, nearestTrackPoint, type TrackPath } from '../../kit/track-path';
import type { NationalRailData, NationalRailStation, TrackLevel } from '../rail-data';
import { headingOf, type RailPath } from './paths';

/** One track's stretch of a route. `reverse`: the route runs it from its last point to its first. */
type RoutePart = { index: number; reverse: boolean; start: number; end: number; level: TrackLevel };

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
  isSiding?: boolean;
};

const JOIN = { headingM: 8, leastScore: 0.45, reachM: 16_000 };
const SIDING = { joinedM: 2, shortestM: 350, mostDetour: 0.05 };
const PARALLEL = { leastGapM: 3.55, mostGapM: 32, heightM: 3, headingM: 25, alike: 0.94, fromEndM: 12 };
/** Kaohsiung's line winds through the city: north is towards the end of this list. */
const KAOHSIUNG_LINE =
  '九曲堂 後庄 鳳山 正義 科工館 民族 高雄 三塊厝 鼓山 美術館 內惟 左營(舊城) 新左營 楠梓 橋頭 岡山'.split(' ');

type Link = { index: number; reverse: boolean };
const dot = (a: PlanPoint, b: PlanPoint) => a[0] * b[0] + a[1] * b[1];

function endOf(path: RailPath, atStart: boolean) {
  const point = atStart ? path.points[0] : path.points.at(-1)!;
  const heading = atStart
    ? headingOf(path, 0, JOIN.headingM)
    : headingOf(path, path.length, path.length - JOIN.headingM);
  return { point, heading };
}

/** The tracks that follow one end of a track, always the straightest; `reverse` as seen walking away from it. */
function walk(paths: readonly RailPath[], first: number, fromStart: boolean, used: Set<number>): Link[] {
  const chain: Link[] = [];
  let end = endOf(paths[first], fromStart);
  for (let covered = 0; covered < JOIN.reachM; ) {
    let best: Link | undefined;
    let bestScore = JOIN.leastScore;
    for (const [index, path] of paths.entries()) {
      if (used.has(index) || path.system !== paths[first].system) continue;
      for (const reverse of [false, true]) {
        const { point, heading } = endOf(path, !reverse);
        const score = -dot(end.heading, heading);
        if (point[0] !== end.point[0] || point[2] !== end.point[2] || score <= bestScore) continue;
        best = { index, reverse };
        bestScore = score;
      }
    }
    if (!best) break;
    chain.push(best);
    used.add(best.index);
    covered += paths[best.index].length;
    end = endOf(paths[best.index], best.reverse);
  }
  return chain;
}

function northboundAt({ airport, stations }: NationalRailData, { name, point }: NationalRailStation): PlanPoint {
  if (airport !== 'RCKH') return airport === 'RCMQ' ? [-1, 0] : [1, 0];
  const place = KAOHSIUNG_LINE.indexOf(name);
  const step = place === KAOHSIUNG_LINE.length - 1 ? -1 : 1;
  const neighbour = place < 0 ? undefined : stations.find((other) => other.name === KAOHSIUNG_LINE[place + step]);
  return neighbour ? [step * (neighbour.point[0] - point[0]), step * (neighbour.point[1] - point[1])] : [0, -1];
}

function buildRoute(data: NationalRailData, paths: readonly RailPath[], stop: NationalRailStation): StationRoute {
  const used = new Set([stop.track]);
  const before = walk(paths, stop.track, true, used).map(({ index, reverse }) => ({ index, reverse: !reverse }));
  const links = [...before.reverse(), { index: stop.track, reverse: false }, ...walk(paths, stop.track, false, used)];
  const points: TrackPoint[] = [];
  let start = 0;
  const parts = links.map((link): RoutePart => {
    const { points: own, length, level } = paths[link.index];
    points.push(...(link.reverse ? own.toReversed() : own).slice(points.length ? 1 : 0));
    start += length;
    return { ...link, start: start - length, end: start, level };
  });
  const path = createTrackPath({ points });
  const center = parts[before.length].start + stop.distance;
  const north = dot(headingOf(path, center - 40, center + 40), northboundAt(data, stop)) >= 0 ? 1 : -1;
  function isTunnelAt(along: number): boolean {
    for (const part of parts) if (part.end >= along) return part.level === 'tunnel';
    return false;
  }
  return { stop, path, center, parts, isTunnelAt, north, projections: new Map() };
}

/** The nearest track that runs beside a station's own, and whether it lies to the left of a northbound train. */
function findParallel(paths: readonly RailPath[], { stop, path, center, north }: StationRoute) {
  const middle = path.sample(center);
  const heading = headingOf(path, center - north * PARALLEL.headingM, center + north * PARALLEL.headingM);
  const own = paths[stop.track];
  const candidates = paths.flatMap((other, track) => {
    if (other === own || other.system !== own.system || other.level !== own.level) return [];
    const { at, distance: gap, point } = nearestTrackPoint(other, middle);
    const [x, y, z] = point;
    const fits =
      gap >= PARALLEL.leastGapM &&
      gap <= PARALLEL.mostGapM &&
      Math.abs(y - middle[1]) <= PARALLEL.heightM &&
      Math.abs(dot(headingOf(other, at - PARALLEL.headingM, at + PARALLEL.headingM), heading)) >= PARALLEL.alike &&
      Math.min(at, other.length - at) > PARALLEL.fromEndM;
    return fits
      ? { track, distance: at, gap, isLeft: heading[0] * (z - middle[2]) - heading[1] * (x - middle[0]) < 0 }
      : [];
  });
  return candidates.sort((a, b) => a.gap - b.gap)[0];
}

/** The same way, but past the station on a track that leaves the route before it and joins it again. */
function findSiding(route: StationRoute, sidings: readonly RailPath[]): StationRoute | undefined {
  const { path, center, stop } = route;
  const middle = path.sample(center);
  for (const siding of sidings) {
    if (siding.system !== stop.system || siding.length < SIDING.shortestM) continue;
    const ends = [siding.points[0], siding.points.at(-1)!].map((end) => nearestTrackPoint(path, end));
    const isReversed = ends[0].at > ends[1].at;
    const [leaves, joins] = isReversed ? [ends[1], ends[0]] : ends;
    const passesStation = leaves.at < center && joins.at > center;
    const detour = Math.abs(siding.length / (joins.at - leaves.at) - 1);
    if (!passesStation || detour > SIDING.mostDetour || ends.some((end) => end.distance > SIDING.joinedM)) continue;
    const points = [
      ...path.points.filter((_, i) => path.distances[i] < leaves.at),
      ...(isReversed ? siding.points.toReversed() : siding.points),
      ...path.points.filter((_, i) => path.distances[i] > joins.at),
    ];
    const way = createTrackPath({ points });
    const { at } = nearestTrackPoint(way, middle);
    return { ...route, path: way, center: at, projections: new Map(), isSiding: true };
  }
  return undefined;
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
  return new Map(
    data.stations.map((stop) => {
      const route = buildRoute(data, paths, stop);
      const parallel = findParallel(paths, route);
      if (parallel) {
        const second = buildRoute(data, paths, { ...stop, track: parallel.track, distance: parallel.distance });
        route.directional = parallel.isLeft ? { north: second, south: route } : { north: route, south: second };
        for (const own of [route, second]) {
          const siding = findSiding(own, sidings);
          if (siding) own.siding = siding;
        }
      }
      return [stop.id, route];
    }),
  );
}
