import { distancesAlong, nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { MetroTrack, TrackPoint, TrackRange } from '../../../app/src/transit/kit/network-data';
import { round2 } from '../../lib/plan';
import { type Alignment, holdNear, offsetSamples, runsOf, SAMPLE_M, smooth } from './alignment';

const GRADIENT = 0.04;
const RAMP_SMOOTHING_M = 40;
const LEVEL_AT_STATION = { holdM: 65, fadeM: 240 };
const EXACT_M = 0.05;
const MAX_STEP_M = 40; // the scene lays each point on the terrain

/** Estimates: the map tells tunnels from open track, but not how deep or high they are. */
export type Levels = { tunnelM: number; openM: number | readonly number[] };

/**
 * Heights along a line. It meets the ground at the mouths of a tunnel with stations; a tunnel without any only leads
 * through a hill, and the track keeps its level there.
 */
export function heightsOf({ middle, tunnel, stations }: Alignment, { tunnelM, openM }: Levels): number[] {
  const levels = typeof openM === 'number' ? middle.map(() => openM) : openM;
  const below = runsOf(tunnel).filter(([first, last]) =>
    [...stations.values()].some((at) => at >= first && at <= last),
  );
  const mouths = below.flat().filter((at) => at > 0 && at < middle.length - 1);
  const ramped = levels.map((level, index) => {
    const climb = Math.min(...mouths.map((mouth) => Math.abs(index - mouth))) * SAMPLE_M * GRADIENT;
    const isBelow = below.some(([first, last]) => index >= first && index <= last);
    return isBelow ? Math.max(tunnelM, -climb) : Math.min(level, climb);
  });
  const heights = smooth(ramped, RAMP_SMOOTHING_M);
  for (const at of stations.values())
    holdNear(heights, at, heights[at], LEVEL_AT_STATION.holdM, LEVEL_AT_STATION.fadeM);
  return heights;
}

export const spacePoint = ([x, z]: PlanPoint, y: number): TrackPoint => [round2(x), round2(y), round2(z)];

export type LaidTrack = MetroTrack & { visible_range: TrackRange; tunnel_ranges: TrackRange[] };

/** One track of an alignment, `offsets` to the right of its middle. It is drawn from sample to sample of `shown`. */
export function layTrack(
  id: string,
  { middle, tunnel, stations }: Alignment,
  heights: readonly number[],
  offsets: readonly number[],
  shown: readonly [number, number] = [0, middle.length - 1],
): LaidTrack {
  const samples = offsetSamples(middle, offsets).map((point, index) => spacePoint(point, heights[index]));
  const tunnels = runsOf(tunnel);
  const kept = thinSamples(samples, [...stations.values(), ...tunnels.flat(), ...shown]);
  const distances = distancesAlong(kept.map((index): PlanPoint => [samples[index][0], samples[index][2]]));
  // Rounded down, so that the end of a range never lies beyond the end of the track.
  const along = (sample: number) => Math.floor(distances[kept.indexOf(sample)] * 100) / 100;
  return {
    id,
    points: kept.map((index) => samples[index]),
    stations: Object.fromEntries(
      [...stations].map(([code, at]) => [code, { distance: along(at), position: samples[at] }]),
    ),
    visible_range: [along(shown[0]), along(shown[1])],
    tunnel_ranges: tunnels.map(([first, last]) => [along(first), along(last)]),
  };
}

/** Both tracks in the same point order. Trains keep to the right, and S runs with the points. */
export function layTrackPair(prefix: string, line: Alignment, heights: readonly number[], shown?: [number, number]) {
  return [
    layTrack(`${prefix}S`, line, heights, line.halfGaps, shown),
    layTrack(
      `${prefix}N`,
      line,
      heights,
      line.halfGaps.map((gap) => -gap),
      shown,
    ),
  ];
}

/** The indices of the samples that a track needs to keep its shape, with all of `needed`. */
export function thinSamples(
  samples: readonly TrackPoint[],
  needed: readonly number[] = [],
  { exactM = EXACT_M, maxLengthM = MAX_STEP_M } = {},
): number[] {
  const flat = (index: number): PlanPoint => [samples[index][0], samples[index][2]];
  const fits = (from: number, to: number): boolean => {
    for (let index = from + 1; index < to; index++) {
      const height = samples[from][1] + ((samples[to][1] - samples[from][1]) * (index - from)) / (to - from);
      if (Math.abs(samples[index][1] - height) > exactM) return false;
      if (nearestPointOnPolyline([flat(from), flat(to)], flat(index)).distance > exactM) return false;
    }
    return (to - from) * SAMPLE_M <= maxLengthM;
  };
  const musts = new Set(needed);
  const kept = [0];
  for (let index = 1; index < samples.length - 1; index++) {
    if (musts.has(index) || !fits(kept[kept.length - 1], index + 1)) kept.push(index);
  }
  return [...kept, samples.length - 1];
}
