import { MathUtils } from 'three';
import { directionSign } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { WENHU_TRAIN_M } from './wenhu-model';

type ArrivalPlace = { distance: number; phase: string };

const DEMO = { speed: 16, dwellS: 18, beyondM: 56 };

export const stationDistance = ({ stations }: TrackPath, id: string): number => stations?.[id]?.distance ?? Number.NaN;

/** A train stands where it was seen, runs to the next station, and waits there until its estimate expires. */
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

/** The head of a demonstration train at any time: it comes in, stops at every station, leaves, and begins again. */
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
