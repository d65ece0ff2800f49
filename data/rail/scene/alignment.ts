import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  boundsOf,
  distancesAlong,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  planLine,
  pointAlongPolyline,
  polylineLength,
  rangeInclusive,
  segmentsOf,
  smoothstep,
} from '../../../app/src/core/plan';
import { projectorOf } from '../../frames';
import { codeOf, type RailPattern, stationOf } from '../network';
import { lineBetween } from '../rail-lines';
import { type MappedTrack, mappedRailOf } from './mapped-rail';

export const SAMPLE_M = 5;

// The railway operator publishes a rough line of the route. Mapped tracks are looked for within this distance of it, in
// metres. Those beyond `preferred` are used only where there are none closer.
const SEARCH_M = { preferred: 55, max: 80 };
// Cosine of the maximum angle to the line at which a mapped track counts as running along it. Others only cross it.
const MIN_PARALLEL_COS = 0.8;
const CELL_M = 100;
const HALF_TRACK_GAPS_M = { min: 2.1, max: 9 }; // limits for the distance from the centre line to each track
const MIN_TUNNEL_M = 60;
const OPERATOR_LINE_SMOOTHING_M = 15;
const OFFSET_SMOOTHING_M = 40;

/** A double-track line in samples `SAMPLE_M` apart. Each list has one value for each sample. */
export type Alignment = {
  centreLine: Polyline;
  /** Half the distance between the two tracks, in metres. */
  halfTrackGaps: number[];
  tunnel: boolean[];
  /** For each station code, the index of its sample, in running order. */
  stations: Map<string, number>;
};

/** The part of a line between two station codes, extended by `beyondStationsM` beyond both. */
export type LineSection = { from?: string; to?: string; beyondStationsM?: number };

/**
 * Derives a line's alignment from two sources: the operator's line gives the route, the map the exact position of the
 * tracks and the tunnels. Where the map has no tracks, the operator's line is the centre line.
 */
export function alignLine(
  icao: AirportCode,
  pattern: RailPattern,
  { from, to, beyondStationsM = 0 }: LineSection = {},
): Alignment {
  const project = projectorOf(icao);
  const codes = pattern.stations.map(codeOf);
  const firstStation = from ? codes.indexOf(from) : 0;
  const lastStation = to ? codes.lastIndexOf(to) : codes.length - 1;
  const shape = pattern.shape.map(project);
  const scale = polylineLength(shape) / pattern.metres[pattern.metres.length - 1];
  const startM = pattern.metres[firstStation] * scale - beyondStationsM;
  const endM = pattern.metres[lastStation] * scale + beyondStationsM;
  const operatorLine = smoothLine(sampleEvenly(lineBetween(shape, startM, endM)), OPERATOR_LINE_SMOOTHING_M);

  const mappedTracks = mappedRailOf(icao).tracks.filter(
    ({ line, service }) => line === `${pattern.system}:${pattern.line}` && !service,
  );
  const findNearestTracks = createNearestTrackSearch(mappedTracks);
  const nearestTracks = operatorLine.map((point, index) =>
    findNearestTracks(point, rightNormalAt(operatorLine, index)),
  );
  const centreOffsets = nearestTracks.map(([one, other]) =>
    other ? (one.offset + other.offset) / 2 : (one?.offset ?? 0),
  );
  const centreLine = offsetSamples(operatorLine, movingAverage(centreOffsets, OFFSET_SMOOTHING_M));
  const halfTrackGaps = nearestTracks.map(([one, other]) => {
    const halfGap = other ? Math.abs(one.offset - other.offset) / 2 : 0;
    return Math.min(Math.max(halfGap, HALF_TRACK_GAPS_M.min), HALF_TRACK_GAPS_M.max);
  });

  const stations = new Map<string, number>();
  for (let index = firstStation; index <= lastStation; index++) {
    if (stations.has(codes[index])) continue;
    // Searched only near the expected position, because a circular line passes its first station twice.
    const expectedSample = Math.round((pattern.metres[index] * scale - startM) / SAMPLE_M);
    const searchFrom = Math.max(expectedSample - 30, 0);
    const { segment } = nearestPointOnPolyline(
      centreLine.slice(searchFrom, expectedSample + 30),
      project(stationOf(pattern.stations[index]).position),
    );
    stations.set(codes[index], searchFrom + segment);
  }
  return {
    centreLine,
    halfTrackGaps: movingAverage(halfTrackGaps, OFFSET_SMOOTHING_M),
    tunnel: findUndergroundSamples(nearestTracks),
    stations,
  };
}

/**
 * Changes the values around a sample: up to `constantWithinM` from it they become `targetValue`, and over the next
 * `taperM` the change fades out.
 */
export function blendValuesAround(
  values: number[],
  sampleIndex: number,
  targetValue: number,
  constantWithinM: number,
  taperM: number,
): void {
  const reachSamples = Math.ceil((constantWithinM + taperM) / SAMPLE_M);
  const first = Math.max(sampleIndex - reachSamples, 0);
  const last = Math.min(sampleIndex + reachSamples, values.length - 1);
  for (let index = first; index <= last; index++) {
    const metresAway = Math.abs(index - sampleIndex) * SAMPLE_M;
    const weight = 1 - smoothstep(constantWithinM, constantWithinM + taperM, metresAway);
    values[index] += (targetValue - values[index]) * weight;
  }
}

