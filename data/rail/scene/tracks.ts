import { distancesAlong, nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { MetroTrack, TrackPoint, TrackRange } from '../../../app/src/transit/kit/network-data';
import { round2 } from '../../lib/plan';
import { type Alignment, blendValuesAround, findTrueRanges, movingAverage, offsetSamples, SAMPLE_M } from './alignment';

const GRADIENT = 0.04;
const RAMP_SMOOTHING_M = 40;
const LEVEL_AT_STATION = { constantWithinM: 65, taperM: 240 };
const TOLERANCE_M = 0.05;
// Maximum distance between points. The scene adds the terrain's height at each point, so tracks with fewer points would
// not follow the ground.
const MAX_STEP_M = 40;

/**
 * Estimated track heights in tunnels and in the open. The map only tells where the tunnels are. `openAirHeightM` is one
 * height for the whole line, or a height for each sample.
 */
export type Levels = { tunnelHeightM: number; openAirHeightM: number | readonly number[] };

/** Returns the track's height at each sample of a line, with smooth ramps and level tracks at the stations. */
export function trackHeights(line: Alignment, levels: Levels): number[] {
  const heights = movingAverage(trackHeightsWithRamps(line, levels), RAMP_SMOOTHING_M);
  for (const sampleIndex of line.stations.values())
    blendValuesAround(
      heights,
      sampleIndex,
      heights[sampleIndex],
      LEVEL_AT_STATION.constantWithinM,
      LEVEL_AT_STATION.taperM,
    );
  return heights;
}

/**
 * Returns the track's height at each sample. At a tunnel entrance the track is at ground level. From there, one ramp
 * leads down into the tunnel, and another one up to the open track. Tunnels without stations have no ramps: they only
 * pass through a hill, so the track keeps its height there.
 */
function trackHeightsWithRamps(
  { centreLine, tunnel, stations }: Alignment,
  { tunnelHeightM, openAirHeightM }: Levels,
): number[] {
  const tunnelsWithStations = findTrueRanges(tunnel).filter(([first, last]) =>
    [...stations.values()].some((sampleIndex) => sampleIndex >= first && sampleIndex <= last),
  );
  const entrances = tunnelsWithStations
    .flat()
    .filter((sampleIndex) => sampleIndex > 0 && sampleIndex < centreLine.length - 1);
  return centreLine.map((_, sampleIndex) => {
    const metresToEntrance = Math.min(...entrances.map((entrance) => Math.abs(sampleIndex - entrance))) * SAMPLE_M;
    const rampRiseM = metresToEntrance * GRADIENT; // how far the ramp is above or below the ground here
    const isUnderground = tunnelsWithStations.some(([first, last]) => sampleIndex >= first && sampleIndex <= last);
    if (isUnderground) return Math.max(tunnelHeightM, -rampRiseM);
    return Math.min(typeof openAirHeightM === 'number' ? openAirHeightM : openAirHeightM[sampleIndex], rampRiseM);
  });
}

/** On which side of the centre line each track runs: 1 is to the right of it, −1 to the left. */
export const TRACK_SIDES = { S: 1, N: -1 };

export const toTrackPoint = ([x, z]: PlanPoint, y: number): TrackPoint => [round2(x), round2(y), round2(z)];

export type BuiltTrack = MetroTrack & { visible_range: TrackRange; tunnel_ranges: TrackRange[] };

/**
 * Builds one track of an alignment. `heights` and `offsets` have one value for each sample. Offsets are in metres to
 * the right of the centre line. The scene draws the track only between the two samples with the indices
 * `visibleSamples`.
 */
export function buildTrack(
  id: string,
  { centreLine, tunnel, stations }: Alignment,
  heights: readonly number[],
  offsets: readonly number[],
  visibleSamples: readonly [number, number] = [0, centreLine.length - 1],
): BuiltTrack {
  const samples = offsetSamples(centreLine, offsets).map((point, index) => toTrackPoint(point, heights[index]));
  const tunnels = findTrueRanges(tunnel);
  const keptIndices = selectSampleIndices(samples, [...stations.values(), ...tunnels.flat(), ...visibleSamples]);
  const distances = distancesAlong(keptIndices.map((index): PlanPoint => [samples[index][0], samples[index][2]]));
  // Rounded down, so that no distance is greater than the track's length.
  const metresAlong = (sampleIndex: number) => Math.floor(distances[keptIndices.indexOf(sampleIndex)] * 100) / 100;
  return {
    id,
    points: keptIndices.map((index) => samples[index]),
    stations: Object.fromEntries(
      [...stations].map(([code, sampleIndex]) => [
        code,
        { distance: metresAlong(sampleIndex), position: samples[sampleIndex] },
      ]),
    ),
    visible_range: [metresAlong(visibleSamples[0]), metresAlong(visibleSamples[1])],
    tunnel_ranges: tunnels.map(([first, last]) => [metresAlong(first), metresAlong(last)]),
  };
}

/**
 * Builds both tracks of a line with their points in the same order. Trains run in the order of the points on track "S",
 * and against it on track "N".
 */
export function buildTrackPair(
  idPrefix: string,
  line: Alignment,
  heights: readonly number[],
  visibleSamples?: [number, number],
): BuiltTrack[] {
  const rightOffsets = line.halfTrackGaps;
  const leftOffsets = line.halfTrackGaps.map((halfGap) => -halfGap);
  return [
    buildTrack(`${idPrefix}S`, line, heights, rightOffsets, visibleSamples),
    buildTrack(`${idPrefix}N`, line, heights, leftOffsets, visibleSamples),
  ];
}

/**
 * Chooses the samples that a track needs to keep its shape within `toleranceM`. Returns their indices, which include
 * all of `requiredIndices`.
 */
export function selectSampleIndices(
  samples: readonly TrackPoint[],
  requiredIndices: readonly number[] = [],
  { toleranceM = TOLERANCE_M, maxLengthM = MAX_STEP_M } = {},
): number[] {
  const planPointAt = (index: number): PlanPoint => [samples[index][0], samples[index][2]];
  const canSkipBetween = (from: number, to: number): boolean => {
    for (let index = from + 1; index < to; index++) {
      const interpolatedY = samples[from][1] + ((samples[to][1] - samples[from][1]) * (index - from)) / (to - from);
      if (Math.abs(samples[index][1] - interpolatedY) > toleranceM) return false;
      if (nearestPointOnPolyline([planPointAt(from), planPointAt(to)], planPointAt(index)).distance > toleranceM)
        return false;
    }
    return (to - from) * SAMPLE_M <= maxLengthM;
  };
  const required = new Set(requiredIndices);
  const keptIndices = [0];
  for (let index = 1; index < samples.length - 1; index++) {
    if (required.has(index) || !canSkipBetween(keptIndices[keptIndices.length - 1], index + 1)) keptIndices.push(index);
  }
  return [...keptIndices, samples.length - 1];
}
