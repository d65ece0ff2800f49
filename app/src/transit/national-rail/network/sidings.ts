import { createTrackPath, nearestTrackPoint } from '../../kit/track-path';
import type { RailPath } from './paths';
import type { StationRoute } from './station-routes';

const SIDING = { besideM: 10, minLengthM: 350, maxDetour: 0.05 };
/**
 * Where the map has no switch between siding and line: length of the missing connection, for each metre between the
 * two.
 */
const TURNOUT = 9;

/**
 * Returns the route with the siding in place of the main track through the station. The siding leaves the line before
 * the station and joins it again behind.
 */
export function findSiding(
  route: StationRoute,
  opposite: StationRoute,
  tracks: readonly RailPath[],
): StationRoute | undefined {
  const { path, center, stop } = route;
  const middle = path.sample(center);
  const found = tracks.flatMap((track) => {
    if (track.system !== stop.system || track.length < SIDING.minLengthM) return [];
    const tips = [track.points[0], track.points.at(-1)!];
    if (tips.some(([x, , z]) => Math.hypot(x - middle[0], z - middle[2]) > track.length)) return [];
    const ends = tips.map((tip) => nearestTrackPoint(path, tip));
    if (ends.some((end) => end.distance > SIDING.besideM)) return [];
    const isReversed = ends[0].along > ends[1].along;
    const [leaves, joins] = isReversed ? [ends[1], ends[0]] : ends;
    const passesStation = leaves.along < center && joins.along > center;
    const detour = Math.abs(track.length / (joins.along - leaves.along) - 1);
    const besideM = leaves.distance + joins.distance;
    const besideOppositeM = tips.reduce((sum, tip) => sum + nearestTrackPoint(opposite.path, tip).distance, 0);
    if (!passesStation || detour > SIDING.maxDetour || besideOppositeM < besideM) return [];
    return [{ points: isReversed ? track.points.toReversed() : track.points, leaves, joins, besideM }];
  });
  const [nearest] = found.sort((a, b) => a.besideM - b.besideM);
  if (!nearest) return undefined;
  const { points, leaves, joins } = nearest;
  const before = path.points.filter((_, i) => path.distances[i] < leaves.along - TURNOUT * leaves.distance);
  const after = path.points.filter((_, i) => path.distances[i] > joins.along + TURNOUT * joins.distance);
  const way = createTrackPath({ points: [...before, ...points, ...after] });
  return { ...route, path: way, center: nearestTrackPoint(way, middle).along, projections: new Map() };
}
