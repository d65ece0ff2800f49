import { segmentsOf } from '../../app/src/core/plan';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { once } from '../lib/once';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';
import type { MetroBody } from './street-courses';

const ELEVATED_FROM_M = 2;
export const COLUMN_M = 1.1; // half of one
const SIDING_M = 2.2; // to where the columns of the platform's outer edge end

/** The rows in which the airport metro's columns stand, beside which carriageways run. */
export const taoyuanMetroRows = once((): MetroBody[] => {
  const { tracks, stations } = taoyuanMetroNetwork();
  const rowsUnder = (points: readonly TrackPoint[], half: number) =>
    segmentsOf(points)
      .filter((step) => step.every(([, y]) => y > ELEVATED_FROM_M))
      .map(([from, to]): MetroBody => ({ from: [from[0], from[2]], to: [to[0], to[2]], half }));
  const sidings = stations.flatMap(({ auxiliary_tracks = [] }) => auxiliary_tracks);
  return [
    ...tracks.flatMap(({ points }) => rowsUnder(points, COLUMN_M)),
    ...sidings.flatMap(({ points }) => rowsUnder(points, SIDING_M)),
  ];
});
