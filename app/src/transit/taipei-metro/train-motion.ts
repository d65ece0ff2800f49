import { MathUtils } from 'three';
import { directionSign } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { WENHU_TRAIN_M } from './wenhu-model';

type ArrivalPlace = { distance: number; phase: string };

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
  into: ArrivalPlace = { distance: 0, phase: '' },
): ArrivalPlace | null {
  if (!estimate || !(time >= estimate.observed_at && time < estimate.expires_at && estimate.run_seconds > 0))
    return null;
  const running = time - estimate.observed_at - estimate.stop_seconds;
  const from = stationDistance(path, estimate.station);
  into.distance =
    from +
    (stationDistance(path, estimate.next_station) - from) * MathUtils.smoothstep(running, 0, estimate.run_seconds);
  into.phase = running < 0 ? '停站推估' : '行駛推估';
  return Number.isFinite(into.distance) ? into : null;
}

/**
 * Returns a function that gives the position of a demonstration train's head at any time. The train enters the line,
 * stops at every station, leaves it and starts again.
 */
export function createWenhuDemoLoop(path: TrackPath, direction: string): (time: number) => number {
  const sign = directionSign(direction);
  const stops = Object.values(path.stations ?? {}).map(({ distance }) => distance + (sign * WENHU_TRAIN_M) / 2);
  const headPositions = [-DEMO.runOutM, ...stops, path.length + DEMO.runOutM].sort((a, b) => (a - b) * sign);
  const cycle = (path.length + 2 * DEMO.runOutM) / DEMO.speed + stops.length * DEMO.dwellS;
  return (time) => {
    let remainingS = MathUtils.euclideanModulo(time, cycle);
    for (let leg = 1; ; leg++) {
      const distance = headPositions[leg] - headPositions[leg - 1];
      const runS = Math.abs(distance) / DEMO.speed;
      if (remainingS < runS + DEMO.dwellS || leg === headPositions.length - 1)
        return headPositions[leg - 1] + distance * MathUtils.smoothstep(remainingS, 0, runS);
      remainingS -= runS + DEMO.dwellS;
    }
  };
}
