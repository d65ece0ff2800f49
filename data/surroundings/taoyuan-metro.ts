import { segmentsOf } from '../../app/src/core/plan';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { once } from '../lib/once';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';
import type { MetroStrip } from './street-courses';

const ELEVATED_FROM_M = 2;
export const HALF_PIER_M = 1.1; // half the width of a pier
// Half the width of the strip that roads must avoid along a siding. The platform's outer piers stand in it, too.
const HALF_SIDING_STRIP_M = 2.2;

/** Returns the strips of ground on which the piers of the Airport MRT stand. Roads must avoid them. */
export const taoyuanMetroStrips = once((): MetroStrip[] => {
  const { tracks, stations } = taoyuanMetroNetwork();
  const createElevatedStrips = (points: readonly TrackPoint[], halfWidth: number) =>
    segmentsOf(points)
      .filter((step) => step.every(([, y]) => y > ELEVATED_FROM_M))
      .map(([from, to]): MetroStrip => ({ from: [from[0], from[2]], to: [to[0], to[2]], halfWidth }));
  const sidings = stations.flatMap(({ auxiliary_tracks = [] }) => auxiliary_tracks);
  return [
    ...tracks.flatMap(({ points }) => createElevatedStrips(points, HALF_PIER_M)),
    ...sidings.flatMap(({ points }) => createElevatedStrips(points, HALF_SIDING_STRIP_M)),
  ];
});
