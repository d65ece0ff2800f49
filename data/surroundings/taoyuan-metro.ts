import { boundsOf, boundsRing, type PlanPoint, type Polyline, stepsOf } from '../../app/src/core/plan';
import { orientMetroNetwork } from '../../app/src/transit/kit/network/orientation';
import { buildViaduct } from '../../app/src/transit/kit/network/track-parts';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { once } from '../lib/once';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';
import type { MetroBody } from './street-courses';

const ELEVATED_FROM_M = 2;
const COLUMN_M = 1.1; // half of one
const SIDING_M = 2.2; // to where the columns of the platform's outer edge end
const ON_STREET_M = 1.5; // higher than the foot of a column, lower than its cap

/** The columns of the airport metro, each for itself and as rows beside which carriageways run. Heights are above the ground. */
export const taoyuanMetroColumns = once((): { rows: MetroBody[]; feet: { points: Polyline }[] } => {
  const { tracks, stations } = orientMetroNetwork(taoyuanMetroNetwork());
  const rowsUnder = (points: readonly TrackPoint[], half: number) =>
    stepsOf(points)
      .filter((step) => step.every(([, y]) => y > ELEVATED_FROM_M))
      .map(([from, to]): MetroBody => ({ from: [from[0], from[2]], to: [to[0], to[2]], half }));
  const sidings = stations.flatMap(({ auxiliary_tracks: sidings = [] }) => sidings);
  const rows = [
    ...tracks.flatMap(({ points }) => rowsUnder(points, COLUMN_M)),
    ...sidings.flatMap(({ points }) => rowsUnder(points, SIDING_M)),
  ];
  const feet = tracks
    .flatMap((track) => buildViaduct(createTrackPath(track), () => 0).supports)
    .filter(({ size: [, height], position: [, y] }) => y - height / 2 < ON_STREET_M)
    .map(({ position: [x, , z] }) => {
      const foot: PlanPoint = [x, z];
      return { points: boundsRing(boundsOf([foot], COLUMN_M)) };
    });
  return { rows, feet };
});