/** Moves each sample of the line to its right by the offset with the same index, in metres. */
export function offsetSamples(line: Polyline, offsets: readonly number[]): Polyline {
  return line.map(([x, z], index) => {
    const [rightX, rightZ] = rightNormalAt(line, index);
    return [x + rightX * offsets[index], z + rightZ * offsets[index]];
  });
}

/** Weighted moving average over `reachM` to each side. The window narrows towards the ends, which keep their values. */
export function movingAverage(values: readonly number[], reachM: number): number[] {
  return values.map((_, index) => {
    const reach = Math.min(Math.round(reachM / SAMPLE_M), index, values.length - 1 - index);
    let weightedSum = 0;
    for (let offset = -reach; offset <= reach; offset++) {
      const weight = reach + 1 - Math.abs(offset);
      weightedSum += values[index + offset] * weight;
    }
    const sumOfWeights = (reach + 1) ** 2;
    return weightedSum / sumOfWeights;
  });
}

/** The first and last index of each unbroken sequence of true values. */
export function findTrueRanges(flags: readonly boolean[]): [number, number][] {
  const ranges: [number, number][] = [];
  flags.forEach((flag, index) => {
    if (flag && flags[index - 1]) ranges[ranges.length - 1][1] = index;
    else if (flag) ranges.push([index, index]);
  });
  return ranges;
}

/** The unit vector to the right of the line at one of its points. */
function rightNormalAt(line: Polyline, index: number): PlanPoint {
  const { ux, uz } = planLine(line[Math.max(index - 2, 0)], line[Math.min(index + 2, line.length - 1)]);
  return [-uz, ux];
}

function sampleEvenly(line: Polyline): Polyline {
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
    movingAverage(
      line.map((point) => point[axis]),
      reachM,
    ),
  );
  return xs.map((x, index) => [x, zs[index]]);
}

type NearbyTrack = { offset: number; tunnel: boolean };

/**
 * Returns a function that finds the two mapped tracks nearest to a point, measured at a right angle to the railway.
 * `offset` is a track's distance to the right of the point, negative to the left.
 */
function createNearestTrackSearch(tracks: readonly MappedTrack[]) {
  type Segment = { a: PlanPoint; b: PlanPoint; tunnel: boolean };
  const segmentsByCell = new Map<string, Segment[]>();
  const cellOf = (metres: number) => Math.floor(metres / CELL_M);
  for (const { points, level } of tracks) {
    for (const [a, b] of segmentsOf(points)) {
      const [minX, maxX, minZ, maxZ] = boundsOf([a, b], SEARCH_M.max).map(cellOf);
      for (const x of rangeInclusive(minX, maxX)) {
        for (const z of rangeInclusive(minZ, maxZ)) {
          const cell = `${x} ${z}`;
          if (!segmentsByCell.has(cell)) segmentsByCell.set(cell, []);
          segmentsByCell.get(cell)!.push({ a, b, tunnel: level === 'tunnel' });
        }
      }
    }
  }
  return ([x, z]: PlanPoint, [rightX, rightZ]: PlanPoint): NearbyTrack[] => {
    const nearestTwo = (segmentsByCell.get(`${cellOf(x)} ${cellOf(z)}`) ?? [])
      .flatMap(({ a, b, tunnel }) => {
        const [dx, dz] = [b[0] - a[0], b[1] - a[1]];
        const across = rightX * dz - rightZ * dx;
        if (Math.abs(across) < MIN_PARALLEL_COS * Math.hypot(dx, dz)) return [];
        const offset = ((a[0] - x) * dz - (a[1] - z) * dx) / across;
        const share = ((a[0] - x) * rightZ - (a[1] - z) * rightX) / across;
        return share >= 0 && share < 1 && Math.abs(offset) < SEARCH_M.max ? [{ offset, tunnel }] : [];
      })
      .sort((left, right) => Math.abs(left.offset) - Math.abs(right.offset))
      .slice(0, 2);
    const preferred = nearestTwo.filter(({ offset }) => Math.abs(offset) < SEARCH_M.preferred);
    return preferred.length > 0 ? preferred : nearestTwo;
  };
}

/**
 * Returns for each sample whether it lies in a tunnel. Samples without mapped tracks are like the sample before them.
 * Tunnels shorter than `MIN_TUNNEL_M` are ignored, because they are only road bridges over the railway.
 */
function findUndergroundSamples(tracksBySample: readonly NearbyTrack[][]): boolean[] {
  let isUnderground = tracksBySample.find((nearestTracks) => nearestTracks.length)?.[0].tunnel ?? false;
  const undergroundSamples = tracksBySample.map((nearestTracks) => {
    if (nearestTracks.length) isUnderground = nearestTracks.some(({ tunnel }) => tunnel);
    return isUnderground;
  });
  for (const [first, last] of findTrueRanges(undergroundSamples)) {
    const lengthM = (last - first) * SAMPLE_M;
    if (lengthM < MIN_TUNNEL_M) undergroundSamples.fill(false, first, last + 1);
  }
  return undergroundSamples;
}
