import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  distancesAlong,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  pointAlongPolyline,
  polylineLength,
} from '../../../app/src/core/plan';
import { projectorOf } from '../../frames';
import { codeOf, type RailPattern, stationOf } from '../network';
import { cutLine } from '../rail-lines';
import { type MappedTrack, mappedRailOf } from './mapped-rail';

export const SAMPLE_M = 5;

// How far from the operator's line its mapped tracks are looked for, and where there are none, how far then.
const SEARCH_M = { usual: 55, max: 80 };
const PARALLEL = 0.8; // cosine: a track that crosses more steeply is another one
const CELL_M = 100;
const HALF_GAPS_M = { min: 2.1, max: 9 }; // from the middle to each track
const MIN_TUNNEL_M = 60;
const GUIDE_SMOOTHING_M = 15;
const OFFSET_SMOOTHING_M = 40;

/** A double-track line, in samples `SAMPLE_M` apart. All lists have a value for each sample. */
export type Alignment = {
  middle: Polyline;
  halfGaps: number[];
  tunnel: boolean[];
  /** The sample of each station, by its code, in running order. */
  stations: Map<string, number>;
};

export type Stretch = { from?: string; to?: string; overrunM?: number };

/**
 * The operator's line says which way the tracks go, the map where exactly they lie and where they are in a tunnel.
 * Where the map has none, the operator's line is the middle.
 */
export function alignLine(
  icao: AirportCode,
  pattern: RailPattern,
  { from, to, overrunM = 0 }: Stretch = {},
): Alignment {
  const project = projectorOf(icao);
  const codes = pattern.stations.map(codeOf);
  const [first, last] = [from ? codes.indexOf(from) : 0, to ? codes.lastIndexOf(to) : codes.length - 1];
  const shape = pattern.shape.map(project);
  const scale = polylineLength(shape) / pattern.metres[pattern.metres.length - 1];
  const [start, end] = [pattern.metres[first] * scale - overrunM, pattern.metres[last] * scale + overrunM];
  const guide = smoothLine(evenSamples(cutLine(shape, start, end)), GUIDE_SMOOTHING_M);

  const mapped = mappedRailOf(icao).tracks.filter(
    ({ line, service }) => line === `${pattern.system}:${pattern.line}` && !service,
  );
  const crossingsAt = createCrossingSearch(mapped);
  const crossings = guide.map((point, index) => crossingsAt(point, rightOf(guide, index)));
  const pairs = crossings.map((found) => (found.length === 2 ? found.map(({ offset }) => offset) : null));
  const offsets = smooth(
    pairs.map((pair, index) => (pair ? (pair[0] + pair[1]) / 2 : (crossings[index][0]?.offset ?? 0))),
    OFFSET_SMOOTHING_M,
  );
  const halfGaps = pairs.map((pair) =>
    Math.min(Math.max(pair ? Math.abs(pair[0] - pair[1]) / 2 : 0, HALF_GAPS_M.min), HALF_GAPS_M.max),
  );
  const middle = offsetSamples(guide, offsets);

  const stations = new Map<string, number>();
  for (let at = first; at <= last; at++) {
    // Looked for only near where the operator's line has it: a ring passes its first station twice.
    const expected = Math.round((pattern.metres[at] * scale - start) / SAMPLE_M);
    const begin = Math.max(expected - 30, 0);
    const { segment } = nearestPointOnPolyline(
      middle.slice(begin, expected + 30),
      project(stationOf(pattern.stations[at]).position),
    );
    if (!stations.has(codes[at])) stations.set(codes[at], begin + segment);
  }
  return { middle, halfGaps: smooth(halfGaps, OFFSET_SMOOTHING_M), tunnel: findTunnels(crossings), stations };
}

/** Sets a value round a sample: fully within `holdM`, and fading out over `fadeM` beyond. */
export function holdNear(values: number[], sample: number, value: number, holdM: number, fadeM: number): void {
  const reach = Math.ceil((holdM + fadeM) / SAMPLE_M);
  for (let index = Math.max(sample - reach, 0); index <= Math.min(sample + reach, values.length - 1); index++) {
    const share = Math.min(Math.max((holdM + fadeM - Math.abs(index - sample) * SAMPLE_M) / fadeM, 0), 1);
    values[index] += (value - values[index]) * share * share * (3 - 2 * share);
  }
}

/** Each sample moved to the right of the line's direction by its own offset. */
export function offsetSamples(line: Polyline, offsets: readonly number[]): Polyline {
  return line.map(([x, z], index) => {
    const [rightX, rightZ] = rightOf(line, index);
    return [x + rightX * offsets[index], z + rightZ * offsets[index]];
  });
}

