import { MathUtils } from 'three';
import { directionSign } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { WENHU_TRAIN_M } from './wenhu-model';

type ArrivalPlace = { distance: number; phase: string };

const DEMO = { speed: 16, dwellS: 18, beyondM: 56 };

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
  const heads = [-DEMO.beyondM, ...stops, path.length + DEMO.beyondM].sort((a, b) => (a - b) * sign);
  const cycle = (path.length + 2 * DEMO.beyondM) / DEMO.speed + stops.length * DEMO.dwellS;
  return (time) => {
    let left = MathUtils.euclideanModulo(time, cycle);
    for (let leg = 1; ; leg++) {
      const way = heads[leg] - heads[leg - 1];
      const runS = Math.abs(way) / DEMO.speed;
      if (left < runS + DEMO.dwellS || leg === heads.length - 1)
        return heads[leg - 1] + way * MathUtils.smoothstep(left, 0, runS);
      left -= runS + DEMO.dwellS;
    }
  };
}
