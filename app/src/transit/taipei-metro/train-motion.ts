import { MathUtils } from 'three';
import { distanceSign } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { WENHU_TRAIN_M } from './wenhu-model';

type EstimatedPosition = { distance: number; phase: string };

const DEMO = { speed: 16, dwellS: 18, runOutM: 56 };

export const stationDistance = ({ stations }: TrackPath, id: string): number => stations?.[id]?.distance ?? Number.NaN;

/**
 * Places a train by its arrival estimate. It stands at the station where it was observed, runs to the next one, and
 * waits there until the estimate expires.
 */
export function interpolateArrivalEstimate(
  estimate: TaipeiArrivalEstimate | undefined,
  path: TrackPath,
  time: number,
  into: EstimatedPosition = { distance: 0, phase: '' },
): EstimatedPosition | null {
  if (!estimate) return null;
  const { observed_at, expires_at, stop_seconds, run_seconds } = estimate;
  const isCurrent = time >= observed_at && time < expires_at;
  if (!isCurrent || !(run_seconds > 0)) return null;
  const sinceDepartureS = time - observed_at - stop_seconds;
  const from = stationDistance(path, estimate.station);
  const to = stationDistance(path, estimate.next_station);
  into.distance = from + (to - from) * MathUtils.smoothstep(sinceDepartureS, 0, run_seconds);
  into.phase = sinceDepartureS < 0 ? '停站推估' : '行駛推估';
  return Number.isFinite(into.distance) ? into : null;
}

/**
 * Returns a function that gives the position of a demonstration train's front at any time. The train enters the line,
 * stops at every station, leaves it and starts again.
 */
export function createWenhuDemoLoop(path: TrackPath, direction: string): (time: number) => number {
  const sign = distanceSign(direction);
  const stops = Object.values(path.stations ?? {}).map(({ distance }) => distance + (sign * WENHU_TRAIN_M) / 2);
  const frontDistances = [-DEMO.runOutM, ...stops, path.length + DEMO.runOutM].sort((a, b) => (a - b) * sign);
  const runs: { from: number; to: number; startsAt: number; arrivesAt: number }[] = [];
  let startsAt = 0;
  for (let i = 1; i < frontDistances.length; i++) {
    const from = frontDistances[i - 1];
    const to = frontDistances[i];
    const arrivesAt = startsAt + Math.abs(to - from) / DEMO.speed;
    runs.push({ from, to, startsAt, arrivesAt });
    startsAt = arrivesAt + DEMO.dwellS;
  }
  const cycleS = runs[runs.length - 1].arrivesAt;
  return (time) => {
    const sinceStartS = MathUtils.euclideanModulo(time, cycleS);
    let index = runs.length - 1;
    while (index > 0 && sinceStartS < runs[index].startsAt) index--;
    const run = runs[index];
    return run.from + (run.to - run.from) * MathUtils.smoothstep(sinceStartS, run.startsAt, run.arrivesAt);
  };
}