/** A weighted mean over `reachM` to each side; the window narrows towards the ends, which stay. */
export function smooth(values: readonly number[], reachM: number): number[] {
  return values.map((_, index) => {
    const reach = Math.min(Math.round(reachM / SAMPLE_M), index, values.length - 1 - index);
    let sum = 0;
    for (let step = -reach; step <= reach; step++) sum += values[index + step] * (reach + 1 - Math.abs(step));
    return sum / (reach + 1) ** 2;
  });
}

/** First and last sample of every run of samples for which something holds. */
export function runsOf(holds: readonly boolean[]): [number, number][] {
  const runs: [number, number][] = [];
  holds.forEach((isSo, index) => {
    if (isSo && holds[index - 1]) runs[runs.length - 1][1] = index;
    else if (isSo) runs.push([index, index]);
  });
  return runs;
}

function rightOf(line: Polyline, index: number): PlanPoint {
  const [ax, az] = line[Math.max(index - 2, 0)];
  const [bx, bz] = line[Math.min(index + 2, line.length - 1)];
  const length = Math.hypot(bx - ax, bz - az);
  return [-(bz - az) / length, (bx - ax) / length];
}

function evenSamples(line: Polyline): Polyline {
  const distances = distancesAlong(line);
  const length = distances[distances.length - 1];
  const count = Math.round(length / SAMPLE_M);
  return Array.from(
    { length: count + 1 },
    (_, index) => pointAlongPolyline(line, (length * index) / count, distances).point,
  );
}

function smoothLine(line: Polyline, reachM: number): Polyline {
  const [xs, zs] = [0, 1].map((axis) =>
    smooth(
      line.map((point) => point[axis]),
      reachM,
    ),
  );
  return xs.map((x, index) => [x, zs[index]]);
}

type Crossing = { offset: number; tunnel: boolean };

/** Finds the two mapped tracks nearest to a place along the line that runs through it to the right. */
function createCrossingSearch(tracks: readonly MappedTrack[]) {
  const cells = new Map<string, { a: PlanPoint; b: PlanPoint; tunnel: boolean }[]>();
  const cellOf = (metres: number) => Math.floor(metres / CELL_M);
  for (const { points, level } of tracks) {
    points.slice(1).forEach((b, index) => {
      const a = points[index];
      for (let x = cellOf(Math.min(a[0], b[0]) - SEARCH_M.max); x <= cellOf(Math.max(a[0], b[0]) + SEARCH_M.max); x++) {
        for (
          let z = cellOf(Math.min(a[1], b[1]) - SEARCH_M.max);
          z <= cellOf(Math.max(a[1], b[1]) + SEARCH_M.max);
          z++
        ) {
          const key = `${x} ${z}`;
          if (!cells.has(key)) cells.set(key, []);
          cells.get(key)?.push({ a, b, tunnel: level === 'tunnel' });
        }
      }
    });
  }
  return ([x, z]: PlanPoint, [rightX, rightZ]: PlanPoint): Crossing[] => {
    const found = (cells.get(`${cellOf(x)} ${cellOf(z)}`) ?? [])
      .flatMap(({ a, b, tunnel }) => {
        const [dx, dz] = [b[0] - a[0], b[1] - a[1]];
        const across = rightX * dz - rightZ * dx;
        if (Math.abs(across) < PARALLEL * Math.hypot(dx, dz)) return [];
        const offset = ((a[0] - x) * dz - (a[1] - z) * dx) / across;
        const share = ((a[0] - x) * rightZ - (a[1] - z) * rightX) / across;
        return share >= 0 && share < 1 && Math.abs(offset) < SEARCH_M.max ? [{ offset, tunnel }] : [];
      })
      .sort((left, right) => Math.abs(left.offset) - Math.abs(right.offset))
      .slice(0, 2);
    const near = found.filter(({ offset }) => Math.abs(offset) < SEARCH_M.usual);
    return near.length > 0 ? near : found;
  };
}

/** A gap in the map goes on as it began; a road's bridge over the line is no tunnel. */
function findTunnels(crossings: readonly Crossing[][]): boolean[] {
  let isBelow = crossings.find((found) => found.length)?.[0].tunnel ?? false;
  const tunnel = crossings.map((found) => {
    if (found.length) isBelow = found.some((crossing) => crossing.tunnel);
    return isBelow;
  });
  for (const [first, last] of runsOf(tunnel)) {
    if ((last - first) * SAMPLE_M < MIN_TUNNEL_M) tunnel.fill(false, first, last + 1);
  }
  return tunnel;
}
